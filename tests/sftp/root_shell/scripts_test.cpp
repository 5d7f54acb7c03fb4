/*
 * Runs the generated scripts that delete and change modes as root, on small hosts with different
 * shells and tools. The checks fix both the answer and what is left on disk. An answer starts with
 * a number: 0 for done, 1 for something left over, 2 for not found, 3 for a missing tool, 4 for an
 * entry that is no longer what was listed and 5 for a refusal. The tests prepare and inspect a
 * host with sh, take the answer from run, and use before to change files in the middle of a
 * script.
 */
#include "sftp/root_shell/library.h"
#include "sftp/root_shell/python.h"
#include "sftp/root_shell/scripts.h"
#include "support/script_host.h"

namespace velith::sftp::test {
namespace {

using namespace root_shell;
using namespace std::string_literals;

// Hosts without Python, where the script has to do with the shell and its tools. The three shells
// must give the same results.
const HostKind without_python[] = {{"dash", ""}, {"bash", ""}, {"busybox", ""}};

TEST(RootPaths, AreAbsoluteAndPlain) {
    // Repeated and trailing slashes fall away, but a backslash and a trailing space belong to the
    // name.
    EXPECT_EQ(split_root_delete_path("/srv//www/site/"), RootPath("/srv/www", "site"));
    EXPECT_EQ(split_root_delete_path("/a\\b "), RootPath("/", "a\\b "));
    for (const std::string path : {"", "//", "srv/x", " /x", "/srv/./x", "/srv/www/../x"}) {
        const auto tail = " as root needs an absolute path without '.' or '..': " + path;
        // A bad path gives an error instead of a script, so nothing reaches the host. Both scripts
        // must refuse the same paths.
        EXPECT_EQ(delete_as_root_script(path, false).error(), AppError::InvalidInput("Deleting" + tail));
        EXPECT_EQ(chmod_as_root_script(path, 0, {}, false).error(),
                  AppError::InvalidInput("Changing permissions" + tail));
    }
    // The s suffix keeps the NUL in the string; as a plain literal it would end after "/a" and
    // pass.
    EXPECT_EQ(delete_as_root_script("/a\0"s, false).error(),
              AppError::InvalidInput("Delete path must not contain NUL bytes."));
    EXPECT_EQ(chmod_as_root_script("/a\0"s, 0, {}, false).error(),
              AppError::InvalidInput("Path must not contain NUL bytes."));
}

TEST(RootDelete, TakesExactlyTheEntryOnEveryRoad) {
    // The tools decide which way of deleting the script has to take. The checks below are the same
    // for each host, so all ways must agree on the outcome.
    const HostKind roads[] = {{"dash", ""},     {"busybox", "python3"}, {"busybox", ""},
                              {"bash", "walk"}, {"dash", "walk"},       {"busybox", "bsd"}};
    for (const auto& kind : roads) {
        SCOPED_TRACE(testing::PrintToString(kind));
        const ScriptHost host(kind);
        // The shell stays what it is, but rm becomes the one from busybox, so the script cannot
        // count on what GNU rm offers.
        if (kind.tools == "walk")
            host.sh("ln -sf /usr/bin/busybox ../bin/rm");
        if (kind.tools == "bsd") // which knows no long options
            host.sh(R"(cd ../bin; rm rm uname; printf '#!/usr/bin/sh\necho FreeBSD\n' >uname
                printf '#!/usr/bin/sh\ncase "$1 $2" in -*f\ --) exec /usr/bin/rm "$@" ;; esac; exit 64\n' >rm
                chmod 755 rm uname)");
        // The links lead to keep, whose file must survive. The shutil.py ends any Python that
        // imports it from the current folder, which the script therefore must not do.
        host.sh("mkdir -p keep tree/deep/er; touch a keep/file; ln -s ../keep tree/link; ln -s keep link; "
                "ln -s gone dangling; mkfifo tree/pipe; echo 'raise SystemExit(9)' >shutil.py");
        const auto remove = [&](const std::string& name) {
            return host.run(delete_as_root_script(host.path(name), false));
        };
        for (const auto& name : odd_names) {
            // Each odd name is made twice: at the top, where it is deleted by itself, and deep in
            // the tree, where it has to go with the whole.
            host.sh(fmt::format("touch ./{0} tree/deep/{0}", posix_quote(name)));
            EXPECT_EQ(remove(name), "0") << name;
        }
        // With the last argument true the entry must not be a folder, which is how a file that has
        // become a folder since the listing is noticed.
        const auto remove_file = [&](const std::string& name) {
            return host.run(delete_as_root_script(host.path(name), false, true));
        };
        EXPECT_EQ(remove_file("keep"), "4 " + std::string(became_folder));
        host.sh("ln -s keep linked; touch ./-file");
        // A link to a folder counts as a file and is removed itself, and a leading dash is not
        // taken for an option. The two zeros and the 2 for the missing file make "002".
        EXPECT_EQ(remove_file("linked") + remove_file("-file") + remove_file("gone")[0], "002");
        // The parent is a link here, so the answer is that the folder has moved, and keep/file
        // stays.
        EXPECT_EQ(remove("link/file"), moved);
        EXPECT_EQ(remove("gone"), "2 No such file or directory: ~/gone");
        // The message names the part that is missing, the folder gone, and not the entry x in it.
        EXPECT_EQ(remove("gone/x"), "2 No such file or directory: ~/gone");
        // The slash after link is dropped, so the link goes and not the folder behind it.
        for (const auto* name : {"tree", "link/", "dangling"})
            EXPECT_EQ(remove(name), "0") << name;
        EXPECT_EQ(host.sh("find . | sort | xargs"), ". ./a ./keep ./keep/file ./shutil.py");
    }
}

// Nobody can remove a folder on which another file system is mounted, not even root.
TEST(RootDelete, NamesWhatIsLeftAndDeletesTheRest) {
    for (const auto& kind : {HostKind("dash", ""), HostKind("busybox", "python3"), HostKind("busybox", "")}) {
        SCOPED_TRACE(testing::PrintToString(kind));
        const ScriptHost host(kind);
        // The mounted file system makes one folder deep in the tree impossible to remove, while
        // its neighbours are not affected.
        host.sh("mkdir -p tree/a/kept tree/b; touch tree/a/file tree/b/file tree/z; "
                "mount -t tmpfs none tree/a/kept");
        const auto answer = host.run(delete_as_root_script(host.path("tree"), false));
        // Unmounted again, so that the empty folder below shows up in the search.
        host.sh("umount tree/a/kept");
        EXPECT_TRUE(answer.starts_with("1 This is left in it, and all else is gone:\n")) << answer;
        EXPECT_TRUE(answer.contains("kept")) << answer;
        // One line break means one entry named: the folder that could not go, but not the parents
        // that stay just because of it.
        EXPECT_EQ(std::ranges::count(answer, '\n'), 1) << answer;
        EXPECT_EQ(host.sh("find tree | xargs"), "tree tree/a tree/a/kept");
    }
}

TEST(RootDelete, FollowsNoLinkThatIsSlippedIn) {
    // Between the look at the folder and the step into it. A neighbour has the same parent.
    const char* attacks[] = {"mv tree/sub away; ln -s ../keep tree/sub", "mv tree/sub away; ln -s z tree/sub",
                             "mv tree/sub away; ln -s ../away tree/sub"};
    for (const auto& kind : without_python)
        for (const auto* attack : attacks) {
            ScriptHost host(kind);
            // With busybox's rm in place, each of the shells has to walk the tree by steps of its
            // own, and those steps are what the swap is aimed at.
            host.sh("ln -sf /usr/bin/busybox ../bin/rm; mkdir -p keep tree/sub tree/z; touch keep/f "
                    "tree/sub/f tree/z/f");
            // The swap runs just before the cd into sub. One attack links to z, beside sub, so
            // comparing the parent alone would not notice it.
            host.before("cd", "*./sub", attack);
            EXPECT_EQ(host.run(delete_as_root_script(host.path("tree"), false)),
                      swapped + " Some of what was in it may be gone.")
                << kind.shell << attack;
            // All three files must still be there: the one moved away, the one in keep and the one
            // in z.
            EXPECT_EQ(host.sh("echo */f tree/z/f*"), "away/f keep/f tree/z/f");
        }
}

TEST(RootScripts, NeedPythonOrItsOwnToolsWhereProcIsMissing) {
    for (const std::string tools : {"python3", ""}) {
        ScriptHost host({"busybox", tools});
        // Without /proc the shell tools have no way to hold on to a folder, so they answer 3 and
        // change nothing. Python does the work without it.
        host.hide_proc();
        host.sh("chown 1000 .; touch a; chmod 600 a; chown 1000 a");
        const std::string expected(tools.empty() ? "3" : "0");
        EXPECT_EQ(host.run(chmod_as_root_script(host.path("a"), 0700, 1000, false)).substr(0, 1), expected);
        EXPECT_EQ(host.run(delete_as_root_script(host.path("a"), false)).substr(0, 1), expected);
        // With Python the file is deleted after its mode was changed, so there is nothing to
        // print. Otherwise the old 600 shows that neither script touched it.
        EXPECT_EQ(host.sh("stat -c %a a 2>/dev/null || true"), tools.empty() ? "600" : "");
    }
}

TEST(RootScripts, RefuseAHostWithoutASafeTool) {
    const ScriptHost host({"busybox", ""});
    // Without rmdir the rm that remains is not enough, so deletion must refuse instead of trying.
    host.sh("touch a; rm ../bin/rmdir");
    EXPECT_EQ(
        host.run(delete_as_root_script(host.path("a"), false)),
        "3 Deleting as root needs GNU rm, a BSD rm or Python 3 on the host, or rm and rmdir with /proc on "
        "Linux. Drop root to delete it as your user.");
    // The fourth argument says that the user signed in as root. Dropping root is no way out then,
    // and the advice is a different one.
    EXPECT_EQ(host.run(chmod_as_root_script(host.path("a"), 0, 0, true)),
              "3 Changing permissions as root needs Python 3 on the host, or ls, ln, mkdir, chmod and awk "
              "with /proc "
              "on Linux. You are signed in as root, so there is no root to drop: install it on the host, or "
              "sign in "
              "as another user.");
}

class RootChmod : public testing::TestWithParam<HostKind> {};

TEST_P(RootChmod, ChangesOnlyWhatWasListed) {
    const auto refused = [](std::string_view why) { return fmt::format("5 {}~/d/x", why); };
    const auto other_owner = "4 " + std::string(owner_changed);

    // A second hard link is accepted when the owner was listed and nobody else can write to the
    // folder. It is refused without a listed owner, or when the folder is open to all, belongs to
    // uid 1001 or is writable by a foreign group. A folder open to all is fine by itself, as 2777
    // shows, but not once the file protected holds 0 or is missing.
    const struct {
        std::string setup; // in d, which is the account's own and has its file x
        std::optional<std::uint32_t> listed_uid;
        std::string answer;
    } cases[] = {
        {"", {}, "0"},
        {"chmod 2777 .", 1000, "0"},
        {"", 1001, other_owner},
        {"ln x y", 1000, "0"},
        {"ln x y", {}, refused(hard_link_unlisted)},
        {"ln x y; chmod 1777 .", 1000, refused(hard_link_shared_folder)},
        {"ln x y; chown 1001 .", 1000, refused(hard_link_shared_folder)},
        {"ln x y; chgrp 4321 .; chmod 775 .", 1000, refused(hard_link_shared_folder)},
        {"echo 0 >../../protected", 1000, "0"},
        {"echo 0 >../../protected; chmod 777 .", 1000, refused(foreign_link_shared_folder)},
        {"rm ../../protected; chmod 777 .", 1000, refused(foreign_link_shared_folder)},
        {"mv x y; ln -s y x", 1000, refused("Refusing to change the permissions of a symbolic link: ")},
        {"rm x; mkfifo -m 600 x", 0, refused("As root, permissions are changed on files and folders only: ")},
        {"rm x; mkdir -m 600 x", 0, "0"},
        {"rm x; mkdir -m 600 x", 1000, other_owner},
        {"cd ..; mv d e; ln -s e d", 1000, moved},
    };

    for (const auto& [setup, listed_uid, answer] : cases) {
        const ScriptHost host(GetParam());
        host.sh("mkdir d; cd d; touch x; chmod 600 x; chown 1000 . x; " + setup);
        // The 4 in 04755 must not arrive: a plain mode sets the lower nine bits, so the result is
        // 755.
        EXPECT_EQ(host.run(chmod_as_root_script(host.path("d/x"), 04755, listed_uid, false)), answer)
            << setup;
        // With -L the mode is read through the links that some cases make. The search adds a line
        // for any leftover .velith entry, so the comparison also proves that the script cleaned
        // up.
        EXPECT_EQ(host.sh("stat -Lc %a d/x; find . -name '.velith*'"), answer == "0" ? "755" : "600")
            << setup;
    }

    const ScriptHost host(GetParam());
    host.sh("mkdir -m 2755 shared; touch program; chmod 4711 program");
    // One number keeps the special bits: 2755 with 0770 becomes 2770. With two, the first holds
    // the bits to set and the second those to keep: 4770 keeps 770 and gains 1000, which makes
    // 1770. Keeping 0 leaves just the 700. Each round starts from the modes of the one before.
    for (const auto& [change, modes] :
         {std::pair(ModeChange(0770), "2770\n4770"), std::pair(ModeChange(01000, 0777), "1770\n1770"),
          std::pair(ModeChange(0700, 0), "700\n700")}) {
        for (const auto* name : {"shared", "program"})
            EXPECT_EQ(host.run(chmod_as_root_script(host.path(name), change, 0, false)), "0");
        EXPECT_EQ(host.sh("stat -c %a shared program"), modes);
    }
    for (const auto& name : odd_names) {
        host.sh("touch a ./" + posix_quote(name));
        EXPECT_EQ(host.run(chmod_as_root_script(host.path(name), 0700, 0, false)), "0");
        // The neighbour a must keep its 644, which it would lose if a name were taken for a
        // pattern.
        EXPECT_EQ(host.sh("stat -c %a a ./" + posix_quote(name)), "644\n700") << name;
    }
    // With the last argument true a folder is refused as no longer the file that was listed, while
    // the program below passes.
    EXPECT_EQ(host.run(chmod_as_root_script(host.path("shared"), 0777, 0, false, true)),
              "4 " + std::string(became_folder));
    EXPECT_EQ(host.run(chmod_as_root_script(host.path("program"), 0700, 0, false, true)), "0");
    EXPECT_TRUE(host.run(chmod_as_root_script(host.path("gone"), 0, 0, false))
                    .ends_with(" No such file or directory: ~/gone"));
}

INSTANTIATE_TEST_SUITE_P(, RootChmod,
                         testing::Values(HostKind("dash", "python3"), HostKind("dash", ""),
                                         HostKind("bash", ""), HostKind("busybox", "")));

TEST(RootChmodWithoutPython, ChangesNothingThatIsSlippedIn) {
    // Each row names the entry to change, the command that is waited for with a pattern for its
    // arguments, the change slipped in before it, and the answer. In the third row the swap comes
    // too late to matter: by the time chmod runs, the script no longer goes by the name x, so it
    // succeeds without touching secret.
    const struct {
        std::string entry, command, pattern, attack, answer;
    } cases[] = {
        {"x", "ln", "*", "rm x; ln -s secret x",
         "5 Refusing to change the permissions of a symbolic link: ~/x"},
        {"x", "ln", "*", "rm x; ln secret x", "4 " + std::string(owner_changed)},
        {"x", "chmod", "*", "rm x; ln -s secret x", "0"},
        {"x", "cd", "*.velith-chmod-*", "q=$(echo .velith*); rmdir $q; ln -s private $q", swapped},
        {"x", "cd", "*.velith-chmod-*", "q=$(echo .velith*); rmdir $q; install -d -m 700 -o 1000 $q",
         swapped},
        {"x", "cd", "*.velith-chmod-*", "chmod 777 .velith*", swapped},
        {"d", "cd", "*./d", "rmdir d; ln -s private d", swapped},
    };

    for (const auto& kind : without_python)
        for (const auto& [entry, command, pattern, attack, answer] : cases) {
            ScriptHost host(kind);
            // The umask gives secret 600 and private 700, and any other mode afterwards means that
            // the script was led astray.
            host.sh("umask 077; mkdir d private; touch x secret private/.key; chown 1000 x d");
            host.before(command, pattern, attack);
            EXPECT_EQ(host.run(chmod_as_root_script(host.path(entry), 0777, 1000, false)), answer)
                << kind.shell << attack;
            // The file attacked must exist, so a row whose change never ran fails instead of
            // passing unnoticed.
            EXPECT_EQ(host.sh("stat -c %a secret private ../attacked"), "600\n700\n644") << attack;
        }

    // RootChmod shows that folders inside can be changed without Python, but the host's own top
    // folder is refused.
    const ScriptHost host({"dash", ""});
    EXPECT_TRUE(host.run(chmod_as_root_script(host.path(), 0700, {}, false))
                    .starts_with("5 As root without Python 3, a folder's"));
}

TEST(RootLibrary, ReadsTheModesOfLs) {
    // An s or t stands for a special bit together with x, a capital for the bit without x: rwS is
    // 4 and 6, which gives 4644, and a final T gives 1776. The + behind a mode is ignored. The 0
    // in front is the script's own result.
    for (const auto& kind : without_python)
        EXPECT_EQ(ScriptHost(kind).run(library() +
                                       "for mode in drwxr-xr-x+ -rwsr-sr-t -rwSr--r-- drwxrwxrwT; do "
                                       "velith_perm $mode; echo; done"),
                  "0 755\n7755\n4644\n1776");
}

TEST(RootLibrary, TrustsOnlyAGroupThatNobodyElseIsIn) {
    // The group passes if it carries the account's name and id, is listed once, and no other
    // account is in it, be it as a listed member or through its own main group. Accounts with uid
    // 0 do not count as others, since root can write anyway, so toor and root do no harm.
    const struct {
        std::string accounts, groups;
        bool is_private;
    } cases[] = {
        {"", "anna:x:1000:", true},
        {"toor:x:0:1000:::", "anna:x:1000:anna,root", true},
        {"", "anna:x:1000:bert", false},
        {"", "anna:x:1000:\nanna:x:1000:bert", false},
        {"", "anna:x:1000:\nstaff:x:1000:", false},
        {"", "staff:x:1000:", false},
        {"", "anna:x:1001:", false},
        {"bert:x:1001:1000:::", "anna:x:1000:", false},
    };

    const ScriptHost host({"dash", ""});
    // The same rule exists in shell and in Python. Both run on the same accounts and must agree,
    // hence two equal lines.
    const auto in_python =
        build_python_heredoc_command("python3", "import stat\n" + python_folder_rule() +
                                                    "\nprint('yes' if private_group(1000, 1000) else 'no')");
    const auto ask = "mount --bind passwd /etc/passwd; mount --bind group /etc/group\n" + library() +
                     "velith_private_group 1000 1000 && echo yes || echo no\n" + in_python;
    // The mounts over /etc/passwd and /etc/group are made in a mount namespace of their own, so
    // they vanish with the shell and the next case starts afresh.
    for (const auto& [accounts, groups, is_private] : cases)
        EXPECT_EQ(host.sh(fmt::format(
                      "echo 'anna:x:1000:1000:::\n{}' >passwd; echo '{}' >group; unshare --mount sh -c {}",
                      accounts, groups, posix_quote(ask))),
                  is_private ? "yes\nyes" : "no\nno")
            << accounts << groups;
}

} // namespace
} // namespace velith::sftp::test
