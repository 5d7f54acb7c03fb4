/*
 * Runs the commands that create, rename and delete entries in a temporary folder, and compares
 * both their answers and what is then on the disk. The helpers return the raw JSON answer, so
 * success reads as "null" and a failure as a quoted text. Most tests put files down first, send a
 * command, and then read the files again, because a right answer alone wouldn't show that a
 * neighbour, a link's target or an old text survived. The last two build trees that need system
 * calls of their own: one nested too deeply for a path, and one with a mount inside.
 */
#include "local_files.h"
#include "utils/descriptor.h"
#include "utils/descriptor_limit.h"
#include "utils/file_lists.h"

#include <fcntl.h>
#include <sched.h>
#include <sys/mount.h>

namespace velith::local_fs {
namespace {

class LocalEntries : public test::LocalFilesTest {
  protected:
    std::string create_file(const std::string& path) { return call("local_create_file", {"path", path}); }

    std::string create_dir(const std::string& path) { return call("local_create_dir", {"path", path}); }

    std::string remove(const std::string& path) { return call("local_delete", {"path", path}); }

    std::string rename(const std::string& from, const std::string& to) {
        return call("local_rename", {"oldPath", from, "newPath", to});
    }

    // The target is stored as it is given, so a relative one counts from the link's own folder and
    // not from the test's folder. Only the name goes through path(): link("../kept",
    // "folder/link") leads to "kept" beside "folder".
    void link(const std::string& target, const std::string& name) const {
        std::filesystem::create_symlink(target, path(name));
    }
};

TEST_F(LocalEntries, AreMadeWithTheFoldersAboveThem) {
    // Neither "a" nor "a/b" exists yet, so one call has to make two folders and an empty file.
    EXPECT_EQ(create_file(path("a/b/file")), "null");
    EXPECT_EQ(content("a/b/file"), "");
    put("file", "kept");
    // The refusal repeats the path as it was sent, with the "./" still in it. The text "kept" must
    // outlast it, since creating never empties a file that is there.
    EXPECT_EQ(create_file(path("./file")), quoted("File already exists: " + path("./file")));
    EXPECT_EQ(content("file"), "kept");
    // Two steps can fail here. For "file/x" the folder above is "file", which exists, so making
    // the entry fails; for "file/x/y" the folder "file/x" would have to be made first, and that
    // step fails.
    EXPECT_EQ(create_file(path("file/x")), R"("Failed to create file: Not a directory")");
    EXPECT_EQ(create_file(path("file/x/y")), R"("Failed to create parent directories: Not a directory")");
    EXPECT_EQ(create_dir(path("c/d/")), "null");
    // A folder that is there already counts as success, unlike a file in create_file. Only
    // something else under that name is refused, as the last check shows.
    EXPECT_EQ(create_dir(path("c/d")), "null");
    EXPECT_TRUE(std::filesystem::is_directory(path("c/d")));
    EXPECT_EQ(create_dir(path("file")), R"("Failed to create directory: Not a directory")");
}

TEST_F(LocalEntries, MoveToFreeNamesAlone) {
    put("old", "1");
    put("taken", "2");
    // The system's plain rename would silently replace "taken", so a name in use has to be refused
    // explicitly.
    EXPECT_EQ(rename(path("old"), path("taken")), R"("Failed to rename: File exists")");
    // Both texts joined give "12" only if neither file was changed or moved. After the rename
    // below, the same trick gives "(missing)1".
    EXPECT_EQ(content("old") + content("taken"), "12");
    EXPECT_EQ(rename(path("old"), path("new")), "null");
    EXPECT_EQ(content("old") + content("new"), "(missing)1");
    EXPECT_EQ(rename(path("old"), path("x")), quoted("Path not found: " + path("old")));
    // Renaming makes no folders on the way, in contrast to creating a file.
    EXPECT_EQ(rename(path("new"), path("no/x")), R"("Failed to rename: No such file or directory")");
    // The NUL becomes part of the std::string and travels in the JSON. A C function would stop at
    // it and rename to "x" instead.
    EXPECT_EQ(rename(path("new"), path("x") + '\0'),
              R"("Failed to rename: the path contains a NUL character")");
}

TEST_F(LocalEntries, AreNotInTheirOwnWay) {
    put("folder/file", "kept");
    link("folder/file", "link");
    // The new name is in use, but by the very entry that is renamed, so this is a success that
    // changes nothing.
    EXPECT_EQ(rename(path("folder/file"), path("folder/file")), "null");
    // A link to it is another entry.
    EXPECT_EQ(rename(path("link"), path("folder/file")), R"("Failed to rename: File exists")");
    // The link counts as an entry that takes the name, although it leads to the file being
    // renamed.
    EXPECT_EQ(rename(path("folder/file"), path("link")), R"("Failed to rename: File exists")");
    // A folder can't move into itself; the system refuses that with EINVAL, and the file inside
    // must still be found at its old path.
    EXPECT_EQ(rename(path("folder"), path("folder/inside")), R"("Failed to rename: Invalid argument")");
    EXPECT_EQ(content("folder/file"), "kept");
}

TEST_F(LocalEntries, AreLinksThemselvesAndNotTheirTargets) {
    put("folder/file", "kept");
    link("folder", "link");
    link("gone", "dangling");
    // With a slash at the end the system would follow the link to "folder". The command has to
    // drop the slash first, or it would move the folder itself.
    EXPECT_EQ(rename(path("link/"), path("moved")), "null");
    EXPECT_TRUE(std::filesystem::is_symlink(path("moved")));
    EXPECT_EQ(remove(path("moved/")), "null");
    // symlink_status looks at the link itself. A plain exists() would follow it to "folder" and so
    // tell of the target.
    EXPECT_FALSE(std::filesystem::exists(std::filesystem::symlink_status(path("moved"))));
    // The target "gone" doesn't exist, so a check that follows links would call this path missing
    // and leave the link behind.
    EXPECT_EQ(remove(path("dangling")), "null");
    EXPECT_EQ(content("folder/file"), "kept");
}

// Whoever may write to the folder above can do that at any moment after somebody has seen the listing.
TEST_F(LocalEntries, AreFoldersThatStayWhereALinkHasTakenThePlaceOfTheOneAbove) {
    put("home/folder/inside", "kept");
    link("home", "shared");
    // The link stands in the middle of the path and not at its end. Following it would delete
    // home/folder, which is not what the path named when it was listed, so the command refuses and
    // leaves the file inside.
    EXPECT_EQ(remove(path("shared/folder")),
              quoted("Failed to delete directory: " + std::string(folder_moved)));
    EXPECT_EQ(content("home/folder/inside"), "kept");
}

TEST_F(LocalEntries, StayWhereAFolderHasTakenAFilesPlace) {
    put("was-a-file/file", "kept");
    // The flag says that the caller saw a file under this name. It goes through run() because
    // call() can send nothing but texts, and the path is put in unescaped, so it must hold no
    // quotes or backslashes.
    const auto remove_file = [&](const std::string& name) {
        return run("local_delete", fmt::format(R"({{"path":"{}","listedAsFile":true}})", path(name)));
    };
    EXPECT_EQ(remove_file("was-a-file"), quoted("Failed to delete directory: " + std::string(became_folder)));
    EXPECT_EQ(content("was-a-file/file"), "kept");
    // The same flag on a real file lets the deletion through, so it is the kind of the entry that
    // decides.
    EXPECT_EQ(remove_file("was-a-file/file"), "null");
}

TEST_F(LocalEntries, GoWithAllThatIsInThem) {
    put("kept/file", "kept");
    put("folder/a/b/file", "");
    // This name differs from "folder" by a space at its end, so a command that trims paths would
    // delete the wrong entry or both.
    put("folder ", "kept");
    // Deleting the folder has to remove this link and must not go through it into "kept".
    link("../kept", "folder/link");
    // Cut at the NUL, this path would be "folder". That the next deletion answers "null" proves
    // that the folder was still there.
    EXPECT_EQ(remove(path("folder") + '\0' + "x"),
              R"("Failed to resolve path: the path contains a NUL character")");
    EXPECT_EQ(remove(path("folder")), "null");
    EXPECT_FALSE(std::filesystem::exists(path("folder")));
    EXPECT_EQ(content("kept/file") + content("folder "), "keptkept");
    EXPECT_EQ(remove(path("folder")), quoted("Path not found: " + path("folder")));
    EXPECT_EQ(remove(""), R"("Path not found: ")");
}

TEST_F(LocalEntries, GoHoweverDeeplyTheyAreNested) {
    raise_descriptor_limit();
    std::filesystem::create_directory(path("folder"));
    Descriptor above(::open(path("folder").c_str(), O_RDONLY | O_CLOEXEC));
    // The innermost path is more than 20,000 characters long, and Linux takes at most 4096 in one
    // call. So each folder is made and opened relative to the one above, and the deletion can't
    // use full paths either.
    for (int i = 0; i < 10'000; ++i) {
        ASSERT_EQ(::mkdirat(above.get(), "a", 0777), 0);
        above = Descriptor(::openat(above.get(), "a", O_RDONLY | O_CLOEXEC));
    }
    EXPECT_EQ(remove(path("folder")), "null");
    EXPECT_FALSE(std::filesystem::exists(path("folder")));
}

TEST_F(LocalEntries, TellWhatIsGoneWhenSomethingInThemStays) {
    put("folder/a/file", "");
    put("folder/a/b/file", "");
    // Nobody can remove a folder on which another file system is mounted, not even root.
    ASSERT_EQ(::unshare(CLONE_NEWNS), 0);
    // Without this, the mount below could spread to the namespace that the test came from. Both
    // calls need the rights of root.
    ASSERT_EQ(::mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr), 0);
    std::filesystem::create_directories(path("folder/a/mounted"));
    ASSERT_EQ(::mount("none", path("folder/a/mounted").c_str(), "tmpfs", 0, nullptr), 0);
    // The answer is kept and checked only after the unmounting, so that a failed check can't leave
    // the mount in the way of the temporary folder's removal.
    const auto answer = remove(path("folder"));
    ::umount(path("folder/a/mounted").c_str());
    EXPECT_TRUE(answer.starts_with(R"("Failed to delete directory: )")) << answer;
    EXPECT_TRUE(answer.ends_with(R"(a/mounted: Device or resource busy")")) << answer;
    // Five entries were below "folder": a, a/file, a/b, a/b/file and a/mounted. At least "a" and
    // "a/mounted" stay, and how many of the others go first depends on the order in which the
    // system lists them. With two left, three are gone, and the answer must say "3 items in it are
    // gone".
    const auto left = std::distance(std::filesystem::recursive_directory_iterator(path("folder")), {});
    const auto gone = 5 - left;
    EXPECT_TRUE(answer.contains(gone == 0 ? "Nothing in it is gone. "
                                : gone == 1
                                    ? "1 item in it is gone, and the rest is left. "
                                    : std::to_string(gone) + " items in it are gone, and the rest is left. "))
        << answer;
}

} // namespace
} // namespace velith::local_fs
