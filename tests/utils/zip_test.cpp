/*
 * Checks the zip writer by handing its archives to unzip and to Python's zipfile. The first test
 * fills a SecretZip and compares names, modes, times and contents after unpacking. The second puts
 * the records together by hand to reach counts and offsets that the classic fields cannot hold.
 */
#include "support/command.h"
#include "support/temporary_folder.h"
#include "utils/files.h"
#include "utils/zip.h"
#include "utils/zip_records.h"

#include <fstream>
#include <gtest/gtest.h>

namespace velith {
namespace {

TEST(SecretZip, IsAnArchiveForOthers) {
    const support::TemporaryFolder folder;
    const std::string long_text(100'000, 'x');
    const auto make = [&] {
        SecretZip zip;
        EXPECT_TRUE(zip.add("Schlüssel", as_bytes(long_text), 0600));
        EXPECT_TRUE(zip.add("empty.pub", {}, 0644));
        return std::move(zip).finish();
    };
    const auto archive = make();
    EXPECT_LT(archive.size(), 1'000);
    // Two runs must give the same bytes, so neither the clock nor chance may enter the archive.
    EXPECT_TRUE(std::ranges::equal(archive, make()));

    ASSERT_TRUE(replace_file(folder / "a.zip", as_text(archive)));
    const auto in_folder = "cd " + folder.path().string() + " && ";
    // Zip times are local and begin in 1980. The file "expected" gets that date from touch, so
    // stat can compare the two without time zone arithmetic.
    support::output_of(in_folder + "unzip -q a.zip && touch -r a.zip -d '1980-01-01' expected");
    EXPECT_EQ(read_file(folder / "Schlüssel"), long_text);
    EXPECT_EQ(support::output_of(in_folder + "stat -c '%a %Y %n' -- empty.pub Schl*"),
              support::output_of(in_folder + "stat -c '644 %Y empty.pub' expected") +
                  support::output_of(in_folder + "stat -c '600 %Y Schlüssel' expected"));
    EXPECT_EQ(
        support::run(in_folder + "python3 -c 'import zipfile; print(zipfile.ZipFile(\"a.zip\").testzip())'")
            .output,
        "None\n");
}

TEST(ZipRecords, HoldManyMembersFarInTheFile) {
    const support::TemporaryFolder folder;
    // 5 GiB exceeds a 32-bit offset and 70,000 members exceed a 16-bit count, so both need the
    // zip64 records.
    constexpr std::uint64_t far = 5ULL << 30;
    constexpr int count = 70'000;
    std::string rest, directory;
    for (int i = 0; i < count; ++i) {
        // The offset is taken before put_header() lengthens the text, so it points at the start of
        // this header.
        const zip::Member member{.name = "d/", .mode = S_IFDIR | 0755, .offset = far + rest.size()};
        zip::put_header(rest, member);
        zip::put_entry(directory, member);
    }
    const auto directory_at = far + rest.size();
    rest += directory;
    zip::put_end(rest, count, directory_at, directory.size());
    // Seeking past the start leaves a gap instead of writing 5 GiB. The stream is a temporary and
    // closes with this statement, before Python opens the file.
    std::ofstream(folder / "a.zip").seekp(far) << rest;
    EXPECT_EQ(support::run("python3 -c 'import sys, zipfile\n"
                           "archive = zipfile.ZipFile(sys.argv[1])\n"
                           "print(len(archive.infolist()), archive.testzip())' " +
                           (folder / "a.zip").string())
                  .output,
              "70000 None\n");
}

} // namespace
} // namespace velith
