#pragma once

#include "error/io_error.h"
#include "utils/descriptor.h"
#include "utils/result.h"

#include <cstdint>
#include <filesystem>

// Files that nobody but their owner may read.
namespace velith::ssh::session_log::owner_only {

// What create_new makes in a folder whose file system keeps no permissions.
enum class Strictness : std::uint8_t {
    owner_only,  // no file
    best_effort, // a file that others may read
};

struct NewFile {
    Descriptor file;
    bool is_open_to_others = false;
};

inline const IoError not_private = IoError::other("the folder cannot keep the log private");

// Creates a file for writing. Fails when it exists already.
Result<NewFile, IoError> create_new(const std::filesystem::path& path, Strictness strictness);

// True when the folder's file system keeps no permissions.
Result<bool, IoError> probe(const std::filesystem::path& folder);

} // namespace velith::ssh::session_log::owner_only
