#pragma once

#include <string>
#include <string_view>

// Python programs inside shell scripts. A value enters one as a bytes literal or as JSON text.
namespace velith::sftp::root_shell {

// Nothing is imported from the working folder, which may be another account's. What follows the command must
// begin on a new line.
std::string build_python_heredoc_command(std::string_view interpreter, std::string_view program);

std::string python_bytes_literal(std::string_view bytes);

// Defines private_group, only_owner_writes and foreign_links, as library.sh has them. Needs the module stat.
std::string python_folder_rule();

} // namespace velith::sftp::root_shell
