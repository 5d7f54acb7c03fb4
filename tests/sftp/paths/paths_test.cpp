/*
 * Checks the functions that take remote paths apart, put them together, order them and clean them
 * up, on plain strings and without a server. Each test runs a table of inputs against expected
 * results. The checks don't stop a loop, and the looped ones print their input, so one run shows
 * which rows fail.
 */
#include "sftp/paths/paths.h"

#include <gtest/gtest.h>
#include <regex>

using namespace velith::sftp;

TEST(RemotePaths, AChildStandsBehindOneSlash) {
    for (const auto& [parent, child] :
         {std::pair{"/", "/x"}, {"", "/x"}, {"/srv//", "/srv/x"}, {"dir", "dir/x"}, {"///", "/x"}})
        EXPECT_EQ(remote_child_path(parent, "x"), child) << parent;
}

// The join gets the parent and separator from the table, not from the split, so a fault in one
// does not hide in the other. An empty parent drops the separator ("\b" becomes "n"), and a parent
// of "/" gets no second slash.
TEST(RemotePaths, SplitAtTheLastSeparatorAndJoinWithIt) {
    const struct {
        const char* path;
        ParentAndName parts;
        const char* renamed;
    } cases[] = {
        {"/a/b", {"/a", "b", '/'}, "/a/n"},
        {"/b", {"/", "b", '/'}, "/n"},
        {"//b", {"/", "b", '/'}, "/n"},
        {"\\b", {"", "b", '\\'}, "n"},
        {"a/", {"a", "", '/'}, "a/n"},
        {"a\\b/c", {"a\\b", "c", '/'}, "a\\b/n"},
        {"a/b\\c", {"a/b", "c", '\\'}, "a/b\\n"},
        {"b", {"", "b", '/'}, "n"},
        {"/\\b", {"/", "b", '\\'}, "/\\n"},
    };

    for (const auto& [path, parts, renamed] : cases) {
        EXPECT_EQ(split_parent_and_name(path), parts) << path;
        EXPECT_EQ(join_parent_and_name(parts.parent, parts.separator, "n"), renamed) << path;
    }
}

TEST(RemotePaths, CaseDecidesOnlyBetweenEquals) {
    const char* const ascending[] = {"A", "a", "ab", "abc", "B", "Readme", "readme", "z", "äa", "Äb"};
    // Compares each pair in both directions and each entry with itself. "äa" before "Äb" needs
    // case folding beyond ASCII, since by bytes Ä comes before ä.
    for (std::size_t i = 0; i < std::size(ascending); ++i)
        for (std::size_t k = 0; k < std::size(ascending); ++k)
            EXPECT_EQ(compare_case_insensitive_paths(ascending[i], ascending[k]), i <=> k) << i << " " << k;
}

TEST(RemotePaths, RelativeOnesLoseWhatSaysNothing) {
    // ".." stays, because a/../b and b differ when a is a link. The byte \xe9 is not valid UTF-8
    // here and must come through unchanged.
    for (const auto& [path, normal] : {std::pair{"a//b/./c", "a/b/c"},
                                       {"./a", "./a"},
                                       {"././a/", "./a"},
                                       {"a/../b", "a/../b"},
                                       {"", ""},
                                       {"/./a", "//a"},
                                       {"caf\xe9/x", "caf\xe9/x"}})
        EXPECT_EQ(normalize_relative_remote_path(path), normal) << path;
}

TEST(RemotePaths, TemporaryOnesAreHiddenBesideTheFile) {
    for (const auto& [path, start] :
         {std::pair{"/etc/app.conf", "/etc/[.]app[.]conf"}, {"name", "[.]name"}, {"/etc/", "/etc/[.]"}}) {
        // The starts are pieces of a regular expression, with [.] for a plain dot. An empty name,
        // as in "/etc/", gives two dots in a row.
        const std::regex form(std::string(start) + "[.]velith-[0-9a-f]{32}[.]tmp");
        EXPECT_TRUE(std::regex_match(remote_temp_path(path), form)) << path;
        EXPECT_NE(remote_temp_path(path), remote_temp_path(path));
    }
}

TEST(RemotePaths, AbsoluteOnesHaveNoDots) {
    EXPECT_EQ(normalize_absolute_path("/a//b/"), "/a/b");
    EXPECT_EQ(normalize_absolute_path("///"), "/");
    EXPECT_EQ(normalize_absolute_path("/..."), "/...");
    // Dots are refused instead of resolved, while "..." above is an ordinary name.
    for (const auto* refused : {"a/b", "", "/a/./b", "/a/../b"})
        EXPECT_EQ(normalize_absolute_path(refused), std::nullopt) << refused;
}
