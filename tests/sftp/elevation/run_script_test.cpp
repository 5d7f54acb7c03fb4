/*
 * These tests run scripts over SSH on a real server, as the signed-in account or through a shell
 * script that plays sudo and doas. The fixture keeps that script in a temporary folder which both
 * sides can reach, so a test steers it by placing files there and reads back what was typed into
 * it. Further tests use servers that run no shell or drop the connection. Most waits are given
 * limits of an hour, so a failure that comes by timeout shows up as a hang.
 */
#include "sftp/elevation/probe.h"
#include "sftp/elevation/pump.h"
#include "sftp/elevation/shell_script.h"
#include "ssh/connection/peer.h"
#include "support/odd_ssh_server.h"

#include <filesystem>

namespace velith::sftp::elevation {
namespace {

using namespace std::chrono_literals;
using namespace ssh::test;
using Kind = ElevationError::Kind;
using enum SftpElevationMethod;

// With these a wait that shouldn't be there ends no test well.
constexpr ScriptLimits patient{1024, 1h, 1h};

// It lets the program run without a password while there is a file "free".
constexpr char tool_script[] = R"sh(#!/bin/sh
cd "$(dirname "$0")"
if [ "$1 $2" = "-n --" ]; then
    [ -e free ] || { echo 'a password is required' >&2; exit 1; }
    shift 2
elif [ "$1 $2 $4" = "-S -p --" ]; then
    until [ -e free ] || [ "$typed" = "it's me" ]; do
        printf %s "$3" >&2
        read -r typed || exit 1
        echo "$typed" >>typed
    done
    shift 4
fi
ACTS_AS=root exec "$@"
)sh";

class Scripts : public testing::Test {
  protected:
    // The tool's name has a space in it, so a command line that doesn't quote the path can't start
    // it. Called with -n it fails unless "free" exists; with -S it prints the given prompt until
    // the right password comes, noting each line it reads in "typed".
    Scripts() { put("the tool", tool_script); }

    // Opening up the whole folder makes the tool executable and lets it write "typed" whichever
    // account it runs as. A failed ASSERT_TRUE leaves this method alone, not the test that called
    // it.
    void put(const std::string& name, const std::string& content) const {
        ASSERT_TRUE(replace_file(folder_ / name, content));
        output_of("chmod -R 777 " + folder_.path().string());
    }

    bool appears(const std::string& name) const {
        // 3000 tries 10 ms apart give a file about half a minute to turn up.
        for (int i = 0; i < 3000; ++i, tasks::wait_for({}, 10ms))
            if (std::filesystem::exists(folder_ / name))
                return true;
        return false;
    }

    RootAccess root(SftpElevationMethod method, const char* password = nullptr) const {
        return {{folder_ / "the tool", method},
                password ? std::optional(SecureString(password)) : std::nullopt};
    }

    // What it printed, or why it didn't run.
    std::string run(const std::string& script, const std::optional<RootAccess>& root = {}) const {
        // A null root runs the script as the signed-in account. The last argument is the name that
        // messages give the script, as in "while running delete".
        const auto output = run_shell_script(*connection_, root ? &*root : nullptr, script, "delete");
        return output ? *output : "failed: " + elevation_message(output.error());
    }

    TemporaryFolder folder_;
    SshServer server_;
    // The connection signs in to server_, so it must be declared after it; it is then also dropped
    // first.
    std::shared_ptr<ssh::SshConnection> connection_ = sign_in(server_);
};

TEST_F(Scripts, GiveWhatTheyPrintAndTheirStatus) {
    // From here on the login shell may print a greeting and noise of its own, none of which may
    // turn up in a script's output.
    ASSERT_EQ(run("echo 'echo Welcome; echo noise >&2' >.bashrc"), "");
    // A script that fails is explained by what it printed, or by a general message if it was
    // silent. The bare cat ends only if its input does. The last script is 3 MB long, far more
    // than Linux takes as a single argument, so it can't travel on a command line.
    const std::pair<std::string, std::string> cases[] = {
        {"echo ' a'; echo b >&2; printf '\\377\\n\\n'", "a\nb\n\uFFFD"},
        {"echo $LC_MESSAGES # and a comment", "C"},
        {"echo 'It is gone'; exit 2", "failed: It is gone"},
        {"exit 1", "failed: Remote command failed while running delete."},
        {"cat; exit 0", ""},
        {"kill -9 $$",
         "failed: An internal error occurred: Missing remote exit marker while running delete."},
        {"#" + std::string(3'000'000, 'x') + "\necho whole", "whole"},
    };
    for (const auto& [script, output] : cases)
        EXPECT_EQ(run(script), output) << script.substr(0, 60);
}

TEST_F(Scripts, GetThePasswordOnlyAtThePromptAndOnce) {
    // The cat would print whatever is left on the input, so an output of "root" alone shows that
    // no password leaked through to the script.
    const std::string script = "echo $ACTS_AS; cat";
    const std::string not_run = "failed: Could not run the command as root: ";
    EXPECT_EQ(run(script, root(Sudo, "it's me")), "root");
    EXPECT_EQ(run(script, root(Sudo, "wrong")),
              "failed: sudo no longer accepts the password this session was "
              "elevated with. Drop root and elevate again.");
    EXPECT_EQ(run(script, root(Sudo, "a\nb")),
              not_run + "The password contains a line break, which sudo cannot read.");
    EXPECT_EQ(run(script, root(Sudo)), "failed: sudo needs your password. Drop root and elevate again.");
    EXPECT_EQ(run(script, root(Doas, "it's me")), not_run + "doas refused: a password is required");
    // From now on the tool asks for nothing, so the password offered in one of these rounds must
    // stay unsent.
    put("free", "");
    for (const auto& access : {root(Sudo), root(Sudo, "not asked for"), root(Doas)})
        EXPECT_EQ(run(script, access), "root");
    // The file proves what was really sent. "wrong" stands there once although the tool prompts
    // again after it, and the password with a line break was turned down before it got this far.
    EXPECT_EQ(read_file(folder_ / "typed"), "it's me\nwrong\n");
}

TEST_F(Scripts, AreStoppedAtTheirLimits) {
    // Exactly 1024 bytes still fit the limit, while yes runs past it.
    EXPECT_EQ(run_script(*connection_, nullptr, "head -c 1024 /dev/zero", patient).value().size(), 1024);
    EXPECT_EQ(run_script(*connection_, nullptr, "yes", patient).error(),
              (ElevationError{.kind = Kind::OutputTooLarge, .limit = 1024}));
    // The second limit is for the script itself and is reported in seconds. The third, tried
    // below, is for a tool that never gets as far as starting the script.
    EXPECT_EQ(run_script(*connection_, nullptr, "sleep 1000", {1024, 1s, 1h}).error(),
              (ElevationError{.kind = Kind::ScriptTimedOut, .limit = 1}));

    // One that never stops printing runs out of time too.
    put("the tool", "#!/bin/sh\nyes");
    const auto access = root(Doas);
    EXPECT_EQ(run_script(*connection_, &access, "true", {1024, 1h, 500ms}).error(),
              ElevationError(Kind::TimedOut, "", "doas"));
    // Stopping a script must leave the connection usable for the next one.
    EXPECT_EQ(run("echo still here"), "still here");
}

TEST_F(Scripts, AreInterruptedWhenTheyAreGivenUp) {
    for (int i = 0; i < 10; ++i) {
        const auto name = "interrupted" + std::to_string(i);
        // Once it has printed too much, the script goes silent and loops, so losing its output
        // can't end it; the file appears only if the interrupt arrives. A shell runs its trap when
        // the command in the foreground ends, which the short sleeps allow within about a second.
        const auto script =
            fmt::format("trap 'touch {}; exit' INT; head -c 2000 /dev/zero; exec >/dev/null 2>&1; "
                        "while :; do sleep 1; done",
                        std::string(folder_ / name));
        EXPECT_EQ(run_script(*connection_, nullptr, script, patient).error().kind, Kind::OutputTooLarge);
        ASSERT_TRUE(appears(name));
    }
}

TEST_F(Scripts, HaveTheirExitSeenAfterTheEndOfTheirOutput) {
    // Both commands close their output a tenth of a second before they end, so the end of output
    // comes well ahead of the exit. A process killed by a signal has no exit status, yet must
    // count as exited.
    const std::pair<std::string, std::optional<std::uint32_t>> cases[] = {{"exit 7", 7}, {"kill -9 $$", {}}};
    for (const auto& [ending, status] : cases) {
        const auto channel =
            open_exec(*connection_, "sh -c 'exec >&- 2>&-; sleep 0.1; " + ending + "'").value();
        Collect output("MARK", 0);
        Pump pump(*channel, output);
        pump.run({});
        EXPECT_TRUE(pump.has_ended() && pump.observed().exited);
        EXPECT_EQ(pump.observed().exit_status, status);
    }
}

TEST_F(Scripts, FindTheHostsToolsAndFileServer) {
    put("doas", "");
    // With PATH narrowed to the test's folder, the empty "doas" is the one to be found, made
    // executable by put. The file server lies outside that PATH and must be found all the same.
    const auto script = "PATH=" + folder_.path().string() + "\n" + probe_script();
    const auto probe = parse_probe(run_script(*connection_, nullptr, script, probe_limits).value());
    EXPECT_EQ(probe.doas, std::string(folder_ / "doas"));
    EXPECT_EQ(probe.sftp_server, "/usr/lib/openssh/sftp-server");
}

TEST(HostsWithoutAShell, FailWithoutAWait) {
    const auto failure = [](ssh::SshConnection& connection) {
        return run_script(connection, nullptr, "id -u", patient).error().user_message();
    };
    // A forced command runs in place of the one asked for, so the script never starts. With
    // MaxSessions 0 not even a channel opens.
    const std::pair<std::string, std::string> cases[] = {
        {"ForceCommand internal-sftp", "The remote shell did not run the command"},
        {"ForceCommand /usr/lib/openssh/sftp-server", "The remote shell did not run the command"},
        {"ForceCommand echo Go away >&2", "The remote shell did not run the command: Go away"},
        {"MaxSessions 0", "Failed to open an SSH channel: "},
    };
    // Only the beginning is compared, so the details that follow may vary. The temporary server
    // lives until the end of the whole expression, long enough for the call.
    for (const auto& [config, text] : cases)
        EXPECT_EQ(failure(*sign_in(SshServer(config))).substr(0, text.size()), text) << config;

    // This server lets the client sign in but refuses the request to run a command, a step later
    // than a refused channel.
    const OddSshServer server("refuse={'exec'}");
    const auto connection = connect(server.port());
    ASSERT_TRUE(connection->sign_in_with_password(SecureString("secret"), {}));
    EXPECT_TRUE(failure(*connection).starts_with("Failed to run a remote command: "));
}

TEST(ScriptsOnALostConnection, AreNotBlamedOnTheShell) {
    // The server waits for one byte of input and then drops the whole connection, so the loss
    // falls in the middle of the run. It must be reported as a lost connection and not as a shell
    // that ran nothing.
    const OddSshServer server("ending = lambda channel: (channel.recv(1), channel.transport.close())");
    const auto connection = connect(server.port());
    ASSERT_TRUE(connection->sign_in_with_password(SecureString("secret"), {}));
    EXPECT_EQ(run_script(*connection, nullptr, "id -u", patient).error(), connection_lost());
}

} // namespace
} // namespace velith::sftp::elevation
