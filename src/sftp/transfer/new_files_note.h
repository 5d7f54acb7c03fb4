#pragma once

#include "utils/files.h"
#include "utils/number.h"

#include <ctime>
#include <fcntl.h>

namespace velith::sftp {

// Tells whether an ended velith can have left a new file empty. While transfers make files, a note on this
// computer's disk says when the first was made, and has the date of the last. It stays if velith ends before
// all are written. It names no server and no folder, which only the vault may tell.
class NewFilesNote {
  public:
    explicit NewFilesNote(std::filesystem::path path) : path_(std::move(path)) {
        if (const auto left = own_status(path_)) {
            last_ = left->st_mtim.tv_sec;
            first_ = text::read_number<std::int64_t>(read_file(path_).value_or("")).value_or(last_);
        }
    }

    // Call it before a file is made, which doesn't depend on it: the disk may be full.
    void write() const {
        if (::utimensat(AT_FDCWD, path_.c_str(), nullptr, 0) < 0)
            (void)replace_file(path_, std::to_string(std::time(nullptr)));
    }

    // Once all files are written.
    void remove() const { ::unlink(path_.c_str()); }

    // Whether that velith can have made a file at this time of the server's clock.
    bool covers(std::int64_t time) const {
        constexpr std::int64_t most_between_clocks = 3600;
        return time >= first_ - most_between_clocks && time <= last_ + most_between_clocks;
    }

  private:
    std::filesystem::path path_;
    std::int64_t first_ = 0; // of the ended velith's files
    std::int64_t last_ = 0;
};

} // namespace velith::sftp
