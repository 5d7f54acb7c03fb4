/*
 * Drives the file session commands against a real SSH server while the session gains and gives up
 * root, then looks at the server itself to see what was done. The fixture opens a session as anna,
 * and its helpers build the JSON for each command around the session in id_. A test that goes on
 * as another account or on another host therefore replaces id_ first. The later tests use the same
 * fixture for archives.
 */
#include "sftp/sessions/file_sessions.h"
#include "sftp/transfer/enqueue.h"
#include "support/ssh_server.h"
#include "support/written_log.h"

namespace velith::sftp::test {
namespace {

using support::comes_true;

// A session of anna's, whose sudo asks for her password.
class Root : public FileSessions {
  protected:
    // The closed /root tells the tests whether a session works as root: anna cannot list it. /srv
    // is an empty file system of root's own. The hosts must be loaded before a session can be
    // opened by their id.
    Root() {
        server_.as_root("mount -t tmpfs -o mode=755 none /srv; chmod 700 /root; touch /root/notes");
        load_host("anna", host_at(server_.port()));
        load_host("root", host_at(server_.port(), "root"));
        id_ = opened("anna").sessionId;
    }

    // The password is written as JSON text, so one with a line break still arrives whole.
    std::string elevate(const std::string& password = "secret") {
        return ask("sftp_enable_elevation", id_, R"(,"password":)" + json::to_text(password));
    }

    std::string at(const std::string& command, const std::string& path, const std::string& more = "") {
        return ask(command, id_, R"(,"path":)" + json::to_text(path) + more);
    }

    // The name serves as source and as output, and the command adds the ending: "docs" with "zip"
    // makes docs.zip. The values go into the JSON unescaped, so they must not contain quotes or
    // backslashes.
    std::string pack(const std::string& folder, const std::string& name, const std::string& format) {
        return ask("sftp_create_archive", id_,
                   fmt::format(R"(,"baseDir":"{0}","sourceNames":["{1}"],"outputName":"{1}","format":"{2}")",
                               folder, name, format));
    }

    std::string list(const std::string& archive) {
        return ask("sftp_list_archive_contents", id_, R"(,"archivePath":)" + json::to_text(archive));
    }

    std::string extract(const std::string& archive, const std::string& into) {
        return ask("sftp_extract_archive", id_,
                   fmt::format(R"(,"archivePath":{},"destinationDir":"{}")", json::to_text(archive), into));
    }

    // The privilege goes in as raw JSON and may bring further fields along, as
    // "elevated","elevatedVia":"sudo" does. Doubled braces stand for single ones in the format.
    std::string described(const std::string& privilege) const {
        return fmt::format(
            R"({{"sessionId":"{}","remoteHome":"/home/anna","hostname":"127.0.0.1","username":"anna",)"
            R"("port":{},"privilegeMode":{}}})",
            id_, server_.port(), privilege);
    }

    // Waits for the count to reach zero, as the processes may outlive the answer to the command.
    // This also has to hold while anna's ordinary session is still open, so that session must not
    // count under these names.
    bool root_is_gone() const {
        return comes_true([&] { return server_.processes("sftp-server|sudo|doas") == 0; });
    }

    // Members of this class are destroyed before its base, so the server goes before the session
    // manager does.
    support::SshServer server_;
    std::string id_;
};

TEST_F(Root, IsTakenWithThePasswordAndGivenBack) {
    EXPECT_EQ(ask("sftp_enable_elevation", id_), R"({"status":"passwordRequired"})");
    EXPECT_EQ(elevate("wrong"), R"({"status":"wrongPassword"})");
    EXPECT_EQ(elevate("a\nb"), "The password contains a line break, which sudo cannot read.");
    EXPECT_TRUE(at("sftp_list_dir", "/root").starts_with("Failed to list directory"));

    const auto elevated =
        R"({"status":"elevated","session":)" + described(R"("elevated","elevatedVia":"sudo")") + "}";
    // Two elevations run at the same time. Both must give the same answer and leave a single root
    // sftp-server, so the loser of the race must not start its own. The wait makes sure that both
    // are over before the processes are counted.
    tasks::Task other([&](const std::stop_token&) { EXPECT_EQ(elevate(), elevated); });
    EXPECT_EQ(elevate(), elevated);
    other.wait();
    EXPECT_EQ(server_.processes("sftp-server"), 1);
    EXPECT_TRUE(at("sftp_list_dir", "/root").contains("/root/notes"));

    EXPECT_EQ(ask("sftp_disable_elevation", id_), described(R"("standard")"));
    EXPECT_TRUE(root_is_gone());
    EXPECT_TRUE(at("sftp_list_dir", "/root").starts_with("Failed to list directory"));

    EXPECT_EQ(elevate(), elevated);
    EXPECT_EQ(ask("sftp_close_session", id_), "null");
    EXPECT_TRUE(root_is_gone());
    for (const auto* command : {"sftp_enable_elevation", "sftp_disable_elevation"})
        EXPECT_EQ(ask(command, id_), "SFTP session " + id_ + " not found.");

    id_ = opened("anna").sessionId;
    EXPECT_TRUE(elevate().contains("elevatedVia"));
    // No command closes the session here. Root has to go with the change of user, through the
    // reset hook that FileSessions sets up.
    sign_in("u2");
    EXPECT_TRUE(root_is_gone());
}

// A login by key leads to a server without a question about its host key.
TEST_F(Root, NeedsAConfirmedHostKeyBeforeThePasswordGoes) {
    const support::SshServer server;
    load_entry("key", vault::SshKey{.private_key = SecureString(*read_file(server.key_file()))});
    auto host = host_at(server.port());
    host.authType = hosts::SshHostAuthType::public_key;
    host.sshKeyId = "key";
    load_host("by key", host);
    // The first login is by key, so a question under the connection id would be one too many.
    on_question_ = [] { ADD_FAILURE() << "asked before any password goes"; };
    id_ = opened("by key").sessionId;

    // The answers are used up in order: the first question is refused, the second accepted. The
    // elevation asks under the session id, not under the connection id.
    std::vector<bool> answers{false, true};
    const auto questions = app_.listen("ssh-fingerprint-question-" + id_, [&](const std::string&) {
        EXPECT_TRUE(attempts_.confirm_fingerprint(id_, "by key", answers.front()));
        answers.erase(answers.begin());
    });
    // Without a password there must be no question yet. One here would use up the refusal, and the
    // next call would then not fail as expected.
    EXPECT_EQ(ask("sftp_enable_elevation", id_), R"({"status":"passwordRequired"})");
    EXPECT_EQ(elevate(), "Fingerprint verification failed: User rejected the new fingerprint");
    // After the refusal the session must not hold a root connection.
    EXPECT_FALSE(files_.get_session(id_).value()->elevated_backend());
    EXPECT_EQ(elevate("wrong"), R"({"status":"wrongPassword"})");
    // The key was accepted during the call with the wrong password, so this one asks nothing more
    // and finds the list of answers already empty.
    EXPECT_TRUE(elevate().contains("elevatedVia"));
    EXPECT_TRUE(answers.empty());
}

TEST_F(Root, KeepsThePasswordOnlyForSudo) {
    server_.allow_doas("permit nopass anna");
    EXPECT_TRUE(elevate().contains(R"("elevatedVia":"doas")"));
    // The password was given, but doas did not need it, so it must not be kept. The deletion below
    // shows that root still works without it.
    EXPECT_FALSE(files_.get_session(id_).value()->elevated_backend()->access.password);
    EXPECT_EQ(at("sftp_delete", "/root/notes"), "null");
}

// As in a home on the network that is the account's alone.
TEST_F(Root, IsTakenInAFolderThatItCannotSee) {
    // The answer does not matter here. The current folder is one that cannot be entered, and
    // taking root must not fail over it.
    at("sftp_set_current_directory", "/no/such/folder");
    EXPECT_TRUE(elevate().contains("elevatedVia"));
}

TEST_F(Root, LastsForWhatIsUnderWay) {
    elevate();
    // This pointer shares the root connection. Giving up root takes it from the session, but a
    // reader that already holds it can finish, and the process ends once the last holder lets go.
    auto reading = files_.get_active_sftp(id_).value();
    ask("sftp_disable_elevation", id_);
    EXPECT_TRUE(reading->read_dir("/root"));
    reading = nullptr;
    EXPECT_TRUE(root_is_gone());
}

TEST_F(Root, SavesAMountedFile) {
    // A file that is a mount point cannot be replaced by renaming another over it, so the save has
    // to write into the file itself. The new text must then show in real, and no temporary file
    // may be left in /srv.
    server_.as_root("cd /srv; echo old >real; touch hosts; mount --bind real hosts");
    elevate();
    EXPECT_EQ(at("sftp_write_file", "/srv/hosts", R"(,"content":"new")"), "null");
    EXPECT_EQ(server_.as_root("cat /srv/real; ls -A /srv"), "newhosts\nreal\n");
}

TEST_F(Root, DeletesAndChangesPermissionsThroughScripts) {
    // "a" and "a " differ by a trailing space. Deleting the second must leave the first, which the
    // listing further down confirms.
    server_.as_root("mkdir /srv/t; cd /srv/t; touch a 'a ' $(seq 40); ln -s t /srv/link");
    elevate();
    EXPECT_EQ(at("sftp_delete", "/srv/t/a "), "null");
    EXPECT_EQ(at("sftp_delete", "/srv/www/../x"), "Failed to delete: Invalid input: Deleting as root needs "
                                                  "an absolute path without '.' or '..': /srv/www/../x");
    {
        // Forty deletions run at once on one session. The threads join at the end of the block, so
        // the checks after it see the final state.
        std::vector<std::jthread> deletes;
        for (int i = 1; i <= 40; ++i)
            deletes.emplace_back(
                [this, i] { EXPECT_EQ(at("sftp_delete", "/srv/t/" + std::to_string(i)), "null"); });
    }
    // The mode 493 is octal 755. The file belongs to root, uid 0, so a listed uid of 1000 means
    // another file than the one the user saw, and the mode stays 644.
    EXPECT_EQ(at("sftp_chmod", "/srv/t/a", R"(,"mode":493,"listedUid":1000)"),
              "Failed to change permissions: IO error: The entry's owner is not the one that was listed: "
              "another file "
              "may have taken its place. List the folder again, then try again.");
    EXPECT_EQ(server_.as_root("stat -c '%n %a' /srv/t/*"), "/srv/t/a 644\n");
    EXPECT_EQ(at("sftp_chmod", "/srv/t/a", R"(,"mode":493,"listedUid":0)"), "null");
    EXPECT_EQ(server_.as_root("stat -c %a /srv/t/a"), "755\n");

    // An account that signs in as root is elevated from the start. Taking root names no tool, and
    // dropping it leaves the session elevated.
    id_ = opened("root").sessionId;
    EXPECT_TRUE(elevate().ends_with(R"("privilegeMode":"elevated"}})"));
    EXPECT_TRUE(ask("sftp_disable_elevation", id_).ends_with(R"("privilegeMode":"elevated"})"));
    // Even for root the folder must not be reached through a link: /srv/link points to /srv/t,
    // where the file a does exist.
    EXPECT_TRUE(at("sftp_delete", "/srv/link/a").contains("The folder is not where it was"));
}

TEST_F(Root, DeletesAndChangesPermissionsWhereItMayOnlyTransferFiles) {
    // The server runs nothing but its file transfer, whatever the client asks for. With no script
    // to fall back on, deletion and change of mode must work through SFTP alone.
    const support::SshServer server("ForceCommand internal-sftp");
    load_host("files only", host_at(server.port(), "root"));
    id_ = opened("files only").sessionId;
    // The umask gives folders 700 and files 600, so a changed mode shows. The link into /root is
    // anna's own, as chown -h changes the link and not its target.
    server.as_root("cd /root; umask 77; mkdir -p old/sub folder; touch old/sub/file file other; "
                   "ln -s /root /home/anna/link; chown -h anna /home/anna/link; mkfifo pipe");
    for (const auto* path : {"/root/old", "/root/other"})
        EXPECT_EQ(at("sftp_delete", path), "null");
    for (const auto* path : {"/root/folder", "/root/file"})
        EXPECT_EQ(at("sftp_chmod", path, R"(,"mode":493)"), "null");
    // A path through anna's link and a pipe are both refused. The last check confirms that neither
    // file nor pipe was set to 777, the 511 asked for here.
    for (const auto* path : {"/home/anna/link/file", "/root/pipe"})
        EXPECT_TRUE(at("sftp_chmod", path, R"(,"mode":511)").starts_with("Failed to change permissions"));
    EXPECT_TRUE(at("sftp_delete", "/home/anna/link/file").starts_with("Failed to delete"));
    EXPECT_EQ(server.as_root("cd /root; stat -c '%n %a' *"), "file 755\nfolder 755\npipe 600\n");
}

TEST_F(Root, FollowsNoFolderThatAnotherAccountSwapsForALink) {
    // The folder belongs to uid 1001 while the session acts as root. /srv/t is open to root alone
    // and stands for what must not be reached through that folder.
    server_.as_root("cd /home; install -d -o 1001 bob bob/site; mkdir -m 700 /srv/t; echo secret >/srv/t/f; "
                    "echo text >bob/site/f; chown 1001 bob/site/f");
    const support::TemporaryFolder local;
    ASSERT_TRUE(replace_file(local / "up", "up"));
    using enum SftpTransferDirection;
    const auto transfer = [&](SftpTransferDirection way, const char* name, const std::string& path) {
        auto& queue = files_.transfer_queue();
        const auto id = enqueue_file(queue, {.sessionId = id_,
                                             .direction = way,
                                             .localPath = local / name,
                                             .remotePath = path,
                                             .conflictPolicy = ConflictPolicy::Overwrite})
                            .value();
        JobStatus status{};
        EXPECT_TRUE(comes_true([&] {
            const auto jobs = queue.list_jobs(id_);
            status = std::ranges::find(jobs, id, &TransferJob::jobId)->status;
            // States after Paused are the final ones, so this relies on the order of the enum. It
            // also needs the queue to keep listing a job after its end.
            return status > JobStatus::Paused;
        }));
        return status;
    };
    elevate();
    EXPECT_EQ(at("sftp_read_file", "/home/bob/site/f"), "text\n");
    EXPECT_EQ(transfer(Upload, "up", "/home/bob/site/up"), JobStatus::Completed);
    EXPECT_EQ(transfer(Upload, "up", "/home/bob/site/up"), JobStatus::Completed) << "overwritten";
    EXPECT_EQ(transfer(Download, "down", "/home/bob/site/up"), JobStatus::Completed);
    EXPECT_EQ(at("sftp_write_file", "/home/bob/site/f", R"(,"content":"saved")"), "null");
    // The first half shows that root may work in another account's folder as long as it is a real
    // one. An edited file keeps its owner 1001, while the uploaded one belongs to root even after
    // it was overwritten.
    EXPECT_EQ(server_.as_root("cd /home/bob/site; stat -c '%n %u' *; cat f up"), "f 1001\nup 0\nsavedup");

    // The swap runs as uid 1001, so the new link belongs to that account and not to root.
    server_.as_root(
        "cd /home/bob; setpriv --reuid 1001 --clear-groups sh -c 'mv site old; ln -s /srv/t site'");
    const std::pair<const char*, const char*> calls[] = {
        {"sftp_read_file", ""},   {"sftp_write_file", R"(,"content":"x")"},
        {"sftp_create_file", ""}, {"sftp_mkdir", ""},
        {"sftp_delete", ""},
    };
    // The name f exists behind the link and new does not, so both reaching a file and making one
    // are tried.
    for (const auto& [command, more] : calls)
        for (const auto* name : {"f", "new"})
            EXPECT_TRUE(at(command, fmt::format("/home/bob/site/{}", name), more).starts_with("Failed to"))
                << command << name;
    // From "site" both ends of the rename lie behind the link. From "old" the source is a real
    // folder, so the target alone must be enough for a refusal.
    for (const auto* from : {"site", "old"})
        EXPECT_TRUE(
            ask("sftp_rename", id_, fmt::format(R"(,"from":"/home/bob/{}/f","to":"/home/bob/site/g")", from))
                .starts_with("Failed to"));
    for (const auto* name : {"f", "new"})
        EXPECT_EQ(transfer(Upload, "up", fmt::format("/home/bob/site/{}", name)), JobStatus::Failed);
    EXPECT_EQ(transfer(Download, "down", "/home/bob/site/f"), JobStatus::Failed);
    // The folder behind the link must be as it was: one file, with its old text.
    EXPECT_EQ(server_.as_root("cd /srv/t; ls; cat f"), "f\nsecret\n");
}

TEST_F(Root, TellsOfALineThatDropsUnderAScript) {
    elevate();
    // A script that sleeps takes the place of rm, so the deletion hangs on the server for as long
    // as the test needs.
    server_.as_root(
        "printf '#!/bin/sh\\nexec sleep 1000' >/srv/rm; chmod +x /srv/rm; mount --bind /srv/rm /usr/bin/rm");
    // Waits until the sleep runs, which proves that the deletion is under way, and then ends the
    // server. The first call below loses its connection in the middle, the second finds it already
    // lost, and both must say the same.
    const tasks::Task cut([&](const std::stop_token&) {
        EXPECT_TRUE(comes_true([&] { return server_.processes("sleep") == 1; }));
        server_.kill();
    });
    for (const auto* when : {"under it", "before it"})
        EXPECT_TRUE(at("sftp_delete", "/root/notes").ends_with("The connection to the server was lost"))
            << when;
}

using RemoteArchives = Root;

TEST_F(RemoteArchives, UseWhatTheHostHas) {
    // The .bashrc prints a line, which must not get mixed into the output that the commands read.
    // The pipe is there to be left out of the archive.
    server_.as_root(
        "cd /home/anna; echo 'echo Welcome' >.bashrc; mkdir -p docs/sub; touch docs/A docs/b docs/sub/x; "
        "ln -s sub docs/lnk; mkfifo docs/pipe");
    server_.hide("zip");
    // With zip hidden the archive has to be made with what remains. The listing holds the link as
    // an entry of its own and no pipe, and still the call reports success.
    EXPECT_EQ(pack("/home/anna", "docs", "zip"), "null");
    EXPECT_EQ(server_.as_root("unzip -Z1 /home/anna/docs.zip | xargs"),
              "docs/ docs/lnk docs/A docs/b docs/sub/ docs/sub/x\n");
    const support::WrittenLog log;
    EXPECT_EQ(pack("/home/anna", "docs", "zip"), "Filesystem error: Archive already exists: docs.zip");
    // The user gets the short message, while the log names the session and must hold the failure
    // exactly once.
    EXPECT_EQ(log.count("failed for session " + id_ + ": IO error: Archive already exists: docs.zip"), 1);

    // With these gone no tool is left that could make or open a ZIP. Tar remains, but the forms
    // that need bzip2 or xz must be reported as impossible.
    server_.hide("bzip2 xz unzip python3 python");
    EXPECT_EQ(
        ask("sftp_archive_probe_capabilities", id_),
        R"({"tar":true,"gzip":true,"bzip2":false,"xz":false,"zip":false,"unzip":false,"python3":false,)"
        R"("python":false,"canCreateZip":false,"canExtractZip":false,"canCreateTarGz":true,"canExtractTar":true,)"
        R"("canExtractTarGz":true,"canExtractTarBz2":false,"canExtractTarXz":false})");
    EXPECT_EQ(list("/home/anna/docs.zip"), "Remote ZIP listing is unavailable on this host.");
    // The path is checked before the tools: a NUL byte gives its own message, although listing a
    // ZIP is impossible on this host anyway.
    EXPECT_EQ(list(std::string(1, '\0')), "Invalid input: Archive path must not contain NUL bytes.");
    EXPECT_EQ(extract("docs.zip", "/srv/x"),
              "Invalid input: Archive extraction needs absolute remote paths.");
    EXPECT_EQ(ask("sftp_archive_probe_capabilities", "x"),
              "Failed to probe archive capabilities: Not found: SFTP session x");
}

TEST_F(RemoteArchives, AreMadeAndUnpackedAsRootForTheAccount) {
    // Three names but two files: one and two are hard links to the same file of anna's, while
    // é.txt belongs to root.
    server_.as_root("mkdir /root/d; cd /root/d; touch é.txt one; chown anna one; ln one two");
    elevate();
    EXPECT_EQ(pack("/root", "d", "tar.gz"), "null") << "anna's own files are packed whatever their links";
    EXPECT_TRUE(list("/root/d.tar.gz").ends_with(R"({"path":"d/é.txt","isDir":false}])"));
    EXPECT_EQ(extract("/root/d.tar.gz", "/root/out"), "null");
    EXPECT_EQ(server_.as_root("ls /root/out/d | wc -l"), "3\n");

    id_ = opened("root").sessionId;
    // Signed in as root directly, there is no account whose own files could be exempt. The two
    // linked names are left out and counted, and the listing holds just the folder and é.txt.
    EXPECT_TRUE(pack("/root", "d", "zip")
                    .starts_with("Filesystem error: The archive was made, but files were left out: 2. "));
    EXPECT_EQ(list("/root/d.zip"), R"([{"path":"d/","isDir":true},{"path":"d/é.txt","isDir":false}])");
}

} // namespace
} // namespace velith::sftp::test
