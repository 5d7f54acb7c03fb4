/*
 * Reads and writes texts through the commands and checks what reaches the disk, what is refused
 * and what is kept when saving fails. The file defines fsync itself, which notes each flush and
 * can run an action at that moment, so a test can step in while a save is under way. Saving has to
 * keep links, rights, second names and the work of others, and the tests compare file contents
 * after each attempt. Those at the end look at stamps, at paths worked out as text and at the
 * wording of errors.
 */
#include "local_files.h"
#include "local_fs/paths.h"
#include "local_fs/stamp.h"
#include "support/full_disk.h"

#include <fcntl.h>
#include <fstream>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/xattr.h>

static off_t size_on_disk = -1; // of the file that was flushed last
static int folders_on_disk = 0;
// Lets a test change files in the middle of a save, after the command has begun and before it is
// done.
static std::function<void()> at_next_flush;

// Stands before the system's function for the whole program and still flushes in the end, so it
// observes and does not replace.
extern "C" int fsync(int file) {
    struct stat status;
    size_on_disk = ::fstat(file, &status) == 0 ? status.st_size : -1;
    folders_on_disk += S_ISDIR(status.st_mode);
    // The action is taken out before it runs, so it happens once, even if it leads to another
    // flush itself.
    if (const auto act = std::exchange(at_next_flush, nullptr))
        act();
    return static_cast<int>(syscall(SYS_fsync, file));
}

namespace velith::local_fs {
namespace {

class LocalTextFiles : public test::LocalFilesTest {
  protected:
    std::string read(const std::string& path) { return call("local_read_text_file", {"path", path}); }

    std::string write(const std::string& path, const std::string& content) {
        return call("local_write_text_file", {"path", path, "content", content});
    }
};

TEST_F(LocalTextFiles, ReadUpToTheLimit) {
    // This is 5 times 1024 times 1024 bytes. A text of exactly that size is still read, and one
    // byte more is refused with both numbers in the answer.
    const std::string most(5'242'880, 'a');
    put("most", most);
    EXPECT_EQ(read(path("most")), quoted(most));
    put("more", most + "a");
    EXPECT_EQ(read(path("more")), quoted("File too large: 5242881 bytes (max 5242880 bytes)"));
}

TEST_F(LocalTextFiles, ReadNothingButText) {
    // The letters beyond ASCII and the "\r\n" must come back as they are, without any conversion
    // of line ends.
    put("text", "Grüße\r\n");
    std::filesystem::create_symlink("text", path("link"));
    // The folder "x" isn't there, so this works only if ".." is taken away in the text first.
    // After that the link is followed.
    EXPECT_EQ(read(path("x/../link")), quoted("Grüße\r\n"));
    put("bytes", "a\xff");
    // Nobody writes to this pipe, so opening it in the usual way would wait for ever. The refusal
    // has to come without that.
    ASSERT_EQ(::mkfifo(path("pipe").c_str(), 0600), 0);
    // "/dev/zero" never ends, so its kind must be checked before it is read. The last path would
    // turn into the existing "text" if it were cut at the NUL.
    const std::vector<std::pair<std::string, std::string>> refusals = {
        {path("missing"), "File not found: " + path("missing")},
        {"", "File not found: "},
        {path("bytes"), "File contains invalid UTF-8 data: " + path("bytes")},
        {path(""), "Failed to read file: Is a directory"},
        {path("pipe"), "Failed to read file: not a regular file"},
        {"/dev/zero", "Failed to read file: not a regular file"},
        {path("text/x"), "Failed to resolve path: Not a directory"},
        {path("text") + '\0' + "x", "Failed to resolve path: the path contains a NUL character"},
    };
    for (const auto& [file, refusal] : refusals)
        EXPECT_EQ(read(file), quoted(refusal));
}

TEST_F(LocalTextFiles, WriteOverWhatIsThere) {
    EXPECT_EQ(write(path("new/folder/file"), "long text"), "null");
    EXPECT_EQ(content("new/folder/file"), "long text");
    // Rights that differ from those of a usual new file, so that it shows below whether they were
    // carried over.
    std::filesystem::permissions(path("new/folder/file"), std::filesystem::perms(0640));
    std::filesystem::create_symlink("new/folder/file", path("link"));
    EXPECT_EQ(write(path("link"), "short"), "null");
    EXPECT_EQ(content("new/folder/file"), "short");
    // Had the link's own name been given to a new file, the text would read the same through it,
    // but the link would be gone and its target would still hold the long text.
    EXPECT_TRUE(std::filesystem::is_symlink(path("link")));
    EXPECT_EQ(std::filesystem::status(path("link")).permissions(), std::filesystem::perms(0640));
    EXPECT_EQ(write(path("link"), ""), "null");
    EXPECT_EQ(content("new/folder/file"), "");
    EXPECT_EQ(write(path("new"), "x"), R"("Failed to write file: Is a directory")");
    // "link" leads to a file. One level below it, the writing itself fails; two levels below,
    // making the folder above fails first, which gives the other message.
    EXPECT_EQ(write(path("link/x"), "x"), R"("Failed to write file: Not a directory")");
    EXPECT_EQ(write(path("link/x/y"), "x"), R"("Failed to create parent directories: Not a directory")");
    EXPECT_EQ(write(path("link") + '\0', "x"),
              R"("Failed to create parent directories: the path contains a NUL character")");
}

TEST_F(LocalTextFiles, LoseNoTextButTheOneThatTheWriterKnows) {
    const auto known = json::to_text(Stamp::of(as_bytes("old")));
    // "replaces" carries the stamp of the text that the writer last saw. It is an object and not a
    // text, so the arguments are written out for run().
    const auto save_over = [&](const std::string& file) {
        return run("local_write_text_file",
                   fmt::format(R"({{"path":{},"content":"new","replaces":{}}})", quoted(file), known));
    };
    const std::string changed = R"("Failed to write file: somebody has changed it meanwhile")";
    // "old" is what the writer knows and may be replaced. "new" is not, but it is already the text
    // to be saved, so nothing is lost. "two" has the same length of 3 as "old", so comparing sizes
    // wouldn't reveal the change.
    for (const auto& [there, answer] :
         {std::pair<const char*, std::string>{"old", "null"}, {"new", "null"}, {"two", changed}}) {
        put("file", there);
        EXPECT_EQ(save_over(path("file")), answer);
        EXPECT_EQ(content("file"), answer == changed ? there : "new");
    }
    put("file", "old");
    // The file still holds "old" when the save begins and changes only at the flush. One check at
    // the start wouldn't notice, so the command has to look again before it takes the file's
    // place.
    at_next_flush = [&] { std::ofstream(path("file")) << "saved meanwhile"; };
    EXPECT_EQ(save_over(path("file")), changed);
    EXPECT_EQ(content("file"), "saved meanwhile");
    // The one entry is "file" itself: the refused save leaves no temporary file.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(path("")), {}), 1);
    // Without a stamp, the missing folder would be made. With one, a missing file means that
    // somebody removed it, so neither the file nor its folder may come back.
    EXPECT_EQ(save_over(path("folder/gone")),
              R"("Failed to write file: somebody has deleted or moved it meanwhile")");
    EXPECT_FALSE(std::filesystem::exists(path("folder")));
}

// Linux names no size for a text in /proc, and 4096 bytes for one in /sys.
TEST(Stamps, AreOfTheTextWhereTheSizeIsMadeUp) {
    // The text is 2 bytes long, so neither 0 nor 4096 is its size. There the digest decides: the
    // same one is accepted, another is not.
    const auto known = Stamp::of(as_bytes("1\n"));
    for (const std::uint64_t size : {0, 4096}) {
        EXPECT_TRUE(known.is_of({.size = size}, [&] { return known.digest; }));
        EXPECT_FALSE(known.is_of({.size = size}, [] { return std::optional<std::string>("other"); }));
    }
    // As a link that has taken the file's place.
    EXPECT_FALSE(known.is_of({.size = 12}, [] { return std::nullopt; }));
    // The size is right here and the digest can't be had, and that is accepted. The check above
    // has neither a fitting size nor a digest, so it fails.
    EXPECT_TRUE(known.is_of({.size = 2}, [] { return std::nullopt; }));
}

TEST_F(LocalTextFiles, AreSavedOnlyOnceTheyAreOnTheDisk) {
    put("file", "an old and longer text");
    // put() and earlier tests may have flushed folders too, so the count starts afresh just before
    // the save.
    folders_on_disk = 0;
    EXPECT_EQ(write(path("file"), "new"), "null");
    // The 3 bytes are those of "new", while the old text has 22. A flush before the writing would
    // have seen another size.
    EXPECT_EQ(size_on_disk, 3);
    EXPECT_EQ(folders_on_disk, 1) << "or a power cut brings the old file back";
}

TEST_F(LocalTextFiles, KeepTheOldTextWhenThereIsNoRoom) {
    put("file", "old");
    for (const auto& [name, text] : {std::pair("file", "old"), {"new", ""}}) {
        // The 5000 bytes don't fit into the 4096 allowed, so the writing fails partway and not at
        // its start.
        const auto answer =
            support::on_full_disk(4096, [&] { return write(path(name), std::string(5000, 'n')); });
        EXPECT_EQ(answer, R"("Failed to write file: File too large")");
        // The old file keeps its text. The one that didn't exist before reads as empty and not as
        // "(missing)", and none of the cut-off text is in it.
        EXPECT_EQ(content(name), text);
    }
}

TEST_F(LocalTextFiles, AreWrittenThemselvesWhereNoOtherFileMayTakeTheirPlace) {
    put("held", "old");
    // Both names share one file. If a new file took the place of "held", "second name" would go on
    // showing the old text.
    std::filesystem::create_hard_link(path("held"), path("second name"));
    EXPECT_EQ(write(path("held"), "new and longer"), "null");
    EXPECT_EQ(content("second name"), "new and longer");

    put("listed", "old");
    // The user 33 may read it, and the group not. Each entry has its kind, its rights and whom it is for.
    const std::uint16_t list[] = {2, 0,      1,      6,  0xffff, 0xffff, 2,      4,  33, 0,      4,
                                  0, 0xffff, 0xffff, 16, 4,      0xffff, 0xffff, 32, 0,  0xffff, 0xffff};
    ASSERT_EQ(::setxattr(path("listed").c_str(), "system.posix_acl_access", list, sizeof list, 0), 0);
    EXPECT_EQ(write(path("listed"), "new"), "null");
    EXPECT_EQ(content("listed"), "new");
    // With no buffer and a size of 0, getxattr tells only how long the attribute is. A new file in
    // the old one's place would not have this list by itself.
    EXPECT_EQ(::getxattr(path("listed").c_str(), "system.posix_acl_access", nullptr, 0), sizeof list);

    put("log", "old");
    // Opened before the save, so it goes on pointing to the same file whatever happens to the
    // name. Its size of 0 below proves that this very file was emptied and not replaced.
    const Descriptor log(::open(path("log").c_str(), O_RDONLY | O_CLOEXEC));
    EXPECT_EQ(write(path("log"), ""), "null");
    struct stat status;
    ASSERT_EQ(::fstat(log.get(), &status), 0);
    EXPECT_EQ(status.st_size, 0);

    put("folder/file", "old and longer");
    std::filesystem::permissions(path("folder/file"), std::filesystem::perms(0666));
    // Nobody but root can make or rename entries in this folder now, while the file in it may be
    // written by everybody. That leaves writing into the file as the one way.
    std::filesystem::permissions(path("folder"), std::filesystem::perms(0555));
    // The other user has to get through the temporary folder to reach the file.
    std::filesystem::permissions(path(""), std::filesystem::perms(0755));
    // The block runs in a child process, so giving up root there doesn't touch the tests that
    // follow. The child reports through its exit code: 0 if the answer was "null".
    EXPECT_EXIT(
        {
            (void)!::setuid(65534); // root could make a file there
            ::_exit(write(path("folder/file"), "new") == "null" ? 0 : 1);
        },
        testing::ExitedWithCode(0), "");
    EXPECT_EQ(content("folder/file"), "new");
    // Gives back the right to delete entries, which the clean-up of the temporary folder needs
    // when it isn't root that runs the tests.
    std::filesystem::permissions(path("folder"), std::filesystem::perms(0755));
}

TEST(LocalPaths, AreNormalizedAsText) {
    const std::string home = get_home_dir_path();
    // None of these paths has to exist. ".." at the root stays there, and at the start of a
    // relative path it is dropped, so "a/../../b" ends as "b". "~" stands for the home folder only
    // as the whole first part: "~root" and a later "~" stay as they are.
    const std::vector<std::pair<std::string, std::string>> cases = {
        {"/a/./b/../c", "/a/c"},
        {"/..", "/"},
        {"/../..", "/"},
        {"../x", "x"},
        {"a/../../b", "b"},
        {"", ""},
        {".", ""},
        {"//a//b/", "/a/b"},
        {"~", home},
        {"~/x/..", home},
        {"~root/x", "~root/x"},
        {"/~/x", "/~/x"},
    };
    for (const auto& [path, normal] : cases)
        EXPECT_EQ(normalize_path_lexical(path), normal) << path;
}

TEST(LocalPaths, TellFailuresApart) {
    // The path is given in the form that the user typed, and the answers show it like that, with
    // "~" not replaced.
    const auto told = [](int code) {
        return worded(IoError::from_code(code), "~/x", "Path not found", "Failed");
    };
    EXPECT_EQ(told(ENOENT), "Path not found: ~/x");
    EXPECT_EQ(told(EACCES), "Permission denied: ~/x");
    EXPECT_EQ(told(EPERM), "Permission denied: ~/x");
    // Errors other than a missing path or a missing right get the general text and the system's
    // words, without the path.
    EXPECT_EQ(told(ELOOP), "Failed: Too many levels of symbolic links");
}

} // namespace
} // namespace velith::local_fs
