/*
 * Opens SFTP sessions against SSH servers started for the test, then uses, cancels or loses them
 * and compares the answers with the expected text. A test loads a host under an id, opens it by
 * that id and refers to the session by the id in the answer, or looks directly into the session
 * store, the vault and the server's log. Opening holds the test until the attempt has ended, so
 * whatever must happen meanwhile is done by a side task or by the handler of a question. The side
 * tasks first wait for a sign that the attempt has got far enough.
 */
#include "file_sessions.h"
#include "sftp/manager/session_shell.h"
#include "shell/window_link.h"
#include "ssh/host_key/presented_key.h"
#include "support/odd_ssh_server.h"
#include "support/ssh_server.h"

#include <filesystem>

namespace velith::sftp::test {
namespace {

using namespace std::chrono_literals;
using namespace support;

// Failures of the route or the connection carry this longer prefix, while an unknown host is
// reported with not_opened and its own words.
const std::string not_connected = not_opened + "SSH error: Connection failed: ";
const std::string cancelled = not_opened + "Invalid input: Connection cancelled";
const std::string discarded = not_opened + "Invalid input: " + std::string(key_manager::StaleOwner());

// The default-made iterator is the end of any folder. For /proc/self/fd the count includes the
// descriptor that the iterator itself holds, but it does so in every call, so two counts can still
// be compared.
std::ptrdiff_t count_in(const char* folder) {
    return std::distance(std::filesystem::directory_iterator(folder), {});
}

// Stops a server's script until the test lets it go on.
class Gate {
  public:
    // The script may run as another user than the test, so the folder must be writable for
    // everyone and the pipe readable. The -m option sets the pipe's mode whatever the umask is.
    Gate() { output_of(fmt::format("chmod 777 {0} && mkfifo -m 666 {0}/gate", folder_.path().string())); }

    // The marker is touched before cat blocks on opening the pipe. The other way round, nobody
    // could tell that the script has arrived.
    std::string command() const {
        return fmt::format("touch {0}/reached; cat {0}/gate", folder_.path().string());
    }

    bool is_reached() const {
        return comes_true([&] { return std::filesystem::exists(folder_ / "reached"); });
    }

    // Opens the pipe for writing and closes it without a byte, so cat sees the end of its input
    // and exits with no output. Opening blocks until there is a reader, so call this once
    // is_reached() has said yes.
    void pass() const { output_of(": >" + std::string(folder_ / "gate")); }

  private:
    TemporaryFolder folder_;
};

// Runs two users against three server configurations. The forced commands take the place of
// whatever the client asks to run, so there the expected home and mode have to be found without a
// script's help.
TEST_F(FileSessions, TellWhoIsSignedInWhere) {
    // The forced ones can't be asked who signed in, and the last never says that it won't answer.
    for (const auto* config :
         {"", "ForceCommand internal-sftp", "ForceCommand /usr/lib/openssh/sftp-server"}) {
        const SshServer server(config);
        for (const auto& [user, home, mode] :
             {std::tuple("anna", "/home/anna", "standard"), std::tuple("root", "/root", "elevated")}) {
            SCOPED_TRACE(fmt::format("{} {}", config, user));
            // User and port together keep the hosts of the six rounds apart, as in "anna2222" for
            // port 2222.
            const auto host_id = fmt::format("{}{}", user, server.port());
            load_host(host_id, host_at(server.port(), user));
            const auto answer = open(host_id);
            // The id can't be foreseen, so it is taken from the answer itself. An answer that
            // isn't a session gives an empty id, and the comparison below then fails and shows the
            // whole answer.
            const auto id = json::read<SftpSessionInfo>(answer).value_or(SftpSessionInfo()).sessionId;
            ASSERT_EQ(answer, fmt::format(R"({{"sessionId":"{}","remoteHome":"{}","hostname":"127.0.0.1",)"
                                          R"("username":"{}","port":{},"privilegeMode":"{}"}})",
                                          id, home, user, server.port(), mode));
            // Nobody has set a folder yet, so the state of a new session is its home.
            EXPECT_EQ(ask("sftp_get_session_state", id), home);
            EXPECT_TRUE(files_.get_active_sftp(id).value()->read_dir(home));
            EXPECT_EQ(SessionShell(*files_.get_session(id).value()).root_kind(),
                      user == std::string("root") ? SftpRootKind::RootLogin : SftpRootKind::Standard);
        }
    }
}

// Where name and number disagree, the number wins: anna with 0 is elevated and root with 1000 is
// not. The text "00" doesn't count as 0.
TEST_F(FileSessions, BelieveTheUserIdBeforeTheName) {
    const struct {
        std::string user, prints;
        SftpPrivilegeMode mode;
    } cases[] = {
        {"anna", "0", SftpPrivilegeMode::Elevated},
        {"anna", "00", SftpPrivilegeMode::Standard},
        {"root", "1000", SftpPrivilegeMode::Standard},
    };

    const TemporaryFolder tools;
    // With the temporary folder first in PATH, the server finds the script named id there before
    // the real program.
    const SshServer server(fmt::format("SetEnv PATH={}:/usr/bin:/bin", tools.path().string()));
    for (const auto& [user, prints, mode] : cases) {
        // One server serves all cases, so the script is overwritten in each round. The folder is
        // opened to others as well, because the signed-in user has to reach the script.
        output_of(
            fmt::format("cd {} && echo 'echo {}' >id && chmod 755 . id", tools.path().string(), prints));
        load_host("h", host_at(server.port(), user));
        EXPECT_EQ(opened("h").privilegeMode, mode) << user << " " << prints;
    }
}

TEST_F(FileSessions, KeepAFolderUntilTheyAreClosed) {
    const SshServer server;
    load_host("h", host_at(server.port()));
    const auto id = opened("h").sessionId;
    // A second session of the same host shows at the end that closing the first one leaves it
    // alone.
    const auto other = opened("h").sessionId;
    // The folder is stored as it comes: a relative path to nowhere is accepted and given back
    // unchanged.
    EXPECT_EQ(ask("sftp_set_current_directory", id, R"(,"path":"not/there")"), "null");
    EXPECT_EQ(ask("sftp_get_session_state", id), "not/there");

    // Fetched before the session is closed, since its id finds nothing afterwards. The pointer
    // keeps the client usable as an object, but its calls then fail because the connection has
    // ended.
    const auto client = files_.get_active_sftp(id).value();
    EXPECT_EQ(ask("sftp_close_session", id), "null");
    EXPECT_TRUE(server.logs("11: SFTP session closed"));
    EXPECT_EQ(client->stat("/").error().text, "The connection to the server was lost");
    const auto unknown = ": Not found: SFTP session " + id;
    EXPECT_EQ(ask("sftp_close_session", id), "Failed to close SFTP session" + unknown);
    EXPECT_EQ(ask("sftp_get_session_state", id), "Failed to get session state" + unknown);
    EXPECT_EQ(ask("sftp_set_current_directory", id, R"(,"path":"")"),
              "Failed to set current directory" + unknown);

    // Still its own home, not the folder that was set for the first session.
    EXPECT_EQ(ask("sftp_get_session_state", other), "/home/anna");
    EXPECT_TRUE(files_.get_active_sftp(other).value()->stat("/"));
}

// A script runs as the signed-in user until the session has an elevated backend, and through that
// backend from then on.
TEST_F(FileSessions, RunScriptsAsWhoTheyActAs) {
    const SshServer server;
    load_host("h", host_at(server.port()));
    const auto session = files_.get_session(opened("h").sessionId).value();
    EXPECT_EQ(SessionShell(*session).run("id -un", "who"), "anna");

    const auto other = files_.get_active_sftp(opened("h").sessionId).value();
    // /bin/false stands in for doas: it exits without running what it is given. The error below
    // thus proves that the script went through the elevation and didn't fall back to running as
    // anna. The client of another session poses as the elevated one, which makes it easy to
    // recognise in active_sftp().
    session->set_elevated(std::make_shared<ElevatedBackend>(
        ElevatedBackend{{{"/bin/false", SftpElevationMethod::Doas}}, other}));
    EXPECT_EQ(SessionShell(*session).root_kind(), SftpRootKind::Elevated);
    EXPECT_EQ(session->active_sftp(), other);
    EXPECT_EQ(SessionShell(*session).run("id -un", "who").error().display(),
              "IO error: Could not run the command as root: doas exited without running the command.");
}

// Each server or host breaks a different step: the route, the connection, the login, the channel,
// the request for the subsystem, and the start of the file server.
TEST_F(FileSessions, SayWhichStepFailed) {
    const SshServer server("KbdInteractiveAuthentication no");
    // The login still succeeds here, but no session channel can be opened after it.
    const SshServer without_channels("MaxSessions 0");
    // The request for the file server is accepted, but the forced command exits at once without a
    // word of SFTP.
    const SshServer without_program("ForceCommand true");
    const OddSshServer without_files("refuse={'subsystem'}");
    auto wrong_password = host_at(server.port());
    wrong_password.password = SecureString("wrong");
    auto without_route = host_at(server.port());
    without_route.jumpHostIds = {"gone"};
    const std::pair<hosts::DecryptedSshHost, std::string> cases[] = {
        {without_route, "A jump host of this host is not available here"},
        {host_at(free_port()), "Connection refused"},
        {wrong_password, "Authentication failed: Password authentication failed"},
        {host_at(without_channels.port()), "Failed to open SSH channel: "},
        {host_at(without_files.port()),
         "Failed to request SFTP subsystem: This host has no file server (SFTP)"},
        {host_at(without_program.port()),
         "Failed to create SFTP session: This host has no file server (SFTP)"},
    };
    int number = 0;
    for (const auto& [host, text] : cases) {
        const auto id = std::to_string(++number);
        load_host(id, host);
        // Only the beginning is compared, because some answers go on with details after the
        // expected text. An answer that is too short simply doesn't match.
        EXPECT_EQ(open(id).substr(0, not_connected.size() + text.size()), not_connected + text);
    }
    // A failed attempt must not leave its connection behind, even if the login had succeeded.
    for (const auto* left : {&server, &without_channels, &without_program})
        EXPECT_TRUE(comes_true([&] { return left->connections() == 0; }));

    EXPECT_EQ(open("none"), not_opened + "Not found: Host none");
    // From here on every new session is refused, and the refusal replaces the whole answer,
    // without the usual prefix.
    app_.state<ssh::UpdateGate>()->check = [](std::string_view what) {
        return Fail("No " + std::string(what));
    };
    // The host doesn't exist either, so this answer shows that the gate is asked before the host
    // is looked up.
    EXPECT_EQ(open("none"), "No SFTP session");
    // An attempt that continues a session passes the gate and gets as far as the missing host,
    // even though no session "lost" exists.
    EXPECT_EQ(open("none", R"(,"continues":"lost")"), not_opened + "Not found: Host none");
}

// The shell's own complaint is passed on behind the general message. Its wording belongs to bash,
// so the test checks no more than its beginning.
TEST_F(FileSessions, TellWhatAHostSaysOfItsMissingFileServer) {
    const SshServer server("", SshServer::dropbear);
    server.hide("/usr/lib/openssh/sftp-server");
    load_host("h", host_at(server.port()));
    const auto answer = open("h");
    EXPECT_TRUE(answer.contains("This host has no file server (SFTP): bash: ")) << answer;
}

TEST_F(FileSessions, TellWhatAStartUpFilePrintsBeforeTheFileServer) {
    // Both servers start the file server as a program through the user's shell, and bash reads
    // .bashrc on that occasion.
    const SshServer servers[] = {SshServer("Subsystem sftp /usr/lib/openssh/sftp-server"),
                                 SshServer("", SshServer::dropbear)};
    for (const auto& server : servers)
        for (const auto* text : {"Hi", "Welcome!", "Welcome to web1"}) {
            // An SFTP packet begins with four bytes of length. "Hi" and its line end are three
            // bytes, so the fourth comes from elsewhere, while "Welc" would be read as a length of
            // about 1.47 billion. Each of the texts must still be recognised and quoted without
            // its line end.
            server.as_root(fmt::format("echo 'echo \"{}\"' >/home/anna/.bashrc", text));
            load_host("h", host_at(server.port()));
            EXPECT_EQ(
                open("h"),
                fmt::format("{}Failed to create SFTP session: sftp-server did not start cleanly: the host "
                            "printed \"{}\" first. Something on the host (a shell start-up file or a PAM "
                            "module) writes to standard output.",
                            not_connected, text));
        }
}

TEST_F(FileSessions, AwaitALoginThatTakesLong) {
    const SshServer server("Subsystem sftp /usr/lib/openssh/sftp-server");
    // BASH_EXECUTION_STRING holds the command given to bash -c, so the delay applies to the file
    // server and not to other commands that run through this shell.
    server.as_root("echo '[[ $BASH_EXECUTION_STRING = *sftp-server ]] && sleep 11' >/home/anna/.bashrc");
    load_host("h", host_at(server.port()));
    EXPECT_EQ(opened("h").remoteHome, "/home/anna");
}

TEST_F(FileSessions, GoThroughJumpHostsAndLeaveTheirKeysParsed) {
    const SshServer servers[2];
    const std::string ids[] = {"jump", "target"};
    for (const int i : {0, 1}) {
        load_entry(ids[i] + "-key",
                   vault::SshKey{.private_key = SecureString(*read_file(servers[i].key_file()))});
        auto host = host_at(servers[i].port());
        host.authType = hosts::SshHostAuthType::public_key;
        host.sshKeyId = ids[i] + "-key";
        // Takes the ids before this one: none for "jump", which is reached directly, and "jump"
        // for "target".
        host.jumpHostIds.assign(ids, ids + i);
        load_host(ids[i], host);
    }
    std::string stages;
    const auto progress = app_.listen("ssh-jump-progress", [&](const std::string& payload) {
        const auto step = json::read<ssh::JumpProgress>(payload).value();
        stages += fmt::format("{} {} {}, ", step.connectionId, step.hostId, json::word_of(step.stage));
    });
    const auto info = opened("target");
    EXPECT_EQ(info.port, servers[1].port());
    // The target's own sign-in isn't announced as a stage, so the list ends with its key being
    // verified.
    EXPECT_EQ(stages, "c1 jump connecting, c1 jump verified, c1 jump signedIn, c1 target connecting, "
                      "c1 target verified, ");
    // After a successful opening the vault keeps the parsed keys of the whole route, the jump
    // host's included.
    for (const auto& id : ids)
        EXPECT_TRUE(vault_.lock()->get_parsed_key(id + "-key")) << id;

    EXPECT_EQ(ask("sftp_close_session", info.sessionId), "null");
    // Closing the session ends the connection to the jump host as well as the one to the target.
    for (const auto& server : servers)
        EXPECT_TRUE(server.logs("Received disconnect"));

    // The target's refusal names the target.
    load_entry("i", vault::Identity{.username = "anna", .password = SecureString("wrong")});
    // The other identity replaces the target's login alone. The jump host still signs in with its
    // key, or else the refusal would name the jump host's port.
    const auto refused = open("target", R"(,"overrideIdentityId":"i")");
    EXPECT_TRUE(refused.contains(fmt::format("anna@127.0.0.1:{}", servers[1].port()))) << refused;
    EXPECT_TRUE(refused.ends_with("Authentication failed: Password authentication failed")) << refused;
}

// An address can be edited, and a jump host added, while the machine stays the same. This one has two keys,
// and first shows the other one to whoever doesn't know it.
TEST_F(FileSessions, TellWhetherTheyGoOnOnAnotherMachine) {
    const TemporaryFolder keys;
    const auto key_file = (keys / "rsa").string();
    output_of("ssh-keygen -q -t rsa -N '' -C '' -f " + key_file);
    const SshServer server("HostKey " + key_file), other, gates[2];
    int questions = 0;
    // Counts the questions but answers them as usual, so that every opening can go on.
    on_question_ = [&] {
        ++questions;
        answer_question();
    };
    // Overwrites both hosts under the same ids. For the session store it stays the host "h", while
    // its address, its route and the fingerprint it remembers change.
    const auto lead_to = [&](const SshServer& target, const SshServer& gate,
                             const std::optional<std::string>& fingerprint = {}) {
        load_host("jump", host_at(gate.port()));
        auto host = host_at(target.port());
        host.serverFingerprint = fingerprint;
        host.jumpHostIds = {"jump"};
        load_host("h", host);
    };
    lead_to(server, gates[0], ssh::inspect_presented_key(*read_file(key_file + ".pub")).value().fingerprint);
    const auto first = opened("h");
    // Without a session to continue there is nothing to compare with, so the field is left out
    // rather than false.
    EXPECT_EQ(first.isOtherMachine, std::nullopt);
    // The jump host and the target are both new, which makes two questions. The next route adds
    // one for its new jump host, the last one adds one for the new target: 2, 3, 4.
    EXPECT_EQ(questions, 2);
    const auto continues = fmt::format(R"(,"continues":"{}")", first.sessionId);
    lead_to(server, gates[1]);
    EXPECT_EQ(opened("h", continues).isOtherMachine, std::optional(false));
    EXPECT_EQ(questions, 3) << "only the jump host is new";
    lead_to(other, gates[1]);
    EXPECT_EQ(opened("h", continues).isOtherMachine, std::optional(true));
    EXPECT_EQ(questions, 4);
    // A session that isn't known can't be compared, so the answer is neither yes nor no.
    EXPECT_EQ(opened("h", R"(,"continues":"closed")").isOtherMachine, std::nullopt);
}

TEST_F(FileSessions, CanBeCancelledWhileTheRouteOpens) {
    const SshServer jump_host;
    // Accepts connections at the TCP level but never says a word of SSH, so the attempt hangs at
    // the target until it is cancelled.
    const auto silent = listen_on_loopback();
    load_host("jump", host_at(jump_host.port()));
    auto host = host_at(port_of(silent.get()));
    host.jumpHostIds = {"jump"};
    load_host("h", host);
    // Declared outside the task so that the accepted socket stays open while the attempt waits. If
    // it closed with the task, the attempt could fail by itself instead of being cancelled.
    Descriptor peer;
    tasks::Task canceller([&](const std::stop_token&) {
        // Returns once the connection has come through the jump host, which is the proof that the
        // route is partly open when the cancelling begins.
        peer = Descriptor(accept(silent.get(), nullptr, nullptr));
        EXPECT_EQ(call("ssh_cancel_connection", R"({"connectionId":"c1"})"), "null");
    });
    EXPECT_EQ(open("h"), cancelled);
    canceller.wait();
    EXPECT_TRUE(comes_true([&] { return jump_host.connections() == 0; }));
}

// The target hangs at the gate, which is never passed here, so nothing but the cancelling or the
// change of account can end the attempt.
TEST_F(FileSessions, EndWhileTheTargetKeepsThemWaiting) {
    const SshServer jump_host;
    const auto cancel = [&] { EXPECT_TRUE(attempts_.cancel_connection("c1")); };
    // Makes the server wait inside the login: it has no file of keys to consult and must ask the
    // command, which blocks.
    const auto signing_in = [](const std::string& wait) {
        return "AuthorizedKeysFile none\nAuthorizedKeysCommandUser anna\nAuthorizedKeysCommand /bin/sh -c '" +
               wait + "'";
    };
    // Makes the server wait after the login, when the file server should start.
    const auto starting = [](const std::string& wait) { return "ForceCommand " + wait; };

    const struct {
        std::function<std::string(const std::string&)> config;
        std::function<void()> end;
        std::string answer;
    } cases[] = {
        {signing_in, cancel, cancelled},
        {starting, cancel, cancelled},
        {signing_in, [&] { sign_in("u2"); }, discarded},
    };

    for (const auto& [config, end, answer] : cases) {
        const Gate gate;
        const SshServer server(config(gate.command()));
        // Loaded again in each round, since every server comes with its own key.
        load_entry("key", vault::SshKey{.private_key = SecureString(*read_file(server.key_file()))});
        auto host = host_at(server.port());
        host.authType = hosts::SshHostAuthType::public_key;
        host.sshKeyId = "key";
        host.jumpHostIds = {"jump"};
        load_host("jump", host_at(jump_host.port()));
        load_host("h", host);
        const tasks::Task canceller([&](const std::stop_token&) {
            // Ending the attempt before the server has reached the gate would test an earlier step
            // than the one meant.
            EXPECT_TRUE(gate.is_reached());
            end();
        });
        EXPECT_EQ(open("h"), answer);
        // An attempt that was ended leaves no parsed key, not even in the second case, where the
        // login itself had succeeded.
        EXPECT_FALSE(vault_.lock()->get_parsed_key("key"));
        EXPECT_TRUE(comes_true([&] { return jump_host.connections() == 0; }));
    }
}

TEST_F(FileSessions, GoWithTheirAccount) {
    const SshServer server;
    load_host("h", host_at(server.port()));
    const auto id = opened("h").sessionId;
    sign_in("u2");
    // The sessions are gone as soon as the change of account returns, so no waiting is needed
    // here.
    EXPECT_FALSE(files_.get_session(id));
    EXPECT_TRUE(server.logs("11: Account switched"));
    load_host("h", host_at(server.port()));
    EXPECT_TRUE(files_.get_session(opened("h").sessionId));
}

TEST_F(FileSessions, AreNotStoredForTheNextAccount) {
    // While the host is asked who signed in, which nothing cancels.
    const Gate gate;
    const TemporaryFolder tools;
    output_of(fmt::format("cd {} && echo '{}' >id && chmod 755 . id", tools.path().string(), gate.command()));
    const SshServer server(fmt::format("SetEnv PATH={}:/usr/bin:/bin", tools.path().string()));
    load_host("h", host_at(server.port()));
    // The order matters: the account changes while the script id still blocks, and the gate opens
    // afterwards. The opening thus runs to its end under an account that it wasn't begun for.
    // Without pass() it would go on waiting.
    const tasks::Task change([&](const std::stop_token&) {
        ASSERT_TRUE(gate.is_reached());
        sign_in("u2");
        gate.pass();
    });
    EXPECT_EQ(open("h"), discarded);
    EXPECT_TRUE(server.logs("11: Account switched"));
    // Asks with the epoch of the new account, which must not have inherited the session.
    EXPECT_TRUE(files_.close_all_for_owner(sessions_.owner_epoch()).empty());
}

TEST_F(FileSessions, AreNotKeptForAPageThatIsGone) {
    const SshServer server;
    load_host("h", host_at(server.port()));
    const auto page = std::make_shared<shell::WindowLink>();
    page->outbox = std::make_shared<shell::Outbox>([] {});
    page->outbox->begin_load(1);
    // Ties the window to the first load of the page. Any later load makes it a window of a page
    // that is gone.
    window_ = shell::Window(page, 1);
    // The page is loaded anew while the question is open, and the answer still comes. The opening
    // therefore succeeds at the server and finds its page missing at the end.
    on_question_ = [&] {
        page->outbox->begin_load(2);
        answer_question();
    };
    EXPECT_EQ(open("h"), cancelled);
    // The session had been opened by then, so it has to be closed at the server too, not merely
    // dropped.
    EXPECT_TRUE(server.logs("11: SFTP session closed"));
    EXPECT_TRUE(files_.close_all_for_owner(sessions_.owner_epoch()).empty());
}

TEST_F(FileSessions, AnnounceTheirLossToWhoeverAsksNothing) {
    SshServer server;
    load_host("h", host_at(server.port()));
    // Locked because the test looks at the list while an announcement may be arriving.
    Guarded<std::vector<std::string>> lost{Rank::log};
    const auto losses = app_.listen("sftp-session-lost",
                                    [&](const std::string& payload) { lost.lock()->push_back(payload); });
    // Closed on purpose before the server dies, so it must not be announced. The list below holds
    // the other id alone, in quotes because the payload is JSON.
    const auto closed = opened("h").sessionId;
    const auto left_open = opened("h").sessionId;
    ASSERT_EQ(ask("sftp_close_session", closed), "null");
    server.kill();
    EXPECT_TRUE(comes_true([&] { return !lost.lock()->empty(); }));
    EXPECT_EQ(*lost.lock(), std::vector{"\"" + left_open + "\""});
}

TEST_F(FileSessions, WakeWhoWaitsAndLeaveNothingBehind) {
    const SshServer server;
    load_host("h", host_at(server.port()));
    ASSERT_EQ(ask("sftp_close_session", opened("h").sessionId), "null"); // what is made once is there now
    const auto descriptors = count_in("/proc/self/fd");
    // Idle threads stay a while and are used again, so only one that is lost every time makes so many.
    const auto rounds = count_in("/proc/self/task") + 12;

    for (int round = 0; round < rounds; ++round) {
        const auto id = opened("h").sessionId;
        const auto session = files_.get_session(id).value();
        // The server answers nothing more once it opens a pipe.
        ASSERT_TRUE(SessionShell(*session).run("test -p pipe || mkfifo pipe", "pipe"));
        // Long enough that the waiting call can't end by its own timeout. What wakes it must be
        // the closing of the session.
        session->sftp->set_timeout(1h);
        tasks::Event has_begun;
        const tasks::Task waiting([&](const std::stop_token&) {
            // Set just before the call, so the closing may come shortly before or after the
            // request. Both must end as a lost connection.
            has_begun.set();
            EXPECT_EQ(session->sftp->open("pipe", OpenMode::read).error().kind, SftpError::Kind::lost);
        });
        has_begun.wait();
        EXPECT_EQ(ask("sftp_close_session", id), "null");
    }
    EXPECT_LT(count_in("/proc/self/task"), rounds);
    EXPECT_TRUE(comes_true([&] { return count_in("/proc/self/fd") <= descriptors; }));
}

} // namespace
} // namespace velith::sftp::test
