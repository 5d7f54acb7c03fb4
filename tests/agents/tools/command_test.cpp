/*
 * Runs commands for agents on real SSH servers and checks the text they get back, the activity log
 * and what happened on the server. A call runs in the background as a future while the test plays
 * the window: it takes the question or the request to prepare a host, replies, and then collects
 * the result. Texts that begin with "!" are errors. The number of prepare events tells how many
 * connections were made, since a command on an open one raises none. Where time matters, the tests
 * move clock_ instead of waiting.
 */
#include "agents/shared_server.h"
#include "support/odd_ssh_server.h"

namespace velith::agents {
namespace {

using namespace support;
using Commands = SharedServer;

TEST_F(Commands, TellHowTheyEnded) {
    EXPECT_EQ(run("echo a; echo b"), "exit_code: 0\nstdout:\na\nb\nstderr: (empty)\n");
    // Octal 377 is the byte 0xFF, which is never valid UTF-8 and so becomes U+FFFD. A newline is
    // added because the output does not end in one.
    EXPECT_EQ(run("printf '\\377' >&2; exit 3"), "exit_code: 3\nstdout: (empty)\nstderr:\n\uFFFD\n");
    EXPECT_EQ(last_entry(), "command allowed");
    EXPECT_EQ(*activity().back().exitCode, 3);
    // $$ is the shell that runs the command, so the command itself dies of the signal and has no
    // exit code.
    EXPECT_EQ(run("kill $$"), "exit_signal: TERM\nstdout: (empty)\nstderr: (empty)\n");
    EXPECT_TRUE(run("kill -USR2 $$").starts_with("exit_signal: Custom(\"USR2\")\n"));
    // The first sleep gives "begun" time to arrive before the connection dies; the second keeps
    // the shell from ending normally first.
    EXPECT_EQ(run("echo begun; sleep 1; kill -KILL $PPID; sleep 9"), // its sshd, and so the connection
              "exit_code: unknown\nconnection_lost: the connection ended while this ran; output may be "
              "missing, and the command may not have finished\nstdout:\nbegun\nstderr: (empty)\n");
    EXPECT_EQ(last_entry(), "command allowed: Connection lost");
    // Of long output, the first and last 32,768 bytes are kept: 100,000 - 2 * 32,768 = 34,464 are
    // left out.
    const std::string half(32'768, 'x');
    EXPECT_TRUE(run("head -c 100000 /dev/zero | tr '\\0' x") ==
                "exit_code: 0\nstdout:\n" + half + "\n…\n" + half +
                    "\n(34464 bytes of stdout were left out in the middle)\nstderr: (empty)\n");
    // One connection for the commands up to the lost one, and one for those after it.
    EXPECT_EQ(take_all(prepare_host_event), 2u);
}

TEST_F(Commands, AreEndedWhenTheirTimeIsOver) {
    const std::string stopped = "exit_code: unknown\ntimed_out: stopped waiting after 1 seconds; velith "
                                "asked the server to end the command\n";
    // A timeout of 0 is raised to one second, as the text in "stopped" shows.
    EXPECT_EQ(
        use(agent_, "run_command", {{"server", "web"}, {"command", "sleep 1000"}, {"timeout_seconds", 0}}),
        stopped + "stdout: (empty)\nstderr: (empty)\n");
    EXPECT_EQ(last_entry(), "command allowed: Timed out");
    // This one never stops printing, so the time has to run out even while output keeps coming.
    EXPECT_TRUE(use(agent_, "run_command", {{"server", "web"}, {"command", "yes"}, {"timeout_seconds", 1}})
                    .starts_with(stopped));
    // The answer does not wait for the command's end, so the processes may live a little longer.
    EXPECT_TRUE(comes_true([&] { return server_.processes("sleep|yes") == 0; }));
}

TEST_F(Commands, RunAsTheUserReadThem) {
    share("web", "allowlist");
    // The blanks around the command are dropped, even the no-break space, which a shell would take
    // for part of the program's name. Blanks inside stay. The zero-width space is spelled out in
    // the question but reaches the server unchanged.
    auto running = start("\u00A0printf  %s a\u200Bb\n");
    auto asked = question();
    EXPECT_EQ(member(asked, "detail"), "printf  %s a⟨U+200B⟩b");
    EXPECT_EQ(member(asked, "rule"), "absent");
    answer(asked, "once");
    EXPECT_EQ(running.get(), "exit_code: 0\nstdout:\na\u200Bb\nstderr: (empty)\n");
    EXPECT_EQ(activity().back().detail, member(asked, "detail"));
    EXPECT_EQ(last_entry(), "command approved");

    // The rule made from "touch  x" also covers "touch x": the words are compared, not the blanks
    // between them. The second run is therefore "allowed", not "approved".
    running = start("touch  x");
    answer(question(), "always");
    EXPECT_EQ(running.get(), nothing_printed);
    EXPECT_EQ(run("touch x"), nothing_printed);
    EXPECT_EQ(last_entry(), "command allowed");
}

TEST_F(Commands, ReachOnlyServersThatNeedNoQuestion) {
    // DEBUG1 makes the server log each "userauth-request", whose absence is checked below.
    const SshServer unknown("LogLevel DEBUG1");
    const OddSshServer appliance("refuse = {'exec', 'subsystem'}\n");
    load("unknown", unknown.port());
    load("appliance", appliance.port());
    // Needs no trust() of its own: it is the machine of "web", whose key was accepted in SetUp.
    load("wrong", server_.port(), {}, {}, "wrong");
    load_entry("k", vault::SshKey{.key_type = "sk-ed25519", .key_handle = "handle"});
    // Uses the port of "unknown", so that server's log would show an attempt to reach it.
    load_host("touch", {.name = "touch",
                        .host = "127.0.0.1",
                        .port = static_cast<std::uint16_t>(unknown.port()),
                        .username = "anna",
                        .authType = hosts::SshHostAuthType::fido2_key,
                        .fido2KeyId = "k"});
    load("behind", server_.port(), {"touch"});
    // The key must be known and the login succeed, or the refused channels would never be reached.
    trust("appliance");
    for (const auto* id : {"unknown", "appliance", "wrong", "behind"})
        share(id);
    // The touch is needed at the jump host, not at "behind" itself, and this is found before
    // anything connects. It has to be checked before the run on "unknown", which does leave a
    // connection in the same log.
    EXPECT_EQ(
        run("id", "behind"),
        R"(!"behind" signs in with a FIDO2 security key, which needs a touch. Use open_terminal for it.)");
    EXPECT_FALSE(unknown.log().contains("Connection from"));
    const auto refused = run("id", "unknown");
    EXPECT_TRUE(
        refused.starts_with("!Failed to connect: ") &&
        refused.ends_with(
            R"(velith has not seen the host key of "unknown" yet. Connect to it once in velith, then try again.)"))
        << refused;
    // The connection was given up at the host key, before any attempt to sign in, so the password
    // was not sent.
    EXPECT_FALSE(unknown.log().contains("userauth-request"));
    EXPECT_TRUE(run("id", "wrong").starts_with("!Failed to connect: Authentication failed: "));
    EXPECT_TRUE(run("id", "appliance").starts_with("!Could not start the command: "));
    EXPECT_EQ(use(agent_, "list_directory", {{"server", "appliance"}}),
              "!Could not start SFTP: This host has no file server (SFTP)");
}

TEST_F(Commands, KeepTheirConnectionUntilItIsIdle) {
    auto running = start_held("long");
    // However long a command runs, housekeeping leaves its connection alone.
    clock_.move_by(1h);
    runtime_.keep_house();
    at_home("touch long.end");
    EXPECT_EQ(running.get(), nothing_printed);
    // One second short of idle for ten minutes, so the next command finds the connection open and,
    // by using it, starts the count again.
    clock_.move_by(599s);
    runtime_.keep_house();
    EXPECT_EQ(run("true"), nothing_printed);
    EXPECT_EQ(take_all(prepare_host_event), 1u);
    // Now the full ten minutes have passed since the last command, and housekeeping hangs up. The
    // command after that connects anew.
    clock_.move_by(600s);
    runtime_.keep_house();
    EXPECT_TRUE(hangs_up(1));
    EXPECT_EQ(run("true"), nothing_printed);
}

TEST_F(Commands, ConnectAnewWhereTheServerOpensNoChannel) {
    const std::function<std::string()> calls[] = {
        [&] { return run("true"); },
        [&] { return use(agent_, "list_directory", {{"server", "web"}}); },
    };
    for (const auto& call : calls) {
        EXPECT_EQ(run("true"), nothing_printed);
        // Taken after a first command, since there must be a connection to change. The short
        // timeout spares the test a long wait.
        runtime_.connections.reusable("web", agent_.owner_epoch)->channel_timeout = 1s;
        // Stopped processes keep the connection open but answer nothing. Those of root go on, so
        // the server can still take a new connection.
        at_home("pkill -STOP --ns $$ --nslist mnt -u anna sshd"); // as after a change of network
        // The call that meets the dead connection fails and is not repeated by itself. It does
        // give the connection up, so the next call succeeds.
        EXPECT_EQ(call(), "!Could not open a channel: The connection timed out");
        EXPECT_FALSE(call().starts_with("!"));
    }
}

TEST_F(Commands, ThroughATeamConnectAnewAfterFiveMinutes) {
    // "web" belongs to no team itself; having a team's host on its way is enough.
    load("gate", server_.port(), {}, "t");
    load("web", server_.port(), {"gate"});
    auto first = start_held("first");
    clock_.sleep_for(300s);
    // After 300 seconds the first connection takes no new commands, though its own is still
    // running. This one opens the second, and the first closes once "first" has ended.
    auto second = start_held("second");
    EXPECT_EQ(take_all(prepare_host_event), 2u);
    at_home("touch first.end");
    EXPECT_EQ(first.get(), nothing_printed);
    EXPECT_TRUE(hangs_up(1));

    // One that is only waiting for its last command is no way around a change.
    clock_.sleep_for(300s);
    // The second connection is too old by now, so this command opens a third.
    EXPECT_EQ(run("true"), nothing_printed);
    // Without the limits the host is no longer shared. That ends "second" in the middle and closes
    // both remaining connections, which makes three with the first.
    call("agents_set_host_share", {{"hostId", "web"}});
    EXPECT_TRUE(second.get().starts_with("exit_code: unknown"));
    EXPECT_TRUE(hangs_up(3));
}

TEST_F(Commands, LoseALoginThatTheUserHadChosenForNow) {
    load_entry("typed",
               vault::Identity{.label = "T", .username = "root", .password = SecureString("secret")});
    EXPECT_TRUE(connect("web", "once", R"(,"overrideIdentityId":"typed")").starts_with("{"));
    *prepares_ = false;
    // Plays the window: it answers the request to prepare the host by naming the identity "typed".
    const auto run_as_typed = [&] {
        auto running = start("id -un");
        reply(next(prepare_host_event), json::Object{{"overrideIdentityId", "typed"}});
        return running.get();
    };
    // Not typed for agents, but loaded in place of what the window had chosen for them.
    EXPECT_EQ(run_as_typed(), "!" + std::string(ssh::destination_changed));
    // Records that the user chose this login for "web". The same reply, refused a moment ago, is
    // now accepted.
    vault_.lock()->keep_login({"web", true, "", "typed", "root"}, {});
    EXPECT_TRUE(run_as_typed().contains("root"));
    // After five minutes the connection as root is not used again. The window now names no
    // identity, so the host's own "anna" signs in.
    clock_.sleep_for(300s);
    auto running = start("id -un");
    reply(next(prepare_host_event));
    EXPECT_TRUE(running.get().contains("anna"));
}

TEST_F(Commands, FollowTheirHostWhenItIsEdited) {
    auto running = start_held("first");
    // The wrong password does no harm here, as the open connection still leads to the right place
    // and no new login is needed.
    load("web", server_.port(), {}, {}, "wrong"); // the same machine and account
    EXPECT_EQ(run("true"), nothing_printed);

    const SshServer other;
    load("web", other.port());
    trust("web");
    // Succeeds on the other machine, while exists() looks on the first one and finds nothing.
    EXPECT_EQ(run("touch ran"), nothing_printed);
    EXPECT_FALSE(exists("ran"));
    // The command begun before the edit may finish where it runs; then its connection is closed.
    at_home("touch first.end");
    EXPECT_EQ(running.get(), nothing_printed);
    EXPECT_TRUE(hangs_up(1));
}

TEST_F(Commands, RunOnlyWhereTheQuestionSaidTheyWould) {
    const SshServer other;
    const auto identity = [&](const char* username) {
        load_entry("i",
                   vault::Identity{.label = "I", .username = username, .password = SecureString("secret")});
    };
    identity("anna");
    load("gate", server_.port());
    const auto load_web = [&](std::vector<std::string> jump_hosts) {
        load_host("web", {.name = "web",
                          .host = "127.0.0.1",
                          .port = static_cast<std::uint16_t>(server_.port()),
                          .authType = hosts::SshHostAuthType::identity,
                          .identityId = "i",
                          .jumpHostIds = std::move(jump_hosts)});
    };
    // Each changes where or as whom "touch ran" would run, while the address shown in the question
    // stays what the user read.
    const std::function<void()> changes[] = {
        [&] { load("gate", other.port()); }, // the same address means another machine behind another gate
        [&] { load_web({}); },
        [&] { identity("root"); },
        [&] { hosts_.lock()->unload_host("web"); },
    };
    for (const bool has_connection : {false, true})
        for (const auto& change : changes) {
            SCOPED_TRACE(fmt::format("change {}, {}", &change - changes, has_connection));
            identity("anna");
            load("gate", server_.port());
            load_web({"gate"});
            // The rule lets "true" run without a question, which opens the connection below, while
            // "touch ran" still has to ask.
            share("web", "allowlist", "none", {{"rules", json::Array{"true"}}});
            // load_web() does not confirm the edit, as load() does.
            confirm();
            if (has_connection)
                EXPECT_EQ(run("true"), nothing_printed);
            auto running = start("touch ran");
            const auto asked = question();
            EXPECT_EQ(
                json::write(*asked.find("address")),
                fmt::format(R"({{"hostname":"127.0.0.1","port":{},"username":"anna"}})", server_.port()));
            // The order matters: the question is already shown, and the answer comes after the
            // change. The first change even confirms the edit through load(), and an open
            // connection to the old destination does not help either.
            change();
            answer(asked, "always");
            EXPECT_EQ(running.get(), "!" + std::string(ssh::destination_changed));
            EXPECT_EQ(last_entry(), "command refused: " + std::string(ssh::destination_changed));
            // "always" was answered, but a command that was refused leaves no rule behind.
            EXPECT_EQ(state().hosts.at("web").rules.value, std::vector<std::string>{"true"});
        }
    EXPECT_FALSE(exists("ran"));
}

TEST_F(Commands, OfManyAgentsShareOneConnectionToEachServer) {
    const SshServer other;
    load("db", other.port());
    trust("db");
    share("db");
    std::vector<std::jthread> agents;
    // The agent is made here, on the test's thread, when the capture is initialized. Its number
    // names its file, so agents do not overwrite one another.
    for (int i = 0; i < 10; ++i)
        agents.emplace_back([this, agent = new_agent(), name = std::to_string(i)] {
            for (const std::string server : {"web", "db", "web", "db"}) {
                EXPECT_EQ(use(agent, "write_file", {{"server", server}, {"path", name}, {"content", name}}),
                          "Wrote 1 bytes to " + name + ".");
                EXPECT_EQ(use(agent, "run_command", {{"server", server}, {"command", "cat " + name}}),
                          "exit_code: 0\nstdout:\n" + name + "\nstderr: (empty)\n");
                // Housekeeping and reading the state run in between on all ten threads, to meet
                // connections in use.
                runtime_.keep_house();
                call("agents_get_state");
            }
        });
    // Destroying a jthread joins it, so the counts below are taken after all calls. There are two
    // connections, one for each server, and 10 agents * 4 turns * 2 calls = 80 entries.
    agents.clear();
    EXPECT_EQ(take_all(prepare_host_event), 2u);
    EXPECT_EQ(activity().size(), 80u);
}

TEST_F(Commands, ThatWereAllowedLongAgoDoNotBegin) {
    share("web", "ask");
    *prepares_ = false;
    auto running = start("touch ran");
    answer(question(), "once");
    const auto asked = next(prepare_host_event);
    // The user's consent grows old while the window has not yet said how to sign in. When it does,
    // the command is refused instead of started.
    clock_.sleep_for(61s);
    reply(asked);
    EXPECT_EQ(running.get(), "!" + std::string(began_too_late));
    EXPECT_FALSE(exists("ran"));
}

class SlowCommands : public SharedServer {
  protected:
    // With so short a wait for an answer, a call returns a pending text instead of holding on
    // until the command is done.
    SlowCommands() : SharedServer({.answer = 20ms, .start = 100ms, .window = 5min}) {}

    // 12 is the length of "request_id: ", and the id is the 36 characters after it.
    static std::string id_in(const std::string& pending) {
        return pending.substr(pending.find("request_id: ") + 12, 36);
    }

    // Asks again for as long as the text is a status. The id comes from the first text, as it
    // stays the same throughout.
    std::string collect(const AgentIdentity& agent, const std::string& pending) {
        auto text = pending;
        while (text.starts_with("status: "))
            text = use(agent, "await_request", {{"request_id", id_in(pending)}});
        return text;
    }
};

TEST_F(SlowCommands, AreCollectedLater) {
    share("web", "ask");
    const auto pending = run(held("slow"));
    const json::Object request{{"request_id", id_in(pending)}};
    // The braces are left for the sentence that differs between waiting and running.
    const auto note =
        "\nrequest_id: " + id_in(pending) + "\n{} Call await_request with this request_id to get the result.";
    EXPECT_EQ(pending, "status: waiting_for_approval" +
                           fmt::format(fmt::runtime(note), "The user is asked in velith."));
    answer(question(), "once");
    ASSERT_TRUE(comes_true([&] { return exists("slow"); }));
    EXPECT_EQ(use(agent_, "await_request", request),
              "status: running" + fmt::format(fmt::runtime(note), "It is still running."));
    // Another agent learns no more than if the request did not exist.
    EXPECT_TRUE(use(new_agent(), "await_request", request).starts_with("!No such request"));
    at_home("touch slow.end");
    EXPECT_EQ(collect(agent_, pending), nothing_printed);
    // A result is handed out once; collect() has just taken it.
    EXPECT_TRUE(use(agent_, "await_request", request).starts_with("!No such request"));
}

TEST_F(SlowCommands, ThatTheUserHasAllowedDoNotWaitLongForOthers) {
    share("web", "ask");
    for (const auto* name : {"a", "b", "c", "d"}) {
        run(held(name));
        answer(question(), "once");
        // Waits until the command really runs, so that all four turns are taken before the fifth
        // asks.
        ASSERT_TRUE(comes_true([&] { return exists(name); }));
    }
    const auto fifth = run("touch fifth");
    answer(question(), "once");
    EXPECT_EQ(collect(agent_, fifth), "!" + std::string(began_too_late));
    EXPECT_EQ(last_entry(), "command failed: " + std::string(began_too_late));
    // This frees a turn, which the command already refused must not take.
    at_home("touch a.end");
    EXPECT_FALSE(exists("fifth"));
}

TEST_F(SlowCommands, TakeTurnsAndAreCheckedAgainWhenTheirsComes) {
    for (const auto* name : {"a", "b", "c", "d"})
        start_held(name);
    const auto other = new_agent();
    std::vector<std::future<std::string>> others;
    for (const std::string name : {"e", "f", "g", "h"}) {
        others.push_back(begin(other, "run_command", {{"server", "web"}, {"command", held(name)}}));
        // The first agent's four commands are still held, so these can begin only if turns are
        // counted per agent.
        ASSERT_TRUE(comes_true([&] { return exists(name); })) << "one agent holds up another";
    }
    const auto fifth = run("touch fifth");
    const auto revoked = use(other, "run_command", {{"server", "web"}, {"command", "touch ran"}});
    // No question was asked for this one, so it waits for its turn instead of failing soon, as an
    // approved command does.
    EXPECT_TRUE(fifth.starts_with("status: running"));
    EXPECT_FALSE(exists("fifth"));
    // Revoked while "touch ran" is waiting for its turn, so the permission it had when it was sent
    // no longer counts.
    call("agents_revoke_key", {{"id", other.key_id}});
    at_home("touch a.end");
    EXPECT_EQ(collect(agent_, fifth), nothing_printed);
    // Read from the requests directly, not by a tool call with the revoked key.
    EXPECT_EQ(runtime_.requests.wait(id_in(revoked), other.key_id, 1min),
              Requests::Waited(Outcome::error("This access key was revoked in velith.")));
    EXPECT_FALSE(exists("ran"));
}

} // namespace
} // namespace velith::agents
