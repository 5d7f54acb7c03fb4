#pragma once

#include "utils/result.h"

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

// What "~", "%h" and "${NAME}" stand for in a configuration: see TOKENS in ssh_config(5).
namespace velith::ssh::config_import {

// A variable's value, when it is set and is text.
using Environment = std::function<std::optional<std::string>(const std::string& name)>;

// The user whose configuration is read.
struct ScanContext {
    std::filesystem::path home;
    std::optional<std::string> local_user;
    Environment environment;
};

std::optional<std::string> local_user(const Environment& environment);

// What the tokens of an IdentityFile or a ProxyJump take from its host.
struct HostTokens {
    std::string_view name; // as it is given to ssh
    std::string hostname;
    std::string port;
    std::string_view user;
};

// A short line can stand for a huge text. So expanding stops soon behind `limit` bytes, and the caller sees
// from the length that it was too much. All fail with the reason for which a line is left out.
Result<std::string, std::string> expand_hostname(std::string_view text, std::string_view alias,
                                                 std::size_t limit);
Result<std::string, std::string> expand_identity_file(std::string_view text, const HostTokens& host,
                                                      const ScanContext& context, std::size_t limit);
Result<std::string, std::string> expand_proxy_jump(std::string_view text, const HostTokens& host,
                                                   std::size_t limit);

// A relative pattern begins in the folder ".ssh", whichever file it stands in.
Result<std::filesystem::path, std::string> expand_include(std::string_view text, const ScanContext& context);

} // namespace velith::ssh::config_import
