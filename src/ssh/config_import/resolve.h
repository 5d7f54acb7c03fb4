#pragma once

#include "ssh/config_import/parsed_config.h"

#include <fmt/format.h>

// What ssh would take from a configuration for each of its hosts.
namespace velith::ssh::config_import {

struct ResolvedHost {
    std::string name;                             // as it is given to ssh
    ScannedHost host;                             // scan() adds the key
    std::vector<std::string_view> identity_files; // as they stand in the configuration, the host's own first
    std::size_t depth = 0; // of a jump host without an entry of its own: how many jumps lead to it
};

HostTokens tokens_of(const ResolvedHost& resolved);

struct Resolution {
    std::vector<ResolvedHost> hosts; // the entries, and behind them their other jump hosts
    std::vector<SkippedHost> skipped;
};

// Fails when the configuration would take too much time or memory.
Result<Resolution, std::string> resolve_all(const ParsedConfig& config,
                                            const std::optional<std::string>& local_user);

// The error of a configuration that would take too much time or memory.
inline auto too_much(std::string_view what) {
    return Fail(fmt::format("This configuration {}; it cannot be imported at once", what));
}

// Whether a name on a Host line stands for one host, and is no pattern.
bool is_alias(std::string_view name);

} // namespace velith::ssh::config_import
