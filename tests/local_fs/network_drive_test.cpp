/*
 * Imitates network drives by defining close, statvfs, open and chown itself, which then stand
 * before those of the C library in the whole test program. Global switches decide whether they
 * pass a call on or behave like a full disk or a drive with few abilities. While they are off, the
 * calls go through to the system. A test prepares its files first, turns a switch on for the
 * commands it is about, and turns it off before it looks at the results, or its own file access
 * would fail as well.
 */
#include "local_files.h"
#include "local_fs/text_files.h"
#include "support/command.h"

#include <cstdarg>
#include <dlfcn.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/syscall.h>

// Stands before the system's function for the whole program. A full network drive takes what is written, and
// tells when the file is closed that it couldn't keep it.
static std::atomic<bool> is_drive_full = false;

// Pretends the loss only for regular files that hold something and were opened for writing.
// Sockets, folders, files opened to read and empty files close as usual.
extern "C" int close(int file) {
    struct stat status;
    // This has to be found out before the closing, because the number of the file means nothing
    // afterwards.
    const bool is_lost = is_drive_full && ::fstat(file, &status) == 0 && S_ISREG(status.st_mode) &&
                         status.st_size > 0 && (::fcntl(file, F_GETFL) & O_ACCMODE) != O_RDONLY;
    // The file is really closed even if an error is reported next, so no descriptor is left open.
    const auto answer = static_cast<int>(::syscall(SYS_close, file));
    if (!is_lost)
        return answer;
    errno = ENOSPC;
    return -1;
}

// How often the system may still be asked for the room on a disk before no more than that is left.
static std::atomic<int> looks_until_full = INT_MAX;
// Counted in free blocks, as statvfs does; a test can raise it to show how much room is still
// enough.
static std::atomic<int> left_in_the_end = 10;

extern "C" int statvfs(const char* path, struct statvfs* disk) {
    // RTLD_NEXT finds the definition that comes after this one. Calling statvfs by name would end
    // up here again, without end.
    static const auto system = reinterpret_cast<decltype(&::statvfs)>(::dlsym(RTLD_NEXT, "statvfs"));
    const auto answer = system(path, disk);
    // INT_MAX stands for "off". With 1, the first look finds 1000 free blocks and every later one
    // finds left_in_the_end, as if the disk had filled up in between.
    if (looks_until_full != INT_MAX)
        disk->f_bavail = looks_until_full-- > 0 ? 1000 : left_in_the_end.load();
    return answer;
}

// GNOME's network drives open a file that is there only to read or to empty it, and know no owners.
static bool is_gnomes_drive = false;
// Takes effect once: open() resets it when it uses it.
static bool is_saved_meanwhile = false; // by somebody else, just before it is opened

extern "C" int open(const char* path, int flags, ...) {
    struct stat status;
    // Opening to write fails only if the file exists and isn't emptied by the same call. New files
    // and O_TRUNC still work, so a caller has to find one of these ways.
    if (is_gnomes_drive && flags & O_WRONLY && !(flags & O_TRUNC) && ::stat(path, &status) == 0) {
        // Stretches an empty file to 5 bytes just before the refusal. The caller sees a failed
        // opening and has to notice by itself that the file is no longer empty.
        if (std::exchange(is_saved_meanwhile, false))
            (void)::truncate(path, 5);
        errno = EOPNOTSUPP;
        return -1;
    }
    va_list more;
    va_start(more, flags);
    // The third argument is passed only along with O_CREAT; reading it in other cases would be
    // undefined.
    const auto mode = flags & O_CREAT ? va_arg(more, mode_t) : 0;
    va_end(more);
    // Called directly, since open() by name would be this function again.
    return static_cast<int>(::syscall(SYS_openat, AT_FDCWD, path, flags, mode));
}

extern "C" int chown(const char* path, uid_t user, gid_t group) {
    if (!is_gnomes_drive)
        return static_cast<int>(::syscall(SYS_chown, path, user, group));
    errno = ENOSYS;
    return -1;
}

namespace velith::local_fs {
namespace {

using NetworkDrive = test::LocalFilesTest;

TEST_F(NetworkDrive, TellsThatItIsFullWhenAFileIsClosed) {
    put("file", "text");
    // The archive is made before the switch is on, as it must be whole for the extraction to get
    // as far as writing.
    support::output_of("cd " + path("") + " && python3 -m zipfile -c a.zip file");
    is_drive_full = true;
    // All three commands run while the drive is full, and their answers are only collected. The
    // checks wait until the switch is off.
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
    // An error on closing counts as a failed write: the old text stays, and neither the extracted
    // folder nor the half-made archive is left.
    EXPECT_EQ(content("file"), "text");
    EXPECT_FALSE(std::filesystem::exists(path("out")));
    EXPECT_FALSE(std::filesystem::exists(path("b.zip")));
}

TEST_F(NetworkDrive, TakesANewTextForAnOldOneWithoutOpeningThat) {
    // Tries the four pairs of empty and filled texts. An empty old file matters because it looks
    // like one just created, and an empty new text because nothing would be written after the
    // opening.
    for (const auto* old : {"text", ""})
        for (const auto* text : {"new", ""}) {
            put("file", old);
            is_gnomes_drive = true;
            const auto answer = call("local_write_text_file", {"path", path("file"), "content", text});
            is_gnomes_drive = false;
            EXPECT_EQ(answer, "null");
            EXPECT_EQ(content("file"), text);
        }
}

TEST_F(NetworkDrive, KeepsWhatSomebodySavesInAnEmptyFileMeanwhile) {
    put("file", "");
    is_gnomes_drive = is_saved_meanwhile = true;
    // Goes past the command to hand over the stamp of an empty text, which says that the writer
    // believes the file to be empty.
    const auto written = write_text_file(path("file"), SecureString("new"), {}, Stamp::of({}));
    is_gnomes_drive = false;
    EXPECT_EQ(written.error(), "Failed to write file: somebody has changed it meanwhile");
    // The 5 bytes are those that open() added. A size of 3 would mean that "new" had replaced what
    // somebody else saved.
    EXPECT_EQ(content("file").size(), 5);
}

TEST_F(NetworkDrive, IsNotFilledByAnArchive) {
    put("file", "text");
    // The first two archives hold a small file, and the third nothing but a folder, so even an
    // extraction without any file data has to watch the disk.
    support::output_of("cd " + path("") +
                       " && python3 -m zipfile -c a.zip file && tar -czf a.tgz file && mkdir d && python3 -m "
                       "zipfile -c d.zip d");
    for (const std::string archive : {"a.zip", "a.tgz", "d.zip"}) {
        // The first look finds 1000 free blocks and the next ones 10, so the extraction starts and
        // has to stop on its way.
        looks_until_full = 1;
        const auto answer =
            call("local_extract_archive", {"archivePath", path(archive), "destinationDir", path("out")});
        looks_until_full = INT_MAX;
        EXPECT_EQ(answer, quoted("Filesystem error: It would fill the disk, so it was stopped")) << archive;
        // The five entries are file, a.zip, a.tgz, d and d.zip. A sixth would be the folder "out",
        // left over from the stopped extraction.
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(path("")), {}), 5) << archive;
    }
    // The same fall from 1000 blocks, but to 200, lets the extraction finish. So it is stopped for
    // the little that is left and not for the loss of room.
    left_in_the_end = 200;
    looks_until_full = 1;
    const auto answer =
        call("local_extract_archive", {"archivePath", path("a.zip"), "destinationDir", path("out")});
    looks_until_full = INT_MAX;
    EXPECT_EQ(answer, "null");
}

} // namespace
} // namespace velith::local_fs
