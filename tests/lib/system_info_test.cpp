/*
 * Checks how the system's name is read from the text of an os-release file, and what label is put
 * together when there is no such name.
 */
#include "lib/system_info.h"

#include <gtest/gtest.h>

namespace velith::lib {
namespace {

TEST(SystemInfo, ReadsThePrettyNameAsAShellWould) {
    // The last assignment wins, even a blank one, which then gives no name. Quotes go only as a
    // pair, so a lone or mixed one stays, and a space before the equals sign spoils the line.
    const struct {
        const char* file;
        std::optional<std::string> name;
    } rows[] = {
        {"ID=ubuntu\nPRETTY_NAME=\"Ubuntu 24.04.1 LTS\"\n", "Ubuntu 24.04.1 LTS"},
        {"PRETTY_NAME=First\nPRETTY_NAME=Last", "Last"},
        {"PRETTY_NAME=First\nPRETTY_NAME=\" \"", std::nullopt},
        {" \tPRETTY_NAME= ' Arch ' \r\nID=arch\r\n", "Arch"},
        {"PRETTY_NAME=\"Mixed'", "\"Mixed'"},
        {"PRETTY_NAME=\"", "\""},
        {R"(PRETTY_NAME="A \"B\" \\ \n")", R"(A "B" \ n)"},
        {"PRETTY_NAME=Cut\\", "Cut"},
        {"PRETTY_NAME =No\n#PRETTY_NAME=No\nNAME=No", std::nullopt},
        {"", std::nullopt},
    };

    for (const auto& [file, name] : rows)
        EXPECT_EQ(os_release_pretty_name(file), name) << file;
}

TEST(SystemInfo, FallsBackOnTypeAndVersion) {
    EXPECT_EQ(os_label("Fedora", "40.0.0", "Fedora Linux 40"), "Fedora Linux 40");
    // One ".0" at the end is dropped, so 40.0.0 becomes 40.0, while 6.1.10 ends in 10 and stays
    // whole.
    EXPECT_EQ(os_label("Fedora", "40.0.0", std::nullopt), "Fedora 40.0");
    EXPECT_EQ(os_label("Linux", "6.1.10", std::nullopt), "Linux 6.1.10");
    EXPECT_EQ(os_label("Fedora", "", std::nullopt), "Fedora");
}

} // namespace
} // namespace velith::lib
