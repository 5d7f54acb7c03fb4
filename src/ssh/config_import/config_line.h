#pragma once

#include "utils/result.h"

#include <optional>
#include <string>
#include <vector>

// One line of an OpenSSH client configuration, split as ssh_config(5) and ssh itself split it.
namespace velith::ssh::config_import {

struct ConfigLine {
    std::string keyword; // as written, without quotes
    std::string key;     // in lower case
    std::vector<std::string> arguments;
    std::string_view rest; // behind the keyword, as written and without a comment
    std::string fault;     // why ssh would stop at this line; empty for a good one
};

// Nothing for an empty line or a comment.
std::optional<ConfigLine> split_line(std::string_view line);

// An element of a ProxyJump: [user@]host[:port], or the same as an ssh URI.
struct Jump {
    std::string name;
    std::optional<std::string> user;
    std::optional<std::uint16_t> port;
};

// Both fail with the reason for which a line is left out.
Result<std::uint16_t, std::string> read_port(std::string_view text);
Result<Jump, std::string> read_jump(std::string_view text);

} // namespace velith::ssh::config_import
