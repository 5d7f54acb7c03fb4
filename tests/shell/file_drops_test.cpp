#include "shell/file_drops.h"
#include "shell/glib.h"

#include <gtest/gtest.h>

namespace velith::shell {
namespace {

TEST(FileDrops, TakeNoNamesakeOfAnotherComputersFile) {
    // GLib writes no address with a computer's name such as "my_pc", or "3f2a1b" as containers have.
    const GlibOwned<char> own(g_filename_to_uri("/c", g_get_host_name(), nullptr));
    char* addresses[] = {const_cast<char*>("file:///a%20b"),
                         const_cast<char*>("file://localhost/b"),
                         const_cast<char*>("file://elsewhere/d"),
                         const_cast<char*>("smb://elsewhere/e"),
                         own.get(),
                         nullptr};
    std::vector<std::string> own_files{"/a b", "/b"};
    if (own)
        own_files.emplace_back("/c");
    EXPECT_EQ(local_paths(addresses), own_files);
}

} // namespace
} // namespace velith::shell
