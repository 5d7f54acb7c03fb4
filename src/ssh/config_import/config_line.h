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

// From 1 to 65535.
std::optional<std::uint16_t> read_port(std::string_view text);

} // namespace velith::ssh::config_import
