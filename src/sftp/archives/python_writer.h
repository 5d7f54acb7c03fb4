#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace velith::sftp::archives {

// The program that packs entries of its working folder into a new file, as ZIP or as tar.gz. It follows no
// link. With an owner rule it leaves out files of other accounts that may be hard links, planted to have a
// secret file packed, and prints their number.
std::string python_archive_script(const std::vector<std::string>& names, const std::string& output_name,
                                  bool is_tar, std::optional<std::uint32_t> owner_rule);

} // namespace velith::sftp::archives
