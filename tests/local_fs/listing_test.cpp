/*
 * Checks what the commands tell about folders and paths: listings, the details of single entries,
 * resolved paths and the places to start from. Entries are made with fixed rights, sizes and
 * times, so whole JSON answers can be compared, fields that are left out included. Listing and
 * resolving follow links on the way, while inspecting a path describes a link itself, and several
 * cases rest on that difference. The last test changes environment variables of the whole process
 * and sets them back or removes them as it goes.
 */
#include "local_files.h"
#include "local_fs/listing.h"

#include <fcntl.h>
#include <sys/stat.h>

namespace velith::local_fs {
namespace {

class LocalListing : public test::LocalFilesTest {
  protected:
    // This is for listings that must succeed, as the value is taken without a look at the error.
    // Tests of refusals compare the raw answer of call() instead.
    std::vector<LocalFileEntry> list(const std::string& path) {
        return json::read<std::vector<LocalFileEntry>>(call("local_list_dir", {"path", path})).value();
    }

    // Makes the last folder of the name alone, so the one above it has to be there already.
    void make_folder(const std::string& name) const { std::filesystem::create_directory(path(name)); }

    void set_time(const std::string& name, std::time_t seconds) const {
        // The first time is that of access, the second that of modification. Its 500 nanoseconds
        // must not show in the answer, which counts whole seconds.
        const timespec times[] = {{seconds, 0}, {seconds, 500}};
        ::utimensat(AT_FDCWD, path(name).c_str(), times, AT_SYMLINK_NOFOLLOW);
    }
};

TEST_F(LocalListing, PutsFoldersFirstAndIgnoresCase) {
    for (const auto* name : {"alpha", "Beta", "gamma", ".x", "Äpfel", "äpfel2"})
        put(name, "");
    make_folder("zeta");
    make_folder("Eta");
    std::vector<std::string> names;
    for (const auto& entry : list(path("")))
        names.push_back(entry.name);
    // By their bytes, "Beta" would come before "alpha"; ignoring case turns them round. ".x" gets
    // no special place as a hidden file, but its dot sorts before letters, and names that begin
    // with "Ä" or "ä" follow after "gamma".
    EXPECT_EQ(names,
              (std::vector<std::string>{"Eta", "zeta", ".x", "alpha", "Beta", "gamma", "Äpfel", "äpfel2"}));
}

TEST_F(LocalListing, EndsInAFolderThatSomebodyHasFilled) {
    // The loop counts from 0 up to and including 100,000, which makes 100,001 files, one more than
    // may be listed. mknod creates each with one system call and leaves nothing to close.
    for (int i = 0; i <= 100'000; ++i)
        ASSERT_EQ(::mknod(path(std::to_string(i)).c_str(), S_IFREG | 0644, 0), 0);
    // One entry too many refuses the listing as a whole; it isn't cut off at the limit.
    EXPECT_EQ(call("local_list_dir", {"path", path("")}),
              quoted("The folder " + path("") + " is too large to list: more than 100000 entries."));
}

TEST_F(LocalListing, DescribesEachEntryByItself) {
    // The detour through ".." must not show up in the paths of the entries. Each call asks anew,
    // so it sees what was changed in between.
    const auto listed = [&] { return call("local_list_dir", {"path", path("list/../list")}); };
    // The temporary folder may itself lie behind a link, so the expected paths start from its
    // resolved form, as those in the answer do.
    const auto folder = std::filesystem::canonical(folder_.path()).string() + "/list";
    make_folder("list");
    EXPECT_EQ(listed(), "[]");
    put("list/.file", "12345");
    // The rights of a new file depend on the umask, so they are set outright to match "rw-r--r--".
    std::filesystem::permissions(path("list/.file"), std::filesystem::perms(0644));
    set_time("list/.file", 1'000'000'000);
    EXPECT_EQ(listed(), R"([{"name":".file","path":")" + folder +
                            R"(/.file","isDir":false,"size":5,"modified":1000000000,"isHidden":true,)"
                            R"("permissions":"rw-r--r--"}])");
    // Each step leaves one entry in the folder, so the answer can be compared as a whole without
    // regard to order.
    std::filesystem::remove(path("list/.file"));
    make_folder("list/sub");
    // The sticky bit with no right for others to execute is written as a capital T: 01750 becomes
    // "rwxr-x--T".
    std::filesystem::permissions(path("list/sub"), std::filesystem::perms(01750));
    set_time("list/sub", -1);
    // A folder has no size in the answer, and a time before 1970 is left out and not sent as a
    // negative number.
    EXPECT_EQ(listed(), R"([{"name":"sub","path":")" + folder +
                            R"(/sub","isDir":true,"isHidden":false,"permissions":"rwxr-x--T"}])");
    std::filesystem::remove(path("list/sub"));
    // The byte 0xff can't occur in UTF-8, so the name can't go into JSON as it is. It arrives with
    // U+FFFD in that place.
    std::filesystem::create_symlink("/etc", path("list/link\xff"));
    const auto link = list(path("list")).at(0);
    EXPECT_EQ(link.name, "link\uFFFD");
    // The link leads to a folder but is described as itself: no folder, with the length of its
    // target "/etc" as its size of 4, and with the full rights that Linux shows for links.
    EXPECT_EQ(link.isDir, false);
    EXPECT_EQ(link.size, 4u);
    EXPECT_EQ(link.permissions, "rwxrwxrwx");
    EXPECT_EQ(link.isLink, true);
}

TEST_F(LocalListing, TellsWhatStandsInTheWay) {
    put("file", "");
    std::filesystem::create_symlink("gone", path("link"));
    // A link to itself can never be resolved. The case below asks for "loop/x", because even a
    // look that doesn't follow the last part has to pass through the loop there.
    std::filesystem::create_symlink("loop", path("loop"));
    // Each row holds a path and the refusals of listing, resolving and inspecting it, in this
    // order. The same cause is worded differently by each command, and an empty path counts as
    // missing for all three.
    const std::vector<std::array<std::string, 4>> cases = {
        {path("x"), "Directory not found: " + path("x"), "Path not found: " + path("x"),
         "Path not found: " + path("x")},
        {"", "Directory not found: ", "Path not found: ", "Path not found: "},
        {path("loop/x"), "Failed to resolve directory: Too many levels of symbolic links",
         "Failed to resolve path: Too many levels of symbolic links",
         "Failed to inspect path: Too many levels of symbolic links"},
    };
    for (const auto& [path, listing, resolving, inspecting] : cases) {
        EXPECT_EQ(call("local_list_dir", {"path", path}), quoted(listing));
        EXPECT_EQ(call("local_canonicalize", {"path", path}), quoted(resolving));
        EXPECT_EQ(call("local_get_path_info", {"path", path}), quoted(inspecting));
    }
    EXPECT_EQ(call("local_list_dir", {"path", path("file")}),
              R"("Failed to read directory: Not a directory")");
}

TEST_F(LocalListing, InspectsAndResolvesPaths) {
    make_folder("folder");
    std::filesystem::create_symlink("folder", path("link"));
    // "x" doesn't exist, so ".." has to be worked out in the text before the system is asked. The
    // slash at the end goes too, or the link would be followed and show up as a folder.
    EXPECT_EQ(call("local_get_path_info", {"path", path("x/../link/")}),
              R"({"name":"link","path":")" + path("link") + R"(","isDir":false,"isSymlink":true})");
    // The root has no last part that could serve as a name, so its whole path does.
    EXPECT_EQ(call("local_get_path_info", {"path", "/"}),
              R"({"name":"/","path":"/","isDir":true,"isSymlink":false})");
    EXPECT_EQ(call("local_canonicalize", {"path", path("link/.")}),
              quoted(std::filesystem::canonical(path("folder"))));
}

TEST_F(LocalListing, KnowsWhereToStart) {
    // The value is copied because setenv may invalidate what getenv returned. HOME must be set
    // when the test starts, as a std::string can't be made from a null pointer.
    const std::string home = std::getenv("HOME");
    ::setenv("HOME", path("").c_str(), 1);
    EXPECT_EQ(call("local_get_home_dir"), quoted(path("")));
    ::setenv("HOME", "", 1);
    // An empty HOME counts like none, and the answer is then some other absolute path. Which one
    // depends on the machine, so only its beginning is checked.
    EXPECT_TRUE(call("local_get_home_dir").starts_with("\"/"));
    ::setenv("HOME", home.c_str(), 1);
    EXPECT_EQ(call("local_get_drives"), R"(["/"])");
    // The downloads folder is read from this file in the configuration folder. "/loads" is
    // returned as it stands there, though the test never makes it.
    put("user-dirs.dirs", "XDG_DOWNLOAD_DIR=\"/loads\"\n");
    ::setenv("XDG_CONFIG_HOME", path("").c_str(), 1);
    EXPECT_EQ(call("local_get_downloads_dir"), R"("/loads")");
    ::unsetenv("XDG_CONFIG_HOME");
}

} // namespace
} // namespace velith::local_fs
