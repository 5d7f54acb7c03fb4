/*
 * Feeds sample outputs to the two parsers that recognise a remote system and compares what they
 * find as JSON, with "null" for nothing found. A Unix output is the text of os-release, a marker
 * line and the name and release of the kernel; a Windows output is a banner with the version in
 * brackets.
 */
#include "ssh/os_detect/probes.h"

#include <gtest/gtest.h>

namespace velith::ssh {
namespace {

std::string shown(const std::optional<hosts::DetectedOs>& os) {
    return json::to_text(os);
}

// The kernel can overrule os-release: with "-pve" a Debian becomes Proxmox VE, and debian moves to
// idLike. The first line that is exactly "ID=" counts, so d wins over e, and an unusable "no id"
// is not replaced by the debian after it. Escapes are resolved in double quotes but kept in single
// ones.
TEST(UnixProbe, FindsTheSystem) {
    const struct {
        std::string os_release;
        std::string kernel;
        std::string found;
    } rows[] = {
        {"PRETTY_NAME=\"Ubuntu 24.04.1 "
         "LTS\"\r\nNAME=\"Ubuntu\"\nVERSION_ID=\"24.04\"\nID=ubuntu\nID_LIKE=debian",
         "Linux 6.8.0-45-generic",
         R"({"id":"ubuntu","idLike":"debian","name":"Ubuntu","version":"24.04","prettyName":"Ubuntu 24.04.1 LTS"})"},
        {"ID=debian\nVERSION_ID=12\nPRETTY_NAME='Debian GNU/Linux 12 (bookworm)'", "Linux 6.8.12-4-pve",
         R"-({"id":"proxmox","idLike":"debian","name":"Proxmox VE","prettyName":"Proxmox VE (Debian GNU/Linux 12 (bookworm))"})-"},
        // What a kernel says alone.
        {"", "Linux 6.6.0", R"({"id":"linux","name":"Linux","prettyName":"Linux"})"},
        {"", "Linux 6.1.79-Unraid",
         R"({"id":"unraid","idLike":"linux","name":"Unraid","version":"6.1.79-Unraid","prettyName":"Unraid"})"},
        {"", "FreeBSD 14.1-RELEASE",
         R"({"id":"freebsd","name":"FreeBSD","version":"14.1-RELEASE","prettyName":"FreeBSD"})"},
        {"", "Darwin 23.5.0", R"({"id":"macos","name":"macOS","version":"23.5.0","prettyName":"macOS"})"},
        {"", "MINGW64_NT-10.0-19045 3.5.3",
         R"({"id":"windows","name":"Windows","version":"3.5.3","prettyName":"Windows"})"},
        {"", "linux 6.6.0", "null"},
        {"", "GNU 0.9", "null"},
        {"", "", "null"},
        // Lines that are none, and quotes.
        {"ID = a\nid=b\n#ID=c\nID=d\nID=e", "", R"({"id":"d"})"},
        {"ID=\"no id\"\nID=debian", "Linux 6.1", R"({"id":"linux","name":"Linux","prettyName":"Linux"})"},
        {R"(ID=x
NAME="\"a\" \q \\ \$")",
         "", R"({"id":"x","name":"\"a\" \\q \\ $"})"},
        {"ID=x\nNAME='a \\$'\nVERSION_ID=\"", "", R"({"id":"x","name":"a \\$","version":"\""})"},
    };

    // The marker is added even where os-release is empty, so that the kernel's line is not read as
    // part of it.
    for (const auto& row : rows)
        EXPECT_EQ(shown(parse_unix_probe(row.os_release + "\n\n__VELITH_UNAME__\n" + row.kernel + "\n")),
                  row.found);
    // Without the marker the whole text still counts as os-release.
    EXPECT_EQ(shown(parse_unix_probe("ID=debian\n")), R"({"id":"debian"})");
}

// The words "Microsoft Windows" suffice to recognise the system. A version without its closing
// bracket is left out, not cut short.
TEST(WindowsProbe, FindsTheVersion) {
    const struct {
        std::string output;
        std::string found;
    } rows[] = {
        {"\r\nMicrosoft Windows [Version 10.0.19045.4170]\r\n",
         R"({"id":"windows","name":"Windows","version":"10.0.19045.4170","prettyName":"Windows 10.0.19045.4170"})"},
        {"Microsoft Windows", R"({"id":"windows","name":"Windows","prettyName":"Windows"})"},
        {"Microsoft Windows [Version 10", R"({"id":"windows","name":"Windows","prettyName":"Windows"})"},
        {"cmd: not found", "null"},
    };

    for (const auto& row : rows)
        EXPECT_EQ(shown(parse_windows_probe(row.output)), row.found);
}

} // namespace
} // namespace velith::ssh
