#pragma once

#include "sftp/types/mode_change.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// The shell text that root's scripts are put together from. Nothing here talks to a host.
namespace velith::sftp::root_shell {

// The functions of library.sh, which runs nothing by itself.
std::string library();

// Enters the folder that the shell variable names, and ends the script when a link lies on the way.
std::string enter_listed_folder(std::string_view variable);

// The prefix and 32 random hexadecimal digits.
std::string private_name(std::string_view prefix);

// The lines that set the shell variables which velith_chmod reads.
std::string chmod_variables(std::string_view name, std::string_view shown, ModeChange change,
                            std::optional<std::uint32_t> listed_uid);

} // namespace velith::sftp::root_shell
