#pragma once

#include "error/io_error.h"
#include "utils/bytes.h"
#include "utils/result.h"

#include <filesystem>
#include <optional>
#include <vector>

// The local copies of remote files that other programs open: {root}/{session id}/{random}/{name}. They can
// hold anything that root can read, so only the user can enter these folders.
namespace velith::sftp {

// Preferably in the runtime folder, which is memory and is emptied when the user logs out.
std::filesystem::path edit_root();

// Nothing for an id that could lead out of the root.
std::optional<std::filesystem::path> session_folder(std::string_view session_id);

// Makes the folder, or closes an existing one to others. Refuses a link and another user's folder.
Result<void, IoError> ensure_private_dir(const std::filesystem::path& folder);

std::string local_leaf_name(std::string_view remote_path);

Result<std::filesystem::path, IoError> create_edit_copy(const std::filesystem::path& session_folder,
                                                        const std::string& leaf_name, ByteView content);

// Writes into the same file: a program that keeps it open must go on saving to the one that is watched.
Result<void, IoError> rewrite_edit_copy(const std::filesystem::path& copy, ByteView content);

// Notes that nobody needs to hear of the copy as it is: velith has written it, the server has it, or the user
// was told. The note lies beside the copy, since velith may be killed.
void note_known(const std::filesystem::path& copy);
bool is_known(const std::filesystem::path& copy);

// What was saved in the copy's folder under other names, as some programs do that have a format of their own.
std::vector<std::filesystem::path> files_beside(const std::filesystem::path& copy);

// All copies of all sessions, with what was saved beside them.
std::vector<std::filesystem::path> all_edit_copies();

// Removes the copy, and its folder unless there are files beside it: nobody has those anywhere else.
void cleanup_local_file(const std::filesystem::path& copy);

} // namespace velith::sftp
