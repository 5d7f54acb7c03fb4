/*
 * Pins down how archive names are recognised, completed and checked, and how the text listings of
 * archive tools become entries. The tests are tables of input and expected text, in which a result
 * and a user-facing error share one column by way of text_of(). The exact error wording is
 * therefore part of what is tested.
 */
#include "utils/archive_utils.h"

#include <gtest/gtest.h>

namespace velith::archive_utils {
namespace {

using namespace std::string_literals;

// Turns a result into one comparable text: the error's user message, the value, or "fine" where
// success carries no value.
template <class T>
std::string text_of(const Result<T, AppError>& result) {
    if (!result)
        return result.error().user_message();
    // Has to be decided at compile time, because a void result has no value that the other branch
    // could return.
    if constexpr (std::is_void_v<T>)
        return "fine";
    else
        return *result;
}

TEST(Archives, AreKnownByTheirNames) {
    const std::string no_file = "Invalid input: Archive path must reference a file.";
    // The ending of the last path component decides, whatever its case, and needs its dot: ".zip"
    // is enough, "azip" is not. In "a.gz.tar" the tar counts because it comes last. Trailing
    // slashes and "." are dropped first, while a path ending in ".." names no file.
    const std::vector<std::pair<std::string, std::string>> cases = {
        {"Backup.TAR.GZ", "tar.gz"},
        {"logs.TGZ", "tgz"},
        {"a.tar.bz2", "tar.bz2"},
        {"a.tbz2", "tbz2"},
        {"a.tar.xz", "tar.xz"},
        {"a.txz", "txz"},
        {"a.gz.tar", "tar"},
        {".zip", "zip"},
        {"/srv/a.zip/./", "zip"},
        {"azip", "Invalid input: Unsupported archive type: azip"},
        {"A.tar.gz.part", "Invalid input: Unsupported archive type: A.tar.gz.part"},
        {"/srv/data/", "Invalid input: Unsupported archive type: data"},
        {"/", no_file},
        {"", no_file},
        {"/srv/x.zip/..", no_file},
    };
    for (const auto& [path, kind] : cases) {
        EXPECT_EQ(text_of(detect_archive_kind_from_path_str(path)), kind) << path;
        EXPECT_EQ(text_of(detect_archive_kind(path)), kind) << path;
    }
    // The s suffix keeps the literal from ending at its NUL byte. This path also ends in "..", so
    // the expected message shows that NUL is checked first.
    EXPECT_EQ(text_of(detect_archive_kind_from_path_str("\0/.."s)),
              "Invalid input: Archive path must not contain NUL bytes.");
    // A name that is not valid UTF-8 counts as no file name.
    EXPECT_EQ(text_of(detect_archive_kind("/\xff.zip")), no_file);
}

TEST(Archives, GetTheEndingOfTheirFormat) {
    // An ending already there is kept in its own case. "data.tgz" still gets ".tar.gz", because
    // the wanted ending is compared literally and not by format. The format itself must be
    // lowercase, and blanks around a name are kept.
    const std::vector<std::array<std::string, 3>> cases = {
        {"zip", "report", "report.zip"},
        {"zip", "REPORT.ZIP", "REPORT.ZIP"},
        {"tar.gz", "x.tar.gz", "x.tar.gz"},
        {"tar.gz", "data.tgz", "data.tgz.tar.gz"},
        {"zip", " a ", " a .zip"},
        {"TAR.GZ", "x", "Invalid input: Unsupported archive format: TAR.GZ"},
        {"zip", "   ", "Invalid input: Archive name must not be empty."},
        {"zip", "a/b", "Invalid input: Archive name must be a single file or folder name."},
    };
    for (const auto& [format, name, result] : cases)
        EXPECT_EQ(text_of(ensure_archive_extension(format, name)), result);
}

TEST(Archives, TakeSingleNamesAlone) {
    const auto check = [](std::string_view name) {
        return text_of(validate_archive_component(name, "Source"));
    };
    EXPECT_EQ(check("..a"), "fine");
    // Blanks around " .. " do not hide it, and a backslash separates just as a slash does.
    for (const auto* name : {" .. ", ".", "a\\b", "/"})
        EXPECT_EQ(check(name), "Invalid input: Source must be a single file or folder name.");
    EXPECT_EQ(check("a \0"s), "Invalid input: Source must not contain NUL bytes.");
}

TEST(Archives, ListTheirMembersFromLines) {
    EXPECT_EQ(
        parse_archive_member_lines("a\\b\r\n\n docs/ \na\\b"),
        (std::vector<ArchiveContentEntry>{{"a/b", false, {}}, {"docs/", true, {}}, {"a/b", false, {}}}));
    // The octal escapes \303\251 form one é, and the lone \377 becomes the replacement character.
    // A doubled backslash starts no escape, so both turn into slashes and 303 stays as text.
    EXPECT_EQ(parse_tar_listing(R"(d/\303\251\377 \\303)"),
              (std::vector<ArchiveContentEntry>{{"d/é\uFFFD //303", false, {}}}));
}

TEST(Archives, AreListedOnlyAsFarAsAPageCanShowThem) {
    const auto repeated = [](std::string_view text, int times) {
        std::string all;
        while (times-- > 0)
            all += text;
        return all;
    };
    // 200,000 lines are accepted and one more is refused. Depth is limited as well, so a single
    // line of 2,000,001 nested folders fails, with either kind of separator.
    EXPECT_TRUE(check_listing_size(repeated("usr/share/doc/a\n", 200'000)));
    EXPECT_FALSE(check_listing_size(repeated("a\n", 200'001)));
    EXPECT_FALSE(check_listing_size(repeated("a/", 2'000'001) + '\n')); // one in another, without end
    EXPECT_FALSE(check_listing_size(repeated("a\\", 2'000'001)));
}

} // namespace
} // namespace velith::archive_utils
