#include "shell/file_drops.h"

#include <glib.h>
#include <gtest/gtest.h>

namespace velith::shell {
namespace {

TEST(FileDrops, TakeNoNamesakeOfAnotherComputersFile) {
    std::string own = std::string("file://") + g_get_host_name() + "/c";
    char* addresses[] = {
        const_cast<char*>("file:///a%20b"),      const_cast<char*>("file://localhost/b"), own.data(),
        const_cast<char*>("file://elsewhere/d"), const_cast<char*>("smb://elsewhere/e"),  nullptr};
    EXPECT_EQ(local_paths(addresses), (std::vector<std::string>{"/a b", "/b", "/c"}));
}

} // namespace
} // namespace velith::shell
