#include "local_files.h"
#include "support/command.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>

// Stands before the system's function for the whole program. A full network drive takes what is written, and
// tells when the file is closed that it couldn't keep it.
static std::atomic<bool> is_drive_full = false;

extern "C" int close(int file) {
    struct stat status;
    const bool is_lost = is_drive_full && ::fstat(file, &status) == 0 && S_ISREG(status.st_mode) &&
                         status.st_size > 0 && (::fcntl(file, F_GETFL) & O_ACCMODE) != O_RDONLY;
    const auto answer = static_cast<int>(::syscall(SYS_close, file));
    if (!is_lost)
        return answer;
    errno = ENOSPC;
    return -1;
}

namespace velith::local_fs {
namespace {

using NetworkDrive = test::LocalFilesTest;

TEST_F(NetworkDrive, TellsThatItIsFullWhenAFileIsClosed) {
    put("file", "text");
    support::output_of("cd " + path("") + " && python3 -m zipfile -c a.zip file");
    is_drive_full = true;
    const std::vector<std::string> answers = {
        call("local_write_text_file", {"path", path("file"), "content", "new"}),
        call("local_extract_archive", {"archivePath", path("a.zip"), "destinationDir", path("out")}),
        run("local_create_archive", R"({"baseDir":)" + quoted(path("")) +
                                        R"(,"sourceNames":["file"],"outputName":"b","format":"zip"})"),
    };
    is_drive_full = false;
    const std::string full = "No space left on device";
    EXPECT_EQ(answers,
              (std::vector{quoted("Failed to write file: " + full), quoted("Filesystem error: " + full),
                           quoted("Filesystem error: " + full)}));
    EXPECT_FALSE(std::filesystem::exists(path("out")));
    EXPECT_FALSE(std::filesystem::exists(path("b.zip")));
}

} // namespace
} // namespace velith::local_fs
