/*
 * Runs the generated listing and extraction scripts on scratch hosts, as account 1000 and as root,
 * and checks the answer, the unpacked files and what a failure leaves behind. Unpacking sets up a
 * sample folder beside the work folder and wraps both scripts. A test makes an archive with sh(),
 * may hang a change on one of the script's commands with before(), then calls list() or extract()
 * and inspects the folder. An answer starts with 0 for success or another digit for a failure on
 * the host, whereas a refusal to build a script comes back as plain words.
 */
#include "sftp/archives/reading.h"
#include "support/script_host.h"
#include "utils/archive_utils.h"
#include "utils/json.h"

namespace velith::sftp::test {
namespace {

using namespace archives;

// A host whose work folder belongs to account 1000, with ../in/d/é.txt as the thing to pack. The
// file's letter outside ASCII, its mode of 6755 and its date each test something that tools tend
// to lose or to keep wrongly.
class Unpacking : public ScriptHost {
  public:
    explicit Unpacking(const HostKind& kind) : ScriptHost(kind) {
        // unzip reckons with the time zone's offset of today, which was another one in some earlier years.
        sh("chown 1000 .; mkdir -p ../in/d; echo text >../in/d/é.txt; chmod 6755 ../in/d/é.txt; "
           "touch -d 'yesterday 12:00' ../in/d/é.txt");
    }

    // One uid decides both the kind of script and the account that runs it, so the two can't
    // disagree.
    std::string list(const std::string& name, unsigned uid = 1000) const {
        return run(list_script(tools_, root_kind_of(uid), path(name)), uid);
    }

    // Names are taken within the work folder. With unwraps, a folder that is the archive's only
    // entry takes the place of the new folder instead of lying in it.
    std::string extract(const std::string& name, const std::string& into = "out", unsigned uid = 1000,
                        bool unwraps = false) const {
        return run(extract_script(tools_, root_kind_of(uid), path(name), path(into), unwraps), uid);
    }

    // Lines of Python with the archive as z.
    void make_zip(const std::string& lines) const {
        sh("python3 -c " +
           posix_quote("import zipfile\nz = zipfile.ZipFile('a.zip', 'w', 8)\n" + lines + "\nz.close()"));
    }

  private:
    static SftpRootKind root_kind_of(unsigned uid) {
        return uid == 0 ? SftpRootKind::Elevated : SftpRootKind::Standard;
    }

    // Probed once, while the host is built. What a test changes later, such as hiding /proc, isn't
    // seen here, and the same findings serve scripts for root.
    const SftpArchiveCapabilities tools_ = capabilities(SftpRootKind::Standard);
};

TEST(ArchiveTools, AllowRootLessThanAUser) {
    // Four digits: creating ZIP, creating tar.gz, extracting ZIP, extracting tar.gz.
    const auto allowed = [](std::string_view probe, SftpRootKind root_kind) {
        const auto host = parse_capabilities(probe, root_kind);
        return fmt::format("{:d}{:d}{:d}{:d}", host.canCreateZip, host.canCreateTarGz, host.canExtractZip,
                           host.canExtractTarGz);
    };
    // In the first case blanks around a name or value don't matter, but "yes" isn't 1, so zip
    // doesn't count: the user gets 0101, and root, lacking /proc, may only extract. With proc=1 in
    // the second, root may create as well. An old python lets a user create a ZIP but not root,
    // even with /proc, while python3 lets root create both formats.
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {"Welcome\n tar = 1 \ngzip=1\nzip=yes", "0101", "0001"},
        {"tar=1\ngzip=1\nzip=1\nproc=1", "1101", "1101"},
        {"python=1\nproc=1", "1010", "0010"},
        {"python3=1", "1010", "1110"},
    };
    for (const auto& [probe, user, root] : cases) {
        EXPECT_EQ(allowed(probe, SftpRootKind::Standard), user) << probe;
        EXPECT_EQ(allowed(probe, SftpRootKind::RootLogin), root) << probe;
    }
    // The later, malformed line leaves no uid at all, neither the earlier 1000 nor the leading 1.
    EXPECT_EQ(parse_capabilities("uid=1000\nuid=1x", {}).uid, std::nullopt);
}

TEST(Unpack, EveryKindWithEveryTool) {
    // Python marks the names in a ZIP as UTF-8, and zip doesn't.
    const std::string tar = "tar -caf ", python_zip = "python3 -m zipfile -c ", zip = "zip -qr ";
    // With the exact time as well, unzip changes the names where the locale has no such letters.
    const std::string desktop_zip =
        "python3 -c '"
        "import os, struct, sys, zipfile\n"
        "file = zipfile.ZipInfo.from_file(\"d/é.txt\")\n"
        "file.extra = struct.pack(\"<HHBi\", 0x5455, 5, 1, int(os.stat(\"d/é.txt\").st_mtime))\n"
        "with zipfile.ZipFile(sys.argv[1], \"w\") as archive:\n"
        "    archive.write(\"d\")\n"
        "    archive.writestr(file, open(\"d/é.txt\").read())' ";
    // The host's tools, the ending that picks the format, and the command that packs. Packing is
    // done through sh(), so a host with only unzip can still be given a ZIP.
    const std::tuple<HostKind, std::string, std::string> cases[] = {
        {{"dash", "tar"}, "tar", tar},
        {{"bash", "tar gzip"}, "tgz", tar},
        {{"busybox", "tar gzip"}, "tar.gz", tar},
        {{"dash", "tar bzip2"}, "tar.bz2", tar},
        {{"dash", "tar xz"}, "txz", tar},
        {{"dash", "unzip"}, "zip", python_zip},
        {{"bash", "unzip"}, "zip", desktop_zip},
        {{"busybox", "python3"}, "zip", zip},
        {{"dash", "ascii-python3"}, "zip", python_zip},
    };
    for (const auto& [kind, ending, pack] : cases) {
        SCOPED_TRACE(testing::PrintToString(kind));
        const Unpacking host(kind);
        // The name begins like an option and contains a quote and a line break, each of which
        // would break a script that didn't quote or prefix it.
        const auto name = "-it's\n." + ending;
        const auto word = "../work/" + posix_quote(name);
        const auto text_and_date = "text\n" + host.sh("stat -c %Y ../in/d/é.txt");
        host.sh("cd ../in; " + pack + word + " d");
        const auto listing = host.list(name);
        // The first two characters are the status and a blank; the listing itself begins after
        // them.
        EXPECT_EQ(json::to_text(archive_utils::parse_tar_listing(listing.substr(2))),
                  R"([{"path":"d/","isDir":true},{"path":"d/é.txt","isDir":false}])");
        for (const unsigned uid : {1000, 0}) {
            // Neither part of this path is there at first, so the parent has to be made too. A
            // command substitution in the script would lose the line break at the end and unpack
            // elsewhere.
            const auto into = fmt::format("new\n/{}\n", uid);
            EXPECT_EQ(host.extract(name, into, uid), "0");
            // The find in the middle prints nothing if the set-ID bits are gone, so one comparison
            // covers the content, the bits and the date. A file that kept its bits would add a
            // line.
            EXPECT_EQ(
                host.sh("cd " + posix_quote(into) + "; cat d/é.txt; find . -perm /6000; stat -c %Y d/é.txt"),
                text_and_date);
        }
        // The archive's only folder is d, so with unwrapping the file lies at d/é.txt and not at
        // d/d/é.txt.
        EXPECT_EQ(host.extract(name, "d", 1000, true), "0");
        EXPECT_EQ(host.sh("cat d/é.txt"), "text");
        // The link leads nowhere, and a test that follows links would call the name free.
        host.sh("ln -s gone out");
        EXPECT_EQ(host.extract(name), "3 Destination already exists: ~/out");

        // The first 60 bytes are no whole archive in any of the formats. Listing must not pass
        // them off as complete, and the folder made for extraction must be gone afterwards.
        host.sh("head -c 60 " + word + " >cut." + ending);
        EXPECT_NE(host.list("cut." + ending)[0], '0');
        EXPECT_NE(host.extract("cut." + ending, "cut\n")[0], '0');
        EXPECT_EQ(host.sh("find . -type d -name 'cut*'"), "");
    }
}

TEST(Unpack, LeavesASharedFoldersGroupToWhatComesIntoIt) {
    for (const auto& [tool, name] :
         {std::pair("tar", "a.tar"), std::pair("unzip", "a.zip"), std::pair("python3", "a.zip")}) {
        const Unpacking host({"dash", tool});
        host.sh("chgrp 1000 .; chmod 2775 .; cd ../in; tar -cf ../work/a.tar d; zip -qr ../work/a.zip d");
        EXPECT_EQ(host.extract(name), "0");
        // The seventh character of a mode such as drwxr-sr-x is the group's execute place, where s
        // means that new entries inherit the folder's group. Both folders must have it, although
        // the same bit is taken from files.
        EXPECT_EQ(host.sh("stat -c %A out out/d | cut -c 7 | xargs"), "s s") << tool;
        EXPECT_EQ(host.sh("find out -type f -perm /6000"), "");
    }
}

TEST(Unpack, ZipsWithBusyBox) {
    for (const std::string tools : {"unzip", "unzip python3"}) {
        const Unpacking host({"busybox", "sed " + tools});
        host.sh("cd ../in; python3 -m zipfile -c ../work/a.zip d; head -c 60 ../work/a.zip >../work/cut.zip");
        // BusyBox's unzip shows the two bytes of é as question marks. With Python on the host the
        // listing comes out right, which shows that Python is preferred there.
        EXPECT_EQ(host.list("a.zip"), tools == "unzip" ? "0 d/\nd/??.txt" : "0 d/\nd/é.txt");
        EXPECT_NE(host.list("cut.zip")[0], '0');
        EXPECT_EQ(host.extract("a.zip", "out", 0), "0");
        EXPECT_EQ(host.sh("cat out/d/é.txt; find out -perm /6000"), "text");
    }
}

TEST(Unpack, NothingThatLeadsOut) {
    for (const auto* shell : {"dash", "busybox"})
        for (const auto* member : {"/etc/hostname", "../in/d"}) {
            const Unpacking host({shell, "tar"});
            // With -P tar stores the leading slash or the ".." as it stands, instead of dropping
            // it while packing.
            host.sh(std::string("tar -cPf a.tar ") + member);
            EXPECT_EQ(host.extract("a.tar"), "3 Archive contains an unsafe path (absolute or with '..').");
            EXPECT_EQ(host.sh("ls"), "a.tar");
            EXPECT_FALSE(host.list("a.tar").contains("emoving")) << "a warning is no member";
        }
    // The first member climbs out of the folder. The second is a symbolic link: the upper 16 bits
    // of external_attr hold the Unix mode, and 0o120000 marks a link.
    const std::pair<std::string, std::string> zips[] = {
        {"z.writestr('../evil', '')", "Archive contains unsafe path: ../evil"},
        {"i = zipfile.ZipInfo('l'); i.external_attr = 0o120777 << 16; z.writestr(i, '/etc')",
         "Symbolic links in ZIP archives are not supported yet."},
    };
    for (const auto& [lines, words] : zips) {
        const Unpacking host({"dash", "python3"});
        // The good member comes first, so a script that stopped only at the bad one without
        // clearing up would leave a folder for ls to show.
        host.make_zip("z.writestr('good', 'x')\n" + lines);
        const auto answer = host.extract("a.zip");
        EXPECT_TRUE(answer.starts_with("1 ") && answer.ends_with(words)) << answer;
        EXPECT_EQ(host.sh("ls"), "a.zip");
    }

    // unzip has its own rule: it drops the way out from the name.
    const Unpacking host({"dash", "unzip"});
    host.make_zip(zips[0].first);
    host.extract("a.zip");
    EXPECT_FALSE(std::filesystem::exists(host.path("evil")));
}

TEST(Unpack, AnOnlyFolderInPlaceOfTheNewOne) {
    // In the first case the read-only folder has to be moved up and still end with its own mode of
    // 555. In the second a hidden neighbour means that the folder isn't alone, so nothing is
    // unwrapped. In the third the only entry is a link to a folder, which must not be taken for
    // one.
    const std::pair<std::string, std::string> cases[] = {
        {"mkdir -p out/out; chmod 555 . out", "out 555 out/out 755"}, // only one level goes
        {"mkdir -p out .beside", "out 755 out/.beside 755 out/out 755"},
        {"ln -s / out", "out 755 out/out 777"},
    };
    for (const auto& [shell, uid] : {std::pair("dash", 1000), std::pair("busybox", 0)})
        for (const auto& [make, unpacked] : cases) {
            const Unpacking host({shell, "tar"});
            host.sh("mkdir ../d; cd ../d; " + make + "; tar -cf ../work/a.tar .");
            EXPECT_EQ(host.extract("a.tar", "out", uid, true), "0");
            EXPECT_EQ(host.sh("rm a.tar; find -mindepth 1 -printf '%P %m\n' | sort | xargs"), unpacked);
        }
}

TEST(Unpack, MakesNoDeviceAsRoot) {
    for (const auto* shell : {"dash", "busybox"}) {
        const Unpacking host({shell, "tar"});
        // The archive also holds the harmless d, but the device makes the whole of it fail, and
        // nothing is unpacked.
        host.sh("cd ../in; mknod disk b 1 3; tar -cf ../work/a.tar d disk");
        EXPECT_EQ(host.extract("a.tar", "out", 0), "3 Archive contains a device, which is not made as root.");
        EXPECT_EQ(host.sh("ls"), "a.tar");
    }
}

TEST(Unpack, LeavesFilesOutsideAloneThatBusyBoxLinks) {
    const Unpacking host({"busybox", "tar"});
    // Seen from the new folder, the link's target is the sample file outside it. A hard link
    // shares its mode with the target, so taking the set-ID bits from the unpacked name would
    // change the file outside. Its mode must still be 6755 at the end.
    host.sh(R"sh(python3 -c "import tarfile
link = tarfile.TarInfo('link')
link.type, link.linkname = tarfile.LNKTYPE, '../../in/d/é.txt'
tarfile.open('a.tar', 'w').addfile(link)")sh");
    EXPECT_EQ(host.extract("a.tar", "out", 0),
              "3 Archive contains a hard link to a set-user-ID or set-group-ID file.");
    EXPECT_EQ(host.sh("ls; stat -c %a ../in/d/é.txt"), "a.tar\n6755");
}

TEST(Unpack, LeavesNoReadOnlyFolderOfABrokenArchive) {
    for (const auto* shell : {"dash", "busybox"}) {
        const Unpacking host({shell, "tar"});
        // The read-only folder comes first and the archive breaks off within z. By then d may
        // exist with mode 555, and account 1000 can't delete what is in such a folder until it has
        // made it writable.
        host.sh(
            "cd ../in; chmod 555 d; head -c 99999 /dev/zero >z; tar -c d z | head -c 50000 >../work/a.tar");
        EXPECT_NE(host.extract("a.tar")[0], '0');
        EXPECT_EQ(host.sh("ls"), "a.tar");
    }
}

TEST(Unpack, OnlyIntoTheFolderThatItMade) {
    // The new folder is replaced between its making and the script's step into it: by a link, by a
    // fresh folder of account 1000, or by the private folder itself. The last is a real folder
    // under the right name, so checking only for links wouldn't notice. The link left at private
    // keeps the later ls working.
    for (const auto* attack : {"rmdir out; ln -s private out", "rmdir out; install -d -o 1000 out",
                               "rmdir out; mv private out; ln -s out private"}) {
        Unpacking host({"dash", "tar"});
        host.sh("mkdir private; touch private/key; tar -cf a.tar -C ../in d");
        host.before("cd", "*/out", attack);
        EXPECT_EQ(host.extract("a.tar", "out", 0),
                  "1 The destination folder was replaced while it was being created.");
        EXPECT_EQ(host.sh("ls private"), "key");
    }
}

TEST(Unpack, OnlyWhereTheFolderWasListed) {
    const Unpacking host({"dash", "tar"});
    host.sh("mkdir home; chown 1000 home; tar -cf a.tar -C ../in d; ln -s home up");
    // The way leads through a link, so it is refused, and home stays empty even of hidden names.
    // The same folder under its real name is accepted below.
    EXPECT_EQ(host.extract("a.tar", "up/.ssh"), moved);
    EXPECT_EQ(host.sh("ls -A home"), "");
    EXPECT_EQ(host.extract("a.tar", "home/out"), "0");
}

TEST(Unpack, AsRootThroughNoLinkOfAnotherAccount) {
    const std::string planted =
        "5 As root, an archive is not opened through a link that another account may have made: a.tar";

    // The command and the pattern say at which call of the script the change happens. Before ls,
    // the archive is replaced by a link or a hard link; before cd or mkdir, its whole folder is.
    // Before tar lists, the archive is already open, so the swap has no effect and the answer is
    // 0. The last row changes nothing and shows that the setting works at all.
    const struct {
        std::string command, pattern, attack; // on the folder up, which is anna's own
        std::string answer;
    } cases[] = {
        {"ls", "*", "rm up/a.tar; ln -s ../private/a.tar up/a.tar; chown -h 1000 up/a.tar", planted},
        {"ls", "*", "rm up/a.tar; ln private/a.tar up/a.tar", planted},
        {"cd", "*/up", "mv up away; ln -s private up", moved},
        {"mkdir", "*/up", "mv up away; ln -s private up", moved},
        {"mkdir", "*./out", "mv up away; ln -s private up",
         "1 The destination folder was replaced while it was being created."},
        {"tar", "-t*", "rm up/a.tar; ln -s ../private/a.tar up/a.tar", "0"},
        {"never", "*", "", "0"},
    };

    for (const std::string shell : {"dash", "busybox"})
        for (const auto& [command, pattern, attack, answer] : cases) {
            SCOPED_TRACE(shell + ": " + attack);
            Unpacking host({shell, "tar"});
            host.allow_foreign_links();
            // The private archive holds a file called key and the proper one holds d, so the names
            // that come out tell which of them was read.
            host.sh("mkdir -m 700 private; mkdir up; tar -cf up/a.tar -C ../in d; echo secret >key; "
                    "tar -cf private/a.tar key; rm key; chown -R 1000 up");
            host.before(command, pattern, attack);
            EXPECT_EQ(host.extract("up/a.tar", "up/out", 0), answer);
            // The private folder must still hold just its archive, and no file called key may turn
            // up anywhere.
            EXPECT_EQ(host.sh("ls private; find . -name key"), "a.tar");
            // Some changes rename up to away, so the unpacked file is looked for under both names.
            // A refused archive must leave no text in either.
            EXPECT_EQ(host.sh("cat up/out/d/* away/out/d/* 2>/dev/null || true"),
                      answer == "0" ? "text" : "");
        }
    // Root's own links are followed, and a host without /proc is served.
    Unpacking host({"dash", "tar"});
    host.hide_proc();
    host.sh("tar -cf a.tar -C ../in d; ln -s a.tar latest.tar");
    EXPECT_EQ(host.extract("latest.tar", "out", 0), "0");
    EXPECT_TRUE(host.list("latest.tar", 0).starts_with("0 d/"));
    // Only the link's owner changes, and that is enough for a refusal. For the folder on the way
    // even root's own link is too much, hence the other answer for up/a.tar.
    host.sh("chown -h 1000 latest.tar; mkdir private; cp a.tar private; ln -s private up");
    EXPECT_TRUE(host.list("latest.tar", 0).starts_with("5 As root, an archive is not opened through a link"));
    EXPECT_EQ(host.list("up/a.tar", 0), moved);
}

TEST(Unpack, LetsNobodyInWhileSetIdBitsAreThere) {
    Unpacking host({"busybox", "tar"});
    host.sh("tar -cf a.tar -C ../in .");
    // Notes both modes at the script's first find: the file still has its set-ID bits, and the
    // folder is closed to others with 700. Afterwards both are 755.
    host.before("find", "*", "stat -c %a out out/d/é.txt >../seen");
    EXPECT_EQ(host.extract("a.tar", "out", 0), "0");
    EXPECT_EQ(host.sh("cat ../seen; stat -c %a out out/d/é.txt"), "700\n6755\n755\n755");

    const Unpacking other({"dash", "tar"});
    // The archive contains "." itself with mode 700, and this must outlast the script's own
    // opening of the folder at the end.
    other.sh("chmod 700 ../in; tar -cf a.tar -C ../in .");
    EXPECT_EQ(other.extract("a.tar"), "0");
    EXPECT_EQ(other.sh("stat -c %a out"), "700") << "the archive's own mode";
}

// In a folder that a group shares, the others could put links among what is being unpacked.
TEST(Unpack, LetsNobodyElseInUntilItIsDone) {
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {"tar", "-o*", "tar -cf ../work/a.tar d"}, {"unzip", "-q*", "zip -qr ../work/a.zip d"}};
    for (const auto& [tool, pattern, pack] : cases) {
        Unpacking host({"dash", tool});
        host.sh("cd ../in; " + pack);
        // Notes the folder's mode just before the tool starts to unpack. In 702 the group has no
        // rights, and the write bit for others has no effect on a folder without the execute bit.
        // The usual 755 comes only after the work.
        host.before(tool, pattern, "stat -c %a out >../seen");
        EXPECT_EQ(host.extract(tool == "tar" ? "a.tar" : "a.zip", "out", 0), "0");
        EXPECT_EQ(host.sh("cat ../seen; stat -c %a out out/d"), "702\n755\n755") << tool;
    }
}

TEST(Unpack, NeverWaitsAtAPipe) {
    const Unpacking host({"dash", "tar"});
    // Opening a pipe for reading blocks until somebody writes to it. Mode 666 lets account 1000
    // open it, so it has to be the check of the file's kind that answers, not a lack of
    // permission.
    host.sh("mkfifo -m 666 a.tar");
    for (const auto& answer : {host.list("a.tar"), host.extract("a.tar"), host.extract("a.tar", "out", 0)})
        EXPECT_EQ(answer, "1 Not a regular file: ~/a.tar");
}

TEST(Unpack, NeverLetsUnzipReadAPattern) {
    for (const std::string tools : {"unzip", "unzip python3"}) {
        const Unpacking host({"dash", tools});
        host.make_zip("z.writestr('meant', '')");
        // Read as a pattern, [a].zip matches a.zip. The two archives have different members, so
        // the listing shows which one was opened.
        host.sh("mv a.zip '[a].zip'");
        host.make_zip("z.writestr('other', '')");
        // With unzip alone the name is refused before a script is made. The two tar names needn't
        // exist, since the refusal rests on the missing tools.
        if (tools == "unzip") {
            for (const auto& answer : {host.list("[a].zip"), host.extract("[a].zip")})
                EXPECT_TRUE(answer.starts_with(
                    "unzip on this host would read the wildcard characters (*, ?, [ or \\)"));
            EXPECT_EQ(host.list("a.tbz2"), "Remote tar.bz2 listing is unavailable on this host.");
            EXPECT_EQ(host.extract("a.tgz"), "Remote tgz extraction is unavailable on this host.");
            continue;
        }
        // Python takes the name literally, so the same archive can be listed and unpacked.
        EXPECT_EQ(host.list("[a].zip"), "0 meant");
        EXPECT_EQ(host.extract("[a].zip"), "0");
        EXPECT_EQ(host.sh("ls out"), "meant");
    }
}

TEST(Unpack, AMemberThatIsLargerThanPythonsMemory) {
    const Unpacking host({"dash", "python3"});
    host.make_zip("z.writestr('large', bytes(100_000_000))");
    // Built by hand because extract() leaves no room for a line ahead of the script.
    const auto script = extract_script(host.capabilities(SftpRootKind::Standard), SftpRootKind::Standard,
                                       host.path("a.zip"), host.path("out"));
    // The limit is counted in KiB, so it is about 82 MB, less than the member's 100,000,000 bytes.
    // Python therefore has to write it piece by piece.
    EXPECT_EQ(host.run("ulimit -v 80000\n" + script.value()), "0");
    EXPECT_EQ(host.sh("stat -c %s out/large"), "100000000");
}

} // namespace
} // namespace velith::sftp::test
