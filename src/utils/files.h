#pragma once

#include "error/io_error.h"
#include "utils/descriptor.h"
#include "utils/result.h"
#include "utils/secret.h"

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <sys/stat.h>
#include <utility>

namespace velith {

// Goes on until everything is written or it fails.
Result<void, IoError> write_all(int file, std::string_view content);
// Ends the writing of a file. A network drive may say only now that it is full.
Result<void, IoError> close_written(Descriptor file);
// Sets when the file was last changed, in seconds. Writing to it sets the present time again.
Result<void, IoError> set_modified(int file, std::int64_t time);
// Returns once a file that somebody has written is on the disk, and not only in memory.
Result<void, IoError> flush_to_disk(const std::filesystem::path& path);

// A page may send a NUL inside a path. The system would stop there and take another file.
Result<void, IoError> check_path(const std::filesystem::path& path);
// What the system knows of the entry itself, not of what a link leads to.
Result<struct stat, IoError> own_status(const std::filesystem::path& path);
// Fails with EEXIST when the new name is taken.
Result<void, IoError> rename_to_free_name(const std::filesystem::path& from, const std::filesystem::path& to);

Result<std::string, IoError> read_file(const std::filesystem::path& path);
// Like read_file, for a text that may be secret. Reads no more than its first `most` bytes.
Result<WipedString, IoError> read_secret_file(const std::filesystem::path& path, std::size_t most);

// Why read_regular_file has no content to give.
struct UnreadFile {
    enum class Reason { missing, not_permitted, not_regular, too_large, other };

    Reason reason = Reason::other;
    IoError cause;
};

// For a path that comes from outside and may name anything. A pipe or a device is refused without waiting for
// it, and no more than `limit` + 1 bytes are read whatever size the file claims. Links are followed.
Result<WipedString, UnreadFile> read_regular_file(const std::filesystem::path& path, std::size_t limit);

// For what is being written, another one each time. If velith is killed meanwhile, the half must not pass for
// the whole.
std::filesystem::path temporary_name(const std::filesystem::path& path);

// A content that is whole on the disk under a temporary name, for the user alone to read. Unless it is given
// its real name, it is removed again.
class StagedFile {
  public:
    // Writes the file under the given name, which must be free.
    static Result<StagedFile, IoError> at(const std::filesystem::path& temporary, std::string_view content);

    StagedFile(StagedFile&& other) noexcept : temporary_(std::exchange(other.temporary_, {})) {}

    ~StagedFile();

    // Replaces what is at `path`.
    Result<void, IoError> rename_to(const std::filesystem::path& path);

    // Leaves the file to the caller, who gets its temporary name.
    std::filesystem::path release() { return std::exchange(temporary_, {}); }

  private:
    explicit StagedFile(std::filesystem::path temporary) : temporary_(std::move(temporary)) {}

    std::filesystem::path temporary_;
};

// Writes a temporary file beside the path and renames it: whoever reads the file finds the old content or the
// new one, whole, also after a power cut. Only the user may read it.
Result<void, IoError> replace_file(const std::filesystem::path& path, std::string_view content);
// The same with a temporary name of the caller's.
Result<void, IoError> replace_file(const std::filesystem::path& path, std::string_view content,
                                   const std::filesystem::path& temporary);

} // namespace velith
