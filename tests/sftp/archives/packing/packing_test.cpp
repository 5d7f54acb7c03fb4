/*
 * Runs the generated archive scripts on scratch hosts with a chosen shell and a chosen set of
 * tools, then checks the answer they print and what they leave in the folder. A Road pairs a host,
 * a kind of account and a format; the Packing suites take these as parameters, while the later
 * tests build hosts of their own. A test lays out the folder with sh(), may hang a change on a
 * command with before(), packs, compares the answer and looks at the archive. An answer starts
 * with 0 for success, 1 for failure or 6 for an archive made with a reservation; a refusal without
 * a number comes before any script is run. sh() calls python3 even where the host's kind names
 * none, so the checks don't depend on the tools under test.
 */
#include "sftp/archives/creation.h"
#include "sftp/archives/python_writer.h"
#include "sftp/root_shell/python.h"
#include "support/script_host.h"

namespace velith::sftp::test {
namespace {

using enum SftpRootKind;

// One way to an archive. The format has to be one that the listed tools can make for that account,
// since pack() expects a script and not a refusal.
struct Road {
    HostKind host;
    SftpRootKind root_kind;
    std::string format;

    // GoogleTest finds this by argument-dependent lookup and uses it to name the parameter of a
    // failed test. Whatever isn't Standard is shown as root: an Elevated road ends in ", as root,
    // tar.gz".
    friend void PrintTo(const Road& road, std::ostream* out) {
        *out << testing::PrintToString(road.host) << (road.root_kind == Standard ? ", " : ", as root, ")
             << road.format;
    }
};

// Packed as account 1000, which makes file permissions count.
const Road user_roads[] = {
    {{"dash", "tar gzip"}, Standard, "tar.gz"},
    {{"busybox", "zip"}, Standard, "zip"},
    {{"bash", "python3"}, Standard, "zip"},
    {{"dash", "ascii-python3"}, Standard, "zip"},
};
// Both formats are made as root by Python and by the plain tools, because the rules about files of
// other accounts have to hold on either road.
const Road root_roads[] = {
    {{"dash", "python3"}, Elevated, "zip"},        {{"busybox", "python3"}, Elevated, "tar.gz"},
    {{"dash", "tar gzip"}, Elevated, "tar.gz"},    {{"bash", "zip"}, Elevated, "zip"},
    {{"busybox", "tar gzip"}, Elevated, "tar.gz"}, {{"dash", "ascii-python3"}, Elevated, "tar.gz"},
};

// The account 1000 has signed in, and the folder is its own.
class Packing : public testing::TestWithParam<Road> {
  protected:
    // sh() acts as root, so what a test creates afterwards is root's until it is given to 1000 as
    // well.
    Packing() { host_.sh("chown 1000 ."); }

    // Gives back what the script printed. The account follows from root_kind: 1000 for Standard, 0
    // for both kinds of root. A test can name another kind than the road's, as the one for planted
    // files does with RootLogin.
    std::string pack(const std::vector<std::string>& names, SftpRootKind root_kind = GetParam().root_kind) {
        const auto script = archives::create_archive_script(host_.capabilities(root_kind), root_kind,
                                                            {host_.path(), names, "new", GetParam().format});
        return host_.run(script, root_kind == Standard ? 1000 : 0);
    }

    // Each entry with its kind, mode and content. Pipes are tar's own business.
    std::string unpacked() const {
        // The archive is deleted after unpacking, so that a later pack() in the same test isn't
        // refused because the name is taken. The sed at the end removes the blank that %l leaves
        // behind entries that are no links.
        return host_.sh(fmt::format("rm -rf ../out; mkdir ../out; cd ../out; {} ../work/{}; rm ../work/{}\n",
                                    GetParam().format == "zip" ? "unzip -q" : "tar -xf", out_, out_) +
                        R"(find . -mindepth 1 ! -type p -printf '%P %y %m %l\n' | sort | sed 's/ $//')");
    }

    // Finds working files as well as the finished archive. An empty answer is therefore right only
    // after a failure or after unpacked(), which has taken the archive away.
    std::string left_behind() const { return host_.sh("find . -name '.velith-*' -o -name 'new.*'"); }

    ScriptHost host_{GetParam().host};
    const std::string out_ = "new." + GetParam().format;
};

TEST_P(Packing, TakesEveryKindOfEntry) {
    // The folder hands its set-group-ID bit down to new folders, and GNU chmod keeps that bit
    // unless the mode has extra leading zeros, hence 00700 and 00755. The chown at the end matters
    // on the root roads: docs/one and docs/two are one file with two links, and would be left out
    // if they belonged to another account than 1000.
    host_.sh(
        "chmod g+s .; mkdir -p docs/sub docs/empty; echo text >docs/sub/x; chmod 750 docs/sub/x; chmod 00700 "
        "docs/sub;"
        "chmod 00755 docs docs/empty; touch docs/one docs/.hidden a; ln docs/one docs/two; mkfifo docs/pipe;"
        "ln -s sub docs/lnk; ln -s /etc/shadow top; chown -hR 1000 .");
    EXPECT_EQ(pack({"docs", "top"}), "0");
    // The checksum from before and after the second pack() shows that the refused attempt left the
    // first archive as it was.
    const auto archive = host_.sh("cksum " + out_);
    EXPECT_EQ(pack({"a"}), "1 Archive already exists: " + out_);
    EXPECT_EQ(host_.sh("cksum " + out_), archive);
    // The link top has to come back as a link with its target. Had it been followed, the line
    // would show a file, and the archive would hold the content of /etc/shadow.
    EXPECT_EQ(unpacked(),
              "docs d 755\ndocs/.hidden f 644\ndocs/empty d 755\ndocs/lnk l 777 sub\ndocs/one f 644\n"
              "docs/sub d 700\ndocs/sub/x f 750\ndocs/two f 644\ntop l 777 /etc/shadow");
    EXPECT_EQ(host_.sh("cat ../out/docs/sub/x"), "text");
    EXPECT_EQ(left_behind(), "");
}

TEST_P(Packing, TakesExactlyTheNamesThatWereGiven) {
    host_.sh("touch a line");
    for (const auto& name : odd_names)
        std::ofstream(host_.path(name)) << "odd";
    ASSERT_EQ(pack(odd_names), "0");
    // Names are compared in the order given. Python reads a ZIP name without the UTF-8 flag
    // (0x800) as cp437, so such a name is turned back into its bytes and decoded as UTF-8. The
    // "./" that tar puts before names is dropped.
    const auto members = host_.sh(fmt::format(
        R"sh(python3 -c "import sys, tarfile, zipfile; a = sys.argv[1]
text = lambda m: m.filename if m.flag_bits & 0x800 else m.filename.encode('cp437').decode()
names = map(text, zipfile.ZipFile(a).infolist()) if a.endswith('zip') else tarfile.open(a).getnames()
print(*(name.removeprefix('./') for name in names), sep='|')" {})sh",
        out_));
    EXPECT_EQ(members, fmt::to_string(fmt::join(odd_names, "|")));
}

// The destination appears just before the script's own ln, when any earlier look at the name is
// out of date. A file, a folder and a link to a folder are tried, because a plain ln would put the
// new link inside the latter two and report success.
TEST_P(Packing, ReplacesNothingAtTheLastStep) {
    const std::pair<std::string, std::string> cases[] = {
        {"echo theirs >" + out_, "1 Archive already exists: " + out_},
        {"install -d -o 1000 " + out_, "1 Archive already exists: " + out_},
        {"ln -s . " + out_, "1 Archive already exists: " + out_},
    };
    for (const auto& [attack, answer] : cases) {
        // What the round before has planted must go first: the link of the last case can't be made
        // while the folder of the second still stands there.
        host_.sh("touch a; rm -rf ../attacked " + out_ + "; chmod 777 ..");
        host_.before("ln", "-n*", attack);
        EXPECT_EQ(pack({"a"}), answer) << attack;
        // Only the planted entry may remain, without a working file beside it.
        EXPECT_EQ(left_behind(), "./" + out_) << attack;
    }

    // A file system without hard links.
    host_.before("ln", "never", "");
    // This ln refuses whenever its first argument is -n and hands other calls to the real one. The
    // script has to pass on the words of the refusal and clear up, instead of falling back to a
    // step that could overwrite.
    host_.sh(
        R"(rm ../bin/ln new.*; printf '#!/bin/sh\n[ "$1" != -n ] || { echo not permitted >&2; exit 1; }\n)"
        R"(exec /usr/bin/ln "$@"' >../bin/ln; chmod 755 ../bin/ln)");
    EXPECT_EQ(pack({"a"}), "1 not permitted");
    EXPECT_EQ(left_behind(), "");
}

INSTANTIATE_TEST_SUITE_P(AsUser, Packing, testing::ValuesIn(user_roads));
INSTANTIATE_TEST_SUITE_P(AsRoot, Packing, testing::ValuesIn(root_roads));

// A suite of its own, because permissions don't stop root and these cases would succeed on the
// root roads.
class UserPacking : public Packing {};

TEST_P(UserPacking, FailsForWhatItCannotRead) {
    // The files are root's, so account 1000 gets the last digit of each mode. With 700 it can't
    // list docs/sub; with 744 it reads the names there but can't reach the files; with 600 the
    // folder is open and the file is closed. In the last case a name that was asked for is gone.
    for (const auto* closed :
         {"chmod 700 docs/sub", "chmod 744 docs/sub", "chmod 600 docs/sub/x", "rm -r docs"}) {
        host_.sh(std::string("rm -rf docs; mkdir -p docs/sub; touch a docs/sub/x; echo x >docs/sub/x; ") +
                 closed);
        // Only the first character is compared, because the rest of the answer depends on the
        // tool.
        EXPECT_NE(pack({"a", "docs"})[0], '0') << closed;
        EXPECT_EQ(left_behind(), "") << closed;
    }
}

TEST_P(UserPacking, TakesALogThatIsWrittenMeanwhile) {
    // Random bytes don't compress, so 20 MB keep the tool busy long enough for the writer to get
    // in between.
    host_.sh("mkdir docs; head -c 20000000 /dev/urandom >docs/log; chown -R 1000 .");
    // The thread is joined when the test body ends, before the fixture and its host_ go, so
    // nothing writes into a folder that is being removed.
    const std::jthread writing([&](const std::stop_token& stop) {
        while (!stop.stop_requested())
            std::ofstream(host_.path("docs/log"), std::ios::app) << "x" << std::flush;
    });
    // tar tells of it, since it packs only what was there when it began.
    const auto* told = "6 The archive was made, but files changed while they were packed:\n"
                       "tar: ./docs/log: file changed as we read it";
    EXPECT_EQ(pack({"docs"}), GetParam().format == "zip" ? "0" : told);
    // The archive stays, also when the answer starts with 6.
    EXPECT_NE(left_behind(), "");
}

INSTANTIATE_TEST_SUITE_P(, UserPacking, testing::ValuesIn(user_roads));

class RootPacking : public Packing {};

TEST_P(RootPacking, CountsTheFilesThatMayHaveBeenPlanted) {
    // The whole sentence is compared, so its wording and the count are fixed together.
    const auto lacks = [](int files) {
        return fmt::format(
            "6 The archive was made, but files were left out: {}. As root, files of another account "
            "are left out when they have more than one hard link or, on a host that lets accounts "
            "hard-link files they do not own, when they are in a folder other accounts can change.",
            files);
    };
    // Unpacks first, which also clears the name for the next pack().
    const auto files = [&] {
        unpacked();
        return host_.sh("cd ../out; find . -type f | sort | xargs");
    };
    // Two files have a second link: mine, which belongs to 1000, and planted, which is root's and
    // is linked from outside d. In the folder open, which everyone can write to, lies one file of
    // each account.
    host_.sh(
        "mkdir -p d/open; cd d; chmod 777 open; touch mine roots planted open/mine open/roots; mkfifo pipe; "
        "chown 1000 mine open/mine; ln mine mine2; ln planted ../secret");
    // With root reached from account 1000, that account's own files are taken even with two links,
    // so only planted is missing.
    EXPECT_EQ(pack({"d"}), lacks(1));
    EXPECT_EQ(files(), "./d/mine ./d/mine2 ./d/open/mine ./d/open/roots ./d/roots");
    // A direct root login has no such account behind it, so mine and mine2 now count as foreign
    // too: with planted that makes 3.
    EXPECT_EQ(pack({"d"}, RootLogin), lacks(3));
    EXPECT_EQ(files(), "./d/open/mine ./d/open/roots ./d/roots");
    // Once accounts may link files they don't own, a single link proves nothing in a folder they
    // can change. So open/roots is left out besides planted, which makes 2, while roots stays
    // because others can't change d.
    host_.allow_foreign_links();
    EXPECT_EQ(pack({"d"}), lacks(2));
    EXPECT_EQ(files(), "./d/mine ./d/mine2 ./d/open/mine ./d/roots");
    EXPECT_EQ(left_behind(), "");
}

INSTANTIATE_TEST_SUITE_P(, RootPacking, testing::ValuesIn(root_roads));

// For hosts that a test has built itself. If no script could be made, the reason comes back in
// place of an answer, and root_kind shapes only the script, since run() is given no account here.
std::string pack_as(const ScriptHost& host, SftpRootKind root_kind, const archives::NewArchive& archive) {
    return host.run(archives::create_archive_script(host.capabilities(root_kind), root_kind, archive));
}

TEST(StagedPacking, ReadsNothingThatIsSlippedIn) {
    // Each change strikes right before the named command is called with matching arguments: the
    // source folder becomes a link, the working folder becomes a link, or a file becomes a hard
    // link to the private key. The first two must stop the work, the third only costs that one
    // file.
    const std::tuple<std::string, std::string, std::string, std::string> cases[] = {
        {"cd", "*./d", "mv d away; ln -s private d", swapped},
        {"cd", "*./.velith-archive-*", "q=$(echo .velith*); rmdir $q; ln -s private $q", swapped},
        {"ln", "*./x*", "rm d/x; ln private/key d/x", "6 The archive was made, but files were left out: 1."},
    };
    for (const auto* shell : {"dash", "bash", "busybox"})
        for (const auto& [command, pattern, attack, answer] : cases) {
            ScriptHost host({shell, "tar gzip"});
            host.sh("mkdir -m 700 d private; echo secret >private/key; touch d/x");
            host.before(command, pattern, attack);
            EXPECT_EQ(pack_as(host, Elevated, {host.path(), {"d"}, "new", "tar.gz"}).substr(0, answer.size()),
                      answer);
            // The file d/x is empty, so any text from the archive could only be the secret. The
            // listing of private shows that nothing was written there through the link either.
            EXPECT_EQ(host.sh("ls private; [ ! -e new.tar.gz ] || tar -xOf new.tar.gz"), "key")
                << shell << attack;
        }
}

TEST(NewArchives, NeedPythonForRootWhereProcIsMissing) {
    // Without /proc the plain tools are refused to root, and "Cr" is the start of that refusal.
    // Python does the work without it.
    for (const std::string tools : {"tar gzip", "python3"}) {
        ScriptHost host({"busybox", tools});
        host.hide_proc();
        host.sh("echo text >a");
        const auto answer = pack_as(host, Elevated, {host.path(), {"a"}, "new", "tar.gz"});
        EXPECT_EQ(answer.substr(0, 2), tools == "python3" ? "0" : "Cr") << answer;
        EXPECT_EQ(host.sh("[ ! -e new.tar.gz ] || tar -xOf new.tar.gz"), tools == "python3" ? "text" : "");
    }
}

TEST(NewArchives, AreLeftToNoZipThatFollowsWhatIsSlippedInWherePythonIsThere) {
    ScriptHost host({"dash", "python3 zip"});
    host.sh("chown 1000 .; mkdir -p docs/sub ../secret; echo mine >docs/sub/key; echo secret >../secret/key");
    // After zip has looked at all names, and before it reads the files.
    host.sh(R"(rm -f ../bin/zip; printf '#!/bin/sh\nrm -r docs/sub; ln -s ../../secret docs/sub\n)"
            R"(exec /usr/bin/zip -q "$2" docs/sub/key\n' >../bin/zip; chmod 755 ../bin/zip)");
    EXPECT_EQ(pack_as(host, Standard, {host.path(), {"docs"}, "new", "zip"}), "0");
    EXPECT_EQ(host.sh("unzip -p new.zip docs/sub/key"), "mine");
}

TEST(NewArchives, AreLeftToZipWherePythonIsOnlyAName) {
    for (const auto* shell : {"dash", "busybox"}) {
        const ScriptHost host({shell, "python3 zip"});
        // The command exists but fails when it is run, so finding the name alone must not count as
        // having Python.
        host.sh("rm -f ../bin/python3; printf '#!/bin/sh\necho install it >&2; exit 1\n' >../bin/python3; "
                "chmod 755 ../bin/python3; echo text >a");
        EXPECT_EQ(pack_as(host, Standard, {host.path(), {"a"}, "new", "zip"}), "0");
        EXPECT_EQ(host.sh("unzip -p new.zip a"), "text");
    }
}

TEST(NewArchives, AreRefusedWithTheReason) {
    const ScriptHost host({"dash", "tar gzip"});
    host.sh("mkdir real; ln -s real link; mkfifo pipe");
    const auto here = host.path();
    // The answers without a number come from building the script, before the host is touched; the
    // one that starts with 1 is printed by the script. Only the beginning is compared.
    const std::tuple<SftpRootKind, archives::NewArchive, std::string> cases[] = {
        {Standard, {here, {"a"}, "new", "zip"}, "Remote ZIP creation is unavailable on this host."},
        {Elevated,
         {here, {"a"}, "new", "zip"},
         "Creating an archive as root needs Python 3 on the host, or tar and gzip (zip for ZIP) with /proc "
         "on Linux. "
         "Drop root to create it as your user."},
        {Standard,
         {here, {"a", ".."}, "new", "tar.gz"},
         "Invalid input: Archive source must be a single file or folder name."},
        {Standard,
         {"/srv/../x", {"a"}, "new", "tar.gz"},
         "Invalid input: Creating an archive needs an absolute folder without '.' or '..': /srv/../x"},
        {Standard, {host.path("link"), {"a"}, "new", "tar.gz"}, moved},
        {Elevated, {host.path("link"), {"a"}, "new", "tar.gz"}, moved},
        {Elevated,
         {here, {"pipe", "gone"}, "new", "tar.gz"},
         "1 Nothing was archived: as root, files of another"},
    };
    for (const auto& [root_kind, archive, answer] : cases)
        EXPECT_EQ(pack_as(host, root_kind, archive).substr(0, answer.size()), answer);
    // The folder holds what the test put there and nothing else, so no refusal left a working
    // file.
    EXPECT_EQ(host.sh("find . | sort | xargs"), ". ./link ./pipe ./real");
}

TEST(PythonZip, TakesFilesThatTheFormatHasNoRoomFor) {
    const ScriptHost host({"dash", "python3"});
    // The byte 351 (octal) is é in Latin-1 but isn't valid UTF-8, so this name can't be stored as
    // it is. The two dates lie before and after what a ZIP can express.
    host.sh(R"sh(mkdir é; cd é; touch -d 1970-01-02 old; touch -d 2200-01-01 late "$(printf 'caf\351')"
                 ln -s "$(printf 'caf\351')" link; head -c 5000 /dev/urandom >large)sh");
    // Here 1,000 bytes stand for the 2 GiB beyond which a member needs the format's extension.
    const auto program = "import zipfile\nzipfile.ZIP64_LIMIT = 1000\n" +
                         archives::python_archive_script({"é"}, "new.zip", false, {});
    EXPECT_EQ(host.run("cd work\n" + root_shell::build_python_heredoc_command("python3", program)), "0 0");
    // The odd name is stored as é/café, while the link's target keeps its raw byte. The dates are
    // moved to the nearest year the format has, 1980 and 2107, and the 5000 bytes come back whole
    // although they exceed the lowered limit.
    EXPECT_EQ(host.sh(R"sh(python3 -c "import zipfile; z = zipfile.ZipFile('new.zip')
print(*z.namelist(), len(z.read('é/large')), z.read('é/link'), *(z.getinfo('é/' + n).date_time[0] for n in ('old', 'late')))")sh"),
              R"(é/ é/café é/large é/late é/link é/old 5000 b'caf\xe9' 1980 2107)");
}

// Before 3.6 Python's archives take no file piece by piece, unless by its path.
TEST(PythonZip, TakesFilesLargerThanTheMemoryWhereverItRuns) {
    // The script compares Python's version with (3, 6). Putting (9, 0) in its place sends a
    // current Python down the road for old ones, so both are tried with one interpreter.
    for (const auto* version_needed : {"(3, 6)", "(9, 0)"}) {
        const ScriptHost host({"dash", "python3"});
        host.sh("mkdir -p é; truncate -s 300M é/large; touch -d 2020-02-02 é/large");
        auto script = archives::python_archive_script({"é"}, "new.zip", false, {});
        script.replace(script.find("(3, 6)"), 6, version_needed);
        // The process may use 250 MB of address space and the file has 314,572,800 bytes, so
        // reading it in one go would fail.
        const auto program =
            "import resource\nresource.setrlimit(resource.RLIMIT_AS, (250_000_000,) * 2)\n" + script;
        EXPECT_EQ(host.run("cd work\n" + root_shell::build_python_heredoc_command("python3", program)),
                  "0 0");
        EXPECT_EQ(host.sh(R"sh(python3 -c "import zipfile; z = zipfile.ZipFile('new.zip')
print(*((i.filename, i.file_size, i.date_time[0]) for i in z.infolist() if i.file_size))")sh"),
                  "('é/large', 314572800, 2020)");
    }
}

} // namespace
} // namespace velith::sftp::test
