#pragma once

#include "error/app_error.h"
#include "sftp/types/mode_change.h"
#include "utils/result.h"

#include <cstdint>
#include <optional>
#include <vector>

// Scripts that root runs because SFTP requests would follow the links that other accounts slip in.
// `is_root_login` only changes how the error is worded when the host has no safe tool.
namespace velith::sftp::root_shell {

struct RootPath {
    std::string parent;
    std::string name;

    bool operator==(const RootPath&) const = default;
};

Result<RootPath, AppError> split_root_delete_path(std::string_view path);

Result<std::string, AppError> delete_as_root_script(std::string_view path, bool is_root_login,
                                                    bool listed_as_file = false);

Result<std::string, AppError> chmod_as_root_script(std::string_view path, ModeChange change,
                                                   std::optional<std::uint32_t> listed_uid,
                                                   bool is_root_login, bool listed_as_file = false);

// For a host without Python 3: makes hard links to the entries in a private folder, and packs those. `base`
// is the absolute path of the entries' folder; the archive `out` and the entries `names` are names in it.
Result<std::string, AppError> staged_archive_script(std::string_view base, std::string_view out,
                                                    const std::vector<std::string>& names, bool is_zip,
                                                    std::uint32_t session_uid);

// The text for a host on which root has no safe tool to create an archive.
std::string no_safe_root_tool(bool is_root_login);

} // namespace velith::sftp::root_shell
