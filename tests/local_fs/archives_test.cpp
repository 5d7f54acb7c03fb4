/*
 * Runs the commands that list, extract and create archives on real files, with Python, tar and
 * unzip as independent makers and readers. Most tests build an archive in the fixture's folder,
 * extract it to new/out, and look at contents, modes, dates or what a refusal left behind. Since
 * an existing destination is refused, tests that go through several formats remove new between the
 * rounds. Some change the environment or the effective user of the whole process and must set it
 * back before they go on.
 */
#include "local_files.h"
#include "local_fs/tar.h"
#include "local_fs/zip_reader.h"
#include "local_fs/zip_writer.h"
#include "support/command.h"

#include <fmt/format.h>
#include <fstream>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>

namespace velith::local_fs {
namespace {

class LocalArchives : public test::LocalFilesTest {
  protected:
    // Lines of Python with the archive as z, and add(name, text, mode, host).
    void make_zip(const std::string& lines) {
        // For host 3, Unix, the mode goes into the upper 16 bits of the attributes. For host 0,
        // DOS, the value is used as it is, and there 1 means read-only.
        put("make.py", "import sys, zipfile\n"
                       "z = zipfile.ZipFile(sys.argv[1], 'w', zipfile.ZIP_DEFLATED)\n"
                       "def add(name, text='', mode=0o100644, host=3):\n"
                       "    one = zipfile.ZipInfo(name)\n"
                       "    one.filename = name\n"
                       "    one.create_system = host\n"
                       "    one.external_attr = mode << 16 if host else mode\n"
                       "    z.writestr(one, text)\n" +
                           lines + "\nz.close()\n");
        support::output_of("python3 " + path("make.py") + " " + path("a.zip"));
    }

    std::string list(const std::string& name) {
        return call("local_list_archive_contents", {"archivePath", path(name)});
    }

    std::string extract(const std::string& name) {
        return call("local_extract_archive", {"archivePath", path(name), "destinationDir", path("new/out")});
    }

    std::string create(const std::vector<std::string>& names, const std::string& output,
                       const std::string& format) {
        return run("local_create_archive",
                   fmt::format(R"({{"baseDir":{},"sourceNames":{},"outputName":{},"format":{}}})",
                               quoted(path("")), json::to_text(names), quoted(output), quoted(format)));
    }

    mode_t mode(const std::string& name) const {
        // The zeroed struct makes a missing file answer 0, since the result of stat isn't looked
        // at.
        struct stat status{};

        ::stat(path(name).c_str(), &status);
        return status.st_mode & 07777;
    }

    bool has_left_something() const { return std::filesystem::exists(path("new/out")); }
};

TEST_F(LocalArchives, ListAndExtractZips) {
    // These names need care: a backslash that serves as a separator, a blank name that is skipped,
    // and x/../same, which leads to the same file as the next entry, so that the later text wins.
    make_zip(R"(
add('docs/', mode=0o40700)
add('docs\\deep\\a.txt', 'one', 0o104755)
add('  ')
add('x/../same', 'first')
add('same', 'second')
add('dos', 'd', 1, 0)
add('Grüße', 'hi'))");
    EXPECT_EQ(list("a.zip"),
              R"([{"path":"docs/","isDir":true,"size":0},{"path":"docs/deep/a.txt","isDir":false,"size":3},)"
              R"({"path":"x/../same","isDir":false,"size":5},{"path":"same","isDir":false,"size":6},)"
              R"({"path":"dos","isDir":false,"size":1},{"path":"Grüße","isDir":false,"size":2}])");
    EXPECT_EQ(extract("a.zip"), "null");
    EXPECT_EQ(content("new/out/docs/deep/a.txt"), "one");
    // The entry was stored as 04755, and the setuid bit is dropped on the way out.
    EXPECT_EQ(mode("new/out/docs/deep/a.txt"), 0755u);
    EXPECT_EQ(content("new/out/same"), "second");
    EXPECT_EQ(mode("new/out/dos"), 0444u);
    EXPECT_EQ(content("new/out/Grüße"), "hi");
    EXPECT_EQ(extract("a.zip"), quoted("Invalid input: Destination already exists: " + path("new/out")));
    EXPECT_EQ(content("new/out/same"), "second");
}

TEST_F(LocalArchives, LeaveNothingOfWhatIsRefused) {
    const std::string unsafe = "Invalid input: Archive contains an unsafe path: ";
    const std::vector<std::pair<std::string, std::string>> cases = {
        {"add('../evil')", unsafe + "../evil"},
        {"add('a/../../evil')", unsafe + "a/../../evil"},
        {"add('..\\\\evil')", unsafe + "..\\evil"},
        {"add('/evil')", unsafe + "/evil"},
        {"add('C:evil')", unsafe + "C:evil"},
        {"add('link', '/etc', 0o120777)", "Symbolic links in ZIP archives are not supported yet."},
        {"for i in range(100000): add(str(i))",
         "Invalid input: Archive has 100001 entries; at most 100000 are supported."},
    };
    for (const auto& [lines, refusal] : cases) {
        // A good entry comes first, so a refusal that came only after writing had begun would have
        // to clear it away. It also counts: with the 100000 of the loop it makes the 100001 of the
        // message.
        make_zip("add('good', 'x')\n" + lines);
        EXPECT_EQ(extract("a.zip"), quoted(refusal));
        EXPECT_FALSE(has_left_something());
    }
    // An entry ../evil, taken from new/out, would end up here, where has_left_something doesn't
    // look.
    EXPECT_FALSE(std::filesystem::exists(path("new/evil")));
    put("a.zip", "no archive");
    EXPECT_EQ(extract("a.zip"), R"("Filesystem error: Not a zip archive")");
    EXPECT_EQ(list("a.zip"), R"("Filesystem error: Not a zip archive")");
    // The place of its list of members is the largest number.
    const std::string far(8, '\xff');
    // The end record has 0xffffffff as the place of the list, which sends the reader to the ZIP64
    // locator before it. There the place is eight bytes of 0xff, or 2^64 - 1, so adding anything
    // to it wraps round. The reader has to answer with an error.
    put("a.zip", std::string(100, '\0') + "PK\6\7" + std::string(4, '\0') + far + std::string(4, '\0') +
                     "PK\5\6" + std::string(12, '\0') + far.substr(4) + std::string(2, '\0'));
    EXPECT_TRUE(list("a.zip").starts_with("\"Filesystem error: ")) << list("a.zip");
    // A plain open of a FIFO for reading waits until there is a writer, so without a look at the
    // kind of file these calls could hang.
    ASSERT_EQ(::mkfifo(path("pipe.tar").c_str(), 0600), 0);
    EXPECT_EQ(list("pipe.tar"), quoted("Invalid input: Not a regular file: " + path("pipe.tar")));
    EXPECT_EQ(extract("pipe.tar"), quoted("Invalid input: Not a regular file: " + path("pipe.tar")));
    EXPECT_FALSE(has_left_something());
}

TEST_F(LocalArchives, StopAtTheMostBytesThatTheyMayHold) {
    // Together the two files expand to 60000 + 40000 = 100000 bytes. A limit of just that passes,
    // and one byte less stops the extraction.
    make_zip("add('a', 'x' * 60000)\nadd('b', 'x' * 40000)");
    std::filesystem::create_directory(path("out"));
    EXPECT_TRUE(extract_zip(path("a.zip"), path("out"), 100'000));
    const auto stopped = extract_zip(path("a.zip"), path("out"), 99'999);
    ASSERT_FALSE(stopped);
    EXPECT_EQ(stopped.error().user_message(),
              "Invalid input: Archive expands to more than 99999 bytes; extraction stopped.");
}

TEST_F(LocalArchives, LeaveTarsToTheSystem) {
    put("in/docs/a b", "text");
    ::setenv("TAR_OPTIONS", "--no-such-option", 1);
    // The option set above makes any tar fail that reads TAR_OPTIONS. The test's own tar runs
    // without the variable, and the commands must keep it from theirs too.
    for (const auto& [ending, option] : std::vector<std::pair<std::string, std::string>>{
             {"tar", ""}, {"TGZ", "z"}, {"tar.bz2", "j"}, {"txz", "J"}}) {
        const auto name = "a." + ending;
        support::output_of("env -u TAR_OPTIONS tar -c" + option + "f " + path(name) + " -C " + path("in") +
                           " docs");
        EXPECT_EQ(list(name), R"([{"path":"docs/","isDir":true},{"path":"docs/a b","isDir":false}])");
        EXPECT_EQ(extract(name), "null");
        EXPECT_EQ(content("new/out/docs/a b"), "text");
        std::filesystem::remove_all(path("new"));
    }
    ::unsetenv("TAR_OPTIONS");
    put("bad.tar.gz", "no archive");
    for (const auto& answer : {list("bad.tar.gz"), extract("bad.tar.gz")})
        EXPECT_TRUE(answer.starts_with("\"Filesystem error: ") && answer.contains("gzip")) << answer;
    EXPECT_FALSE(has_left_something());
    EXPECT_EQ(list("x.tar"), R"("Filesystem error: No such file or directory")");
    // The names alone come to 1100 * 64000 = 70,400,000 bytes when listed, more than the
    // 67,108,864 of 64 MiB, though they are so uniform that the archive is small.
    put("make.py", "import sys, tarfile\n"
                   "with tarfile.open(sys.argv[1], 'w:gz', format=tarfile.GNU_FORMAT) as archive:\n"
                   "    for i in range(1100): archive.addfile(tarfile.TarInfo('a' * 64000))\n");
    support::output_of("python3 " + path("make.py") + " " + path("small.tgz"));
    EXPECT_EQ(list("small.tgz"), R"("Filesystem error: tar printed more than 64 MiB and was stopped.")");
}

TEST_F(LocalArchives, PackWhatIsSelected) {
    for (const auto* name : {"docs/b", "docs/A", "docs/a", "colon:x"})
        put(name, name);
    std::string large; // more than is written at a time, and hardly smaller when it is packed
    // The unsigned product wraps at 32 bits, which gives the same bytes on every run. The top byte
    // is taken because the low bits of such a generator repeat after few steps.
    for (std::uint32_t i = 1; large.size() < 3'000'000; i = i * 1664525 + 1013904223)
        large += static_cast<char>(i >> 24);
    put("large", large);
    std::filesystem::create_directory(path("empty"));
    // The FIFO is passed over: the call succeeds, and the names that unzip prints don't include
    // it.
    ASSERT_EQ(::mkfifo(path("docs/pipe").c_str(), 0600), 0);
    ASSERT_EQ(::chmod(path("docs/a").c_str(), 04755), 0);
    EXPECT_EQ(create({"docs", "large", "empty", "colon:x"}, "new", "zip"), "null");
    EXPECT_EQ(support::output_of("unzip -Z1 " + path("new.zip")),
              "docs/\ndocs/A\ndocs/a\ndocs/b\nlarge\nempty/\ncolon:x\n");
    EXPECT_EQ(support::output_of("unzip -p " + path("new.zip") + " large"), large);
    const auto details = support::output_of("unzip -Z " + path("new.zip") + " docs/a");
    EXPECT_TRUE(details.starts_with("-rwxr-xr-x")) << details;
    EXPECT_EQ(support::output_of("unzip -p " + path("new.zip") + " docs/b"), "docs/b");
    const auto before = content("new.zip");
    EXPECT_EQ(create({"docs"}, "new.zip", "zip"), R"("Invalid input: Archive already exists: new.zip")");
    EXPECT_EQ(content("new.zip"), before);
    std::filesystem::remove(path("docs/pipe"));
    // GNU tar can take a name with a colon for a file on another host. Here both the archive and
    // one of its members have a colon.
    EXPECT_EQ(create({"docs", "colon:x"}, "host:new", "tar.gz"), "null");
    EXPECT_EQ(
        support::output_of("tar --force-local -xzOf " + path("host:new.tar.gz") + " ./docs/b ./colon:x"),
        "docs/bcolon:x");
}

TEST_F(LocalArchives, TakeALogThatIsWrittenMeanwhile) {
    put("log", std::string(100'000'000, 'x'));
    // The thread appends for as long as the test body runs. Its destructor asks it to stop and
    // joins it, which happens before the fixture's folder goes.
    const std::jthread writing([&](const std::stop_token& stop) {
        while (!stop.stop_requested())
            std::ofstream(path("log"), std::ios::app) << "x" << std::flush;
    });
    EXPECT_EQ(create({"log"}, "new", "zip"), "null");
    // tar tells of it, since it packs only what was there when it began.
    EXPECT_EQ(create({"log"}, "new", "tar.gz"),
              quoted("The archive was made, but files changed while they were packed:\n"
                     "/usr/bin/tar: ./log: file changed as we read it"));
    EXPECT_TRUE(std::filesystem::exists(path("new.tar.gz")));
}

TEST_F(LocalArchives, TakeTheLongestNames) {
    put("file", "x");
    for (const std::string format : {"zip", "tar.gz"}) {
        // Linux allows 255 bytes for a file name. For zip that is 251 letters, the dot and the
        // ending, which leaves no room for a temporary name made by adding to this one.
        const auto name = std::string(255 - format.size() - 1, 'n') + "." + format;
        EXPECT_EQ(create({"file"}, name, format), "null");
        const auto folder = path(std::string(255, format[0]));
        EXPECT_EQ(call("local_extract_archive", {"archivePath", path(name), "destinationDir", folder}),
                  "null");
        EXPECT_TRUE(std::filesystem::exists(folder + "/file"));
    }
}

TEST_F(LocalArchives, GiveBackEveryName) {
    const std::vector<std::string> names = {"é", "é\x1b", "\x01", "line\nfeed é", " é ", "☺\x7f"};
    // Each file holds its own name, so the comparison below also shows a mix-up of two names.
    for (const auto& name : names)
        put("d/" + name, name);
    for (const std::string format : {"zip", "tar.gz"}) {
        ASSERT_EQ(create({"d"}, "new", format), "null");
        EXPECT_EQ(extract("new." + format), "null");
        for (const auto& name : names)
            EXPECT_EQ(content("new/out/d/" + name), name) << format;
        std::filesystem::remove_all(path("new"));
    }
    EXPECT_TRUE(list("new.zip").contains(quoted("d/é\x1b"))) << list("new.zip");
    // Other programs find the names by their marks.
    EXPECT_EQ(support::output_of("python3 -c 'import sys, zipfile\n"
                                 "print(*sorted(zipfile.ZipFile(sys.argv[1]).namelist()[1:]), sep=\"|\")' " +
                                 path("new.zip")),
              "d/\x01|d/ é |d/line\nfeed é|d/é|d/é\x1b|d/☺\x7f\n");
}

TEST_F(LocalArchives, KeepTheDatesOfFilesWhereverTheyAreUnpacked) {
    put("file", "x");
    support::output_of("touch -d @1500000001 " + path("file"));
    // The time is odd, while the ZIP format's own date counts in steps of two seconds and has no
    // time zone. Only a further time stored beside it can give back 1500000001 under another zone.
    for (const std::string format : {"zip", "tar.gz"}) {
        ASSERT_EQ(create({"file"}, "new", format), "null");
        ::setenv("TZ", "Asia/Tokyo", 1);
        EXPECT_EQ(extract("new." + format), "null");
        EXPECT_EQ(support::output_of("stat -c %Y " + path("new/out/file")), "1500000001\n");
        ::unsetenv("TZ");
        std::filesystem::remove_all(path("new"));
    }
    // Python's ZIPs have only the format's own date.
    make_zip("add('none')\nz.write('" + path("file") + "', 'local')");
    // The format's own date turns 1500000001 into 1500000000. The entry none carries Python's
    // default date of 1980 and gets the time of extraction instead, so find sees it as younger
    // than nine minutes.
    EXPECT_EQ(extract("a.zip"), "null");
    EXPECT_EQ(support::output_of("cd " + path("new/out") + "; stat -c %Y local; find . -name none -mmin -9"),
              "1500000000\n./none\n");
}

TEST_F(LocalArchives, ExtractWhatLiesBeyondFourGigabytes) {
    make_zip("z.fp.seek(1 << 32)\nadd('é\\x1b', 'x')");
    EXPECT_EQ(extract("a.zip"), "null");
    EXPECT_EQ(content("new/out/é\x1b"), "x");
}

TEST_F(LocalArchives, ListTheirNamesInAnyLocale) {
    put("d/é.txt", "");
    ASSERT_EQ(create({"d"}, "new", "tar.gz"), "null");
    ::setenv("LC_ALL", "C", 1);
    // In the C locale GNU tar prints the bytes of é as octal escapes, so the command can't just
    // take over the caller's locale and pass on what tar prints.
    EXPECT_EQ(list("new.tar.gz"), R"([{"path":"./d/","isDir":true},{"path":"./d/é.txt","isDir":false}])");
    ::unsetenv("LC_ALL");
}

TEST_F(LocalArchives, HaveATarThatSpeaksEnglishAndKnowsTheUsersLetters) {
    ::setenv("LC_ALL", "de_DE.UTF-8", 1);
    auto command = tar_command().value();
    command.words.back() = "locale"; // in tar's place, it prints what tar would have
    const auto locale = run_local_command(command, "locale").value();
    ::unsetenv("LC_ALL");
    // The locale program prints a value without quotes if that variable is set itself, and with
    // quotes if it follows from LANG or LC_ALL. These lines therefore show two separate settings,
    // with no LC_ALL left to overrule them.
    EXPECT_TRUE(locale.contains("\nLC_MESSAGES=C\n")) << locale;
    EXPECT_TRUE(locale.contains("\nLC_CTYPE=de_DE.UTF-8\n")) << locale;
}

TEST_F(LocalArchives, GiveANameToOnlyOneOfSeveralCalls) {
    put("file", "x");
    for (int round = 0; round < 5; ++round) {
        std::atomic<int> made = 0;
        std::vector<std::jthread> calls;
        // Four calls want the same name at once. If a call only looked for the file first and then
        // put its own there, several could succeed.
        for (int i = 0; i < 4; ++i)
            calls.emplace_back([&] { made += create({"file"}, std::to_string(round), "tar.gz") == "null"; });
        // Destroying the threads joins them, so made has its final value when it is read.
        calls.clear();
        EXPECT_EQ(made, 1);
    }
}

TEST_F(LocalArchives, GetTheirNameOnlyOnceTheyAreWhole) {
    std::string large;
    for (std::uint32_t i = 1; large.size() < 3'000'000; i = i * 1664525 + 1013904223)
        large += static_cast<char>(i >> 24);
    put("large", large);
    ASSERT_EQ(create({"large"}, "whole", "zip"), "null");
    const std::function<void()> calls[] = {[&] { create({"large"}, "new", "zip"); },
                                           [&] { extract("whole.zip"); }};
    for (const auto& call : calls) {
        // The limit applies to the child alone. With about 3,000,000 bytes to write and 2,000,000
        // allowed, it is killed in the middle of a file and can't tidy up, so a name given too
        // early would still be there.
        const pid_t process = ::fork();
        if (process == 0) {
            const rlimit small{2'000'000, 2'000'000}; // a file that grows beyond it ends the process
            ::setrlimit(RLIMIT_FSIZE, &small);
            call();
            ::_exit(0);
        }
        int status = 0;
        ::waitpid(process, &status, 0);
        // Had the call returned, the child would have exited normally and the checks below would
        // prove nothing about an interruption.
        EXPECT_TRUE(WIFSIGNALED(status));
        EXPECT_FALSE(std::filesystem::exists(path("new.zip")));
        EXPECT_FALSE(has_left_something());
    }
}

// Whoever may write to the folder above can rename what is in there.
TEST_F(LocalArchives, AreUnpackedWhereNobodyElseCanPutALink) {
    put("home/key", "secret");
    // The 2000 entries before key give the other thread time to swap the folder before key is
    // written.
    make_zip("for i in range(2000): add(str(i))\nadd('key', 'evil')");
    std::filesystem::create_directory(path("new"));
    mode_t mode_of_unfinished = 0;
    std::jthread other([&](const std::stop_token& stop) {
        while (!stop.stop_requested())
            for (const auto& entry : std::filesystem::directory_iterator(path("new"))) {
                // An entry with something in it shows that unpacking has begun. It is then moved
                // away, and a link to home takes its name. Files written by that name from then on
                // would land in home and overwrite its key.
                if (std::filesystem::is_empty(entry))
                    continue;
                const auto name = "new/" + entry.path().filename().string();
                mode_of_unfinished = mode(name);
                std::filesystem::rename(entry, path("moved"));
                std::filesystem::create_symlink(path("home"), path(name));
                return;
            }
    });
    EXPECT_EQ(extract("a.zip"), "null");
    // The assignment asks the thread to stop and joins it, so mode_of_unfinished can be read
    // without a race. It is still 0 if the swap never took place, which fails the test.
    other = {};
    EXPECT_EQ(mode_of_unfinished, 0700u);
    EXPECT_EQ(content("home/key"), "secret");
    EXPECT_EQ(content("new/out/key"), "evil");
}

TEST_F(LocalArchives, KeepTheModeOfTheirOwnFolder) {
    put("d/file", "x");
    support::output_of("cd " + path("d") + "; chmod 555 .; tar -czf ../a.tgz .; chown -R 1000 ..");
    // Moving a folder to another parent changes its "..", for which Linux wants write permission
    // on the folder itself. A folder of mode 0555 therefore can't just be unpacked elsewhere and
    // moved by this user, yet has to end with that mode.
    ASSERT_EQ(::seteuid(1000), 0); // root could move any folder
    const auto answer = extract("a.tgz");
    ASSERT_EQ(::seteuid(0), 0);
    ::prctl(PR_SET_DUMPABLE, 1); // for the leak check
    EXPECT_EQ(answer, "null");
    EXPECT_EQ(mode("new/out"), 0555u);
}

TEST_F(LocalArchives, BecomeAnOnlyFolderOfTheirName) {
    // In the first case the only entry is a folder called out, like the destination, so it takes
    // the destination's place, and the out inside it stays. In the second .beside counts as
    // another entry, and in the third out is a link and no folder, so both keep their level.
    const std::pair<std::string, std::string> cases[] = {
        {"mkdir -p out/out; chmod 555 . out", "out 555 out/out 755\n"}, // only one level goes
        {"mkdir -p out .beside", "out 755 out/.beside 755 out/out 755\n"},
        {"ln -s / out", "out 755 out/out 777\n"},
    };
    for (const auto& [make, unpacked] : cases) {
        support::output_of("umask 022; mkdir " + path("d") + "; cd " + path("d") + "; " + make +
                           "; tar -cf ../a.tar .; chmod -R u+w .; rm -r ../d; chown 1000 ..");
        ASSERT_EQ(::seteuid(1000), 0); // root could move any folder
        const auto answer = run("local_extract_archive",
                                fmt::format(R"({{"archivePath":{},"destinationDir":{},"unwraps":true}})",
                                            quoted(path("a.tar")), quoted(path("new/out"))));
        ASSERT_EQ(::seteuid(0), 0);
        ::prctl(PR_SET_DUMPABLE, 1); // for the leak check
        EXPECT_EQ(answer, "null");
        EXPECT_EQ(
            support::output_of("cd " + path("new") + "; find -mindepth 1 -printf '%P %m\n' | sort | xargs"),
            unpacked);
        std::filesystem::remove_all(path("new"));
    }
}

TEST_F(LocalArchives, GiveNoProgramAnothersRights) {
    put("d/program", "x");
    ASSERT_EQ(::chmod(path("d/program").c_str(), 04755), 0);
    for (const std::string format : {"zip", "tar.gz"}) {
        // Unpacked files belong to whoever unpacks them, so a setuid bit kept from the archive
        // would let others run the program with that user's rights. When root runs it, tar keeps
        // such bits by default.
        ASSERT_EQ(create({"d"}, "new", format), "null");
        EXPECT_EQ(extract("new." + format), "null");
        EXPECT_EQ(mode("new/out/d/program"), 0755u) << format;
        std::filesystem::remove_all(path("new"));
    }
}

TEST_F(LocalArchives, LeaveNoReadOnlyFolderOfABrokenTar) {
    put("d/file", "x");
    put("large", std::string(99'999, 'x'));
    // The cut at 50000 bytes falls into large, after d and its file. Entries can be removed only
    // from a writable folder, and d may already have its 0555 by then, so clearing up has to cope
    // with that.
    support::output_of("cd " + path("") +
                       "; chmod 555 d; tar -c d large | head -c 50000 >a.tar; chown 1000 .");
    // Root could remove it anyway.
    ASSERT_EQ(::seteuid(1000), 0);
    const auto answer = extract("a.tar");
    ASSERT_EQ(::seteuid(0), 0);
    ::prctl(PR_SET_DUMPABLE, 1); // for the leak check
    EXPECT_TRUE(answer.contains("EOF")) << answer;
    EXPECT_FALSE(has_left_something());
}

TEST_F(LocalArchives, LeaveNothingThatIsNotWhole) {
    put("file", "x");
    put("folder/file", "x");
    std::filesystem::create_symlink("file", path("folder/link"));
    std::filesystem::create_symlink("gone", path("dangling"));
    // Neither of these single bytes is valid UTF-8. Both are shown as U+FFFD, so the message is
    // the same whichever is met first.
    put("latin/\xe4", "x");
    put("latin/\xf6", "x");
    // ZIP extraction takes a backslash for a separator, so this file would come back as a folder
    // x.
    put("slash/x\\", "x");
    put("large", "x");
    // The file is sparse and takes hardly any space. Its size, 4,294,967,295, is the largest that
    // 32 bits hold, and ZIP reserves that value to point to the ZIP64 fields.
    std::filesystem::resize_file(path("large"), 0xffff'ffff);

    struct Case {
        std::vector<std::string> names;
        std::string format;
        std::string refusal;
    };

    const std::string component = "Invalid input: Archive source must be a single file or folder name.";
    const std::string name = "Filesystem error: ZIP archives can't hold this name: ";
    const std::string link = "Symbolic links are not supported in local ZIP archives yet.";
    // In most cases file comes first and could be packed, so the refusal may come when an archive
    // is already begun.
    for (const auto& [names, format, refusal] : std::vector<Case>{
             {{}, "zip", "Invalid input: Select at least one item."},
             {{"file"}, "rar", "Invalid input: Unsupported archive format: rar"},
             {{"file", ".."}, "zip", component},
             {{"file", "folder/file"}, "tar.gz", component},
             {{"file", "dangling"}, "zip", "dangling not found."},
             {{"file", "folder"}, "zip", link},
             {{"file", "latin"}, "zip", name + "latin/\ufffd"},
             {{"file", "slash"}, "zip", name + "slash/x/"},
             {{"file", "large"}, "zip", "Filesystem error: Large file option has not been set"},
         })
        EXPECT_EQ(create(names, "new", format), quoted(refusal));
    EXPECT_TRUE(create({"file", "gone"}, "new", "tar.gz").starts_with("\"Filesystem error: "));
    // This goes over the folder once after all the cases, so a remainder of any of them shows
    // here.
    for (const auto& entry : std::filesystem::directory_iterator(folder_.path())) {
        const auto left = entry.path().filename().string();
        EXPECT_FALSE(left.starts_with("new") || left.starts_with(".velith")) << left;
    }
}

} // namespace
} // namespace velith::local_fs
