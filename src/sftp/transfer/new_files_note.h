#pragma once

#include "utils/files.h"
#include "utils/id.h"
#include "utils/number.h"

#include <algorithm>
#include <ctime>
#include <fcntl.h>
#include <fstream>
#include <vector>

namespace velith::sftp {

// Tells whether an ended velith can have left a new file empty. While transfers make files, a note on this
// computer's disk says when the first was made, and has the date of the last. If velith ends before all are
// written, the note stays for good: nobody knows when somebody sends them once more. It names no server and
// no folder, which only the vault may tell.
class NewFilesNote {
  public:
    explicit NewFilesNote(const std::filesystem::path& folder) : path_(folder / "latest") {
        std::error_code ignored;
        rename(path_, folder / id::generate(), ignored);
        for (std::filesystem::directory_iterator note(folder, ignored), end; note != end;
             note.increment(ignored)) {
            const auto status = own_status(note->path());
            if (!status)
                continue;
            const std::int64_t last = status->st_mtim.tv_sec;
            const auto first = text::read_number<std::int64_t>(read_file(note->path()).value_or(""));
            left_.push_back({first.value_or(last), last});
        }
    }

    // Call it before a file is made, which doesn't depend on it: the disk may be full. To flush the note
    // would take longer than to send a small file. A power cut in its first minute may cost its text, but
    // then the first file was made when the last was.
    void write() const {
        if (::utimensat(AT_FDCWD, path_.c_str(), nullptr, 0) == 0)
            return;
        std::error_code ignored;
        create_directories(path_.parent_path(), ignored);
        std::ofstream(path_) << std::time(nullptr);
    }

    // Once no transfer makes files. If some are still empty, the note keeps the date of the last of these:
    // the next transfers may go on for weeks.
    void end(std::optional<std::time_t> last_empty) const {
        if (!last_empty) {
            ::unlink(path_.c_str());
            return;
        }
        const timespec times[] = {{*last_empty, 0}, {*last_empty, 0}};
        ::utimensat(AT_FDCWD, path_.c_str(), times, 0);
    }

    // Whether an ended velith can have made a file at this time of the server's clock.
    bool covers(std::int64_t time) const {
        constexpr std::int64_t most_between_clocks = 3600;
        return std::ranges::any_of(left_, [&](const Period& files) {
            return time >= files.first - most_between_clocks && time <= files.last + most_between_clocks;
        });
    }

  private:
    struct Period {
        std::int64_t first, last;
    };

    std::filesystem::path path_;
    std::vector<Period> left_;
};

} // namespace velith::sftp
