#include "peer.h"
#include "support/odd_ssh_server.h"

#include <algorithm>
#include <pty.h>

namespace velith::ssh {
namespace {

using namespace test;
using namespace std::chrono_literals;
using Texts = std::vector<std::string>;

class ChannelTest : public testing::Test {
  protected:
    std::unique_ptr<Channel> exec(const std::string& command) const {
        auto channel = connection->exec(command, {});
        if (!channel)
            throw std::runtime_error(channel.error().text);
        return std::move(*channel);
    }

    SshServer server;
    std::shared_ptr<SshConnection> connection = sign_in(server);
};

TEST_F(ChannelTest, TellsEverythingThatTheServerSays) {
    const struct {
        std::string command;
        Texts events; // the server sends the end of file before or after the status
    } rows[] = {
        {"echo hello; sleep 0.1; echo oops >&2; exit 7",
         {"out:hello\n", "err:oops\n", "eof", "status 7", "closed"}},
        {"kill -TERM $$", {"eof", "signal TERM", "closed"}},
    };

    for (const auto& [command, expected] : rows) {
        auto events = all_events(*exec(command));
        ASSERT_GE(events.size(), 3);
        std::sort(events.end() - 3, events.end() - 1);
        EXPECT_EQ(events, expected);
    }
}

TEST_F(ChannelTest, EndsWritingWhileReadingGoesOn) {
    auto channel = exec("cat; echo end");
    ASSERT_TRUE(channel->write_all(as_bytes("some text\n")));
    ASSERT_TRUE(channel->end_writing());
    EXPECT_EQ(read_all(*channel), "some text\nend\n");
    EXPECT_EQ(read_all(*channel), "");
    EXPECT_FALSE(channel->write_all(as_bytes("more")));
}

TEST_F(ChannelTest, SendsSignals) {
    auto channel = exec("trap 'echo caught; exit' INT; echo ready; while :; do sleep 0.01; done");
    EXPECT_EQ(describe(*channel->next()), "out:ready\n");
    EXPECT_TRUE(channel->signal("INT"));
    EXPECT_EQ(read_all(*channel), "caught\n");
}

TEST_F(ChannelTest, GivesATerminal) {
    auto shell = connection->open_shell({.columns = 80, .rows = 120}, {});
    ASSERT_TRUE(shell) << shell.error().text;
    const auto ask = [&](const std::string& command, const std::string& answer) {
        EXPECT_TRUE((*shell)->write_all(as_bytes(command + "\n")));
        for (std::string output; !output.contains(answer);) {
            const auto event = (*shell)->next();
            ASSERT_TRUE(event) << output;
            output += as_text(event->bytes);
        }
    };
    ask("stty size; echo $TERM", "120 80\r\nxterm-256color\r\n");
    EXPECT_TRUE((*shell)->resize(132, 43));
    ask("stty size", "43 132\r\n");
}

// As after `velith &`: meanwhile the shell reads a line, letter by letter.
TEST_F(ChannelTest, GivesATerminalThatKnowsNothingOfTheOneThatVelithWasStartedIn) {
    int ends[2];
    ASSERT_EQ(openpty(&ends[0], &ends[1], nullptr, nullptr, nullptr), 0);
    const Descriptor screen(ends[0]), terminal(ends[1]), input(dup(STDIN_FILENO));
    termios modes{};
    tcgetattr(terminal.get(), &modes);
    modes.c_lflag &= ~static_cast<tcflag_t>(ICANON);
    tcsetattr(terminal.get(), TCSANOW, &modes);
    dup2(terminal.get(), STDIN_FILENO);
    const auto shell = connection->open_shell({}, {});
    dup2(input.get(), STDIN_FILENO);
    ASSERT_TRUE(shell) << shell.error().text;
    EXPECT_TRUE((*shell)->write_all(as_bytes("stty -a | grep -o '[^ ]*icanon'; exit\n")));
    EXPECT_TRUE(read_all(**shell).contains("\ricanon\r\n"));
}

// Else its program would run on for as long as the connection lasts.
TEST(Channel, IsClosedAlsoWhileNothingCanBeSent) {
    const SshServer server;
    Wire wire(server.port());
    const auto connection = sign_in(server, SshConnection::connect(wire.end(), "anna", {}).value());
    auto endless = connection->exec("echo $$; exec yes", {}).value();
    auto process = describe(*endless->next());
    process = process.substr(4, process.find('\n') - 4);
    const auto upload = connection->exec("cat >/dev/null", {}).value();
    wire.is_cut = true;
    tasks::Task writer([&](const std::stop_token&) { (void)upload->write_all(Bytes(2'000'000)); });
    ASSERT_TRUE(comes_true([&] { return wire.is_full(); }));
    endless.reset();
    // Meanwhile the connection's thread finds that nobody uses the channel any more.
    EXPECT_FALSE(connection->exec("true", {}, std::chrono::steady_clock::now() + 200ms));
    wire.is_cut = false;
    EXPECT_TRUE(comes_true([&] {
        return read_all(*connection->exec("kill -0 " + process + " && echo runs", {}).value()).empty();
    }));
}

// Some servers go on when a command that prints much is closed early.
TEST(Channel, MayGetMoreAfterItsEnd) {
    for (const std::string late : {"MSG_CHANNEL_DATA, 'late'", "MSG_CHANNEL_CLOSE, "}) {
        SCOPED_TRACE(late);
        const OddSshServer server("from paramiko import Message, Transport\n"
                                  "from paramiko.common import *\n"
                                  "def close(channel, _):\n"
                                  "    for kind, *texts in (MSG_CHANNEL_CLOSE, ), (" +
                                  late +
                                  "):\n"
                                  "        message = Message()\n"
                                  "        message.add_byte(byte_chr(kind))\n"
                                  "        message.add_int(channel.remote_chanid)\n"
                                  "        for text in texts: message.add_string(text)\n"
                                  "        channel.get_transport()._send_message(message)\n"
                                  "Transport._channel_handler_table[MSG_CHANNEL_CLOSE] = close\n"
                                  "Transport._channel_handler_table[MSG_CHANNEL_EOF] = lambda *_: None\n"
                                  "ending = lambda channel: None\n");
        const auto connection = connect(server.port());
        ASSERT_TRUE(connection->sign_in_with_password(SecureString("secret"), {}));
        for (int i = 0; i < 20; ++i)
            EXPECT_TRUE(connection->exec("true", {}));
    }
}

TEST(Channel, TellsTheServerTheUsersLocale) {
    const SshServer server("AcceptEnv LANG");
    const auto connection = sign_in(server);
    const auto shell = connection->open_shell({.locale = "sv_SE.UTF-8"}, {}).value();
    EXPECT_TRUE(shell->write_all(as_bytes("echo \"<$LANG>\"; exit\n")));
    EXPECT_TRUE(read_all(*shell).contains("<sv_SE.UTF-8>"));
}

// Longer than a server has to answer about the locale.
TEST(Channel, WaitsForASlowSessionAndOpensNoSecondOne) {
    const SshServer server("AcceptEnv LANG\nMaxSessions 1");
    server.as_root("echo 'session required pam_exec.so /bin/sleep 6' >>/etc/pam.d/sshd");
    const auto connection = sign_in(server);
    const auto shell = connection->open_shell({.locale = "sv_SE.UTF-8"}, {});
    ASSERT_TRUE(shell) << shell.error().text;
    EXPECT_TRUE((*shell)->write_all(as_bytes("echo \"<$LANG>\"; exit\n")));
    EXPECT_TRUE(read_all(**shell).contains("<sv_SE.UTF-8>"));
}

TEST(Channel, OpensAShellAlsoWhereNobodyAnswersAboutTheLocale) {
    const OddSshServer server(R"(
import paramiko, threading
one_channel = True
handlers = paramiko.Transport._channel_handler_table
answer = handlers[paramiko.common.MSG_CHANNEL_REQUEST]
handlers[paramiko.common.MSG_CHANNEL_REQUEST] = \
    lambda channel, message: b'\x03env' in message.asbytes() or answer(channel, message)
close = handlers[paramiko.common.MSG_CHANNEL_CLOSE]
handlers[paramiko.common.MSG_CHANNEL_CLOSE] = \
    lambda channel, message: threading.Timer(0.5, close, [channel, message]).start()
)");
    const auto connection = connect(server.port());
    ASSERT_TRUE(connection->sign_in_with_password(SecureString("secret"), {}));
    const auto shell = connection->open_shell({.locale = "sv_SE.UTF-8"}, {});
    EXPECT_TRUE(shell) << shell.error().text;
}

TEST(Channel, OpensWhereTheServerStillCountsAFormerOne) {
    const OddSshServer server("former = ['closed right before']");
    const auto connection = connect(server.port());
    ASSERT_TRUE(connection->sign_in_with_password(SecureString("secret"), {}));
    EXPECT_TRUE(connection->subsystem("sftp", {}));
}

TEST(Channel, KeepsWhatCameBeforeTheLineWasLost) {
    SshServer server;
    const auto connection = sign_in(server);
    const auto channel = connection->exec("seq 190000; touch sent; exec seq 190001 1000000000", {}).value();
    // An answer comes behind all that was sent before it.
    while (read_all(*connection->exec("ls", {}).value()).empty()) {
    }
    server.kill();
    connection->wait_for_end({});
    std::string output;
    std::optional<ChannelEvent> event;
    while ((event = channel->next())->kind == ChannelEvent::Kind::data)
        output += as_text(event->bytes);
    EXPECT_EQ(event->kind, ChannelEvent::Kind::lost);
    EXPECT_GT(output.size(), 1'000'000);
    std::string expected;
    for (int i = 1; expected.size() < output.size(); ++i)
        expected += std::to_string(i) + "\n";
    EXPECT_TRUE(expected.starts_with(output));
}

TEST(Channel, TellsARefusalFromALostLine) {
    const OddSshServer server("refuse = {'shell', 'exec', 'subsystem'}");
    const auto connection = connect(server.port());
    ASSERT_TRUE(connection->sign_in_with_password(SecureString("secret"), {}));
    EXPECT_EQ(connection->open_shell({}, {}).error().kind, ConnectionError::Kind::refused);
    EXPECT_EQ(connection->exec("true", {}).error().kind, ConnectionError::Kind::refused);
    EXPECT_EQ(connection->subsystem("sftp", {}).error().kind, ConnectionError::Kind::refused);
    EXPECT_TRUE(connection->is_running());
}

TEST(Channel, RefusesThoseThatTheServerOpens) {
    const OddSshServer server(R"(
def ending(channel):
    try:
        channel.get_transport().open_channel('forwarded-tcpip', ('a', 1), ('b', 2), timeout=20)
    except paramiko.ChannelException:
        channel.sendall(b'refused')
    except paramiko.SSHException:
        pass # no answer came
    channel.close()
)");
    const auto connection = connect(server.port());
    ASSERT_TRUE(connection->sign_in_with_password(SecureString("secret"), {}));
    EXPECT_EQ(read_all(*connection->exec("true", {}).value()), "refused");
}

TEST(Channel, EndsTheConnectionOfAServerThatNeverStops) {
    const std::string start = R"(
import paramiko, threading
from paramiko.common import *
handlers = paramiko.Transport._channel_handler_table

def message(kind, *fields):
    made = paramiko.Message()
    made.add_byte(byte_chr(kind))
    for field in fields:
        made.add(field)
    return made

def send_without_end(channel, message, count):
    transport = channel.get_transport()
    for _ in range(count):
        transport._send_message(message)
    hang_up(transport, 'Nobody minds')

def data(channel):
    return message(MSG_CHANNEL_DATA, channel.remote_chanid, 'x' * 200_000)

def send_data(channel):
    send_without_end(channel, data(channel), 1000)
)";

    const struct {
        std::string flood;
        std::string wishes;
    } rows[] = {
        {"data on a channel that is closed here", R"(
handlers[MSG_CHANNEL_CLOSE] = lambda channel, message: send_data(channel)
handlers[MSG_CHANNEL_EOF] = lambda channel, message: None
ending = lambda channel: None
)"},
        {"a little data on each of many channels that are closed here", R"(
closed = []
def send_some(channel, _):
    closed.append(channel)
    for _ in range(5):
        channel.get_transport()._send_message(data(channel))
    if len(closed) > 100:
        hang_up(channel.get_transport(), 'Nobody minds')
handlers[MSG_CHANNEL_CLOSE] = send_some
handlers[MSG_CHANNEL_EOF] = lambda channel, message: None
ending = lambda channel: None
)"},
        {"data on a channel that is only half open", R"(
handlers[MSG_CHANNEL_REQUEST] = lambda channel, message: send_data(channel)
)"},
        {"questions, without reading the answers", R"(
def ending(channel):
    channel.get_transport().packetizer.read_message = threading.Event().wait
    send_without_end(channel, message(MSG_GLOBAL_REQUEST, 'are you there', True), 1_000_000)
)"},
    };

    for (const auto& [flood, wishes] : rows) {
        const OddSshServer server(start + wishes);
        const auto connection = connect(server.port());
        ASSERT_TRUE(connection->sign_in_with_password(SecureString("secret"), {}));
        while (connection->is_running())
            (void)connection->exec("true", {}); // closes its channel at once
        EXPECT_EQ(connection->exec("true", {}).error().text, "The server sent more than it was asked for")
            << flood;
    }
}

TEST(Channel, TellsOnceWhatAServerRepeats) {
    const OddSshServer server(R"(
import paramiko
def ending(channel):
    for _ in range(3):
        channel.send_exit_status(7)
    channel.close()
)");
    const auto connection = connect(server.port());
    ASSERT_TRUE(connection->sign_in_with_password(SecureString("secret"), {}));
    EXPECT_EQ(all_events(*connection->exec("true", {}).value()), (Texts{"status 7", "eof", "closed"}));
}

TEST(Channel, TakesAShellWithoutATerminal) {
    const SshServer server("PermitTTY no");
    const auto connection = sign_in(server);
    const auto shell = connection->open_shell({}, {}).value();
    EXPECT_TRUE(shell->write_all(as_bytes("tty; exit\n")));
    EXPECT_EQ(read_all(*shell), "not a tty\n");
}

// Numbered lines, on both outputs in turn, far more than all buffers hold together.
TEST_F(ChannelTest, HoldsTheServerBackAndLosesNothing) {
    for (const std::size_t window : {0, 16 << 20}) {
        auto channel = exec("python3 -c 'import os\n"
                            "for i in range(20000): os.write(1 + i // 100 % 2, b\"%01023d\\n\" % i)' &"
                            "wait; touch done; echo end; rm done");
        if (window)
            channel->receive_window(window);
        std::this_thread::sleep_for(300ms);
        EXPECT_EQ(read_all(*exec("ls")), ""); // it hasn't written everything yet
        std::string output[2];
        std::size_t pieces = 0;
        int status = -1;
        while (const auto event = channel->next()) {
            if (event->kind == ChannelEvent::Kind::exit_status)
                status = static_cast<int>(event->status);
            output[event->kind == ChannelEvent::Kind::error_data] += as_text(event->bytes);
            if (++pieces % 50 == 0)
                std::this_thread::sleep_for(1ms);
        }
        EXPECT_EQ(status, 0);
        std::string expected[2];
        for (int i = 0; i < 20000; ++i)
            expected[i / 100 % 2] += fmt::format("{:01023}\n", i);
        expected[0] += "end\n";
        EXPECT_TRUE(output[0] == expected[0]);
        EXPECT_TRUE(output[1] == expected[1]);
    }
}

} // namespace
} // namespace velith::ssh
