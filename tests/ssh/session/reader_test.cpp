/*
 * Runs sessions against a real SSH server, or a scripted one for hosts that behave oddly, and
 * checks what the page hears: output as data messages, then one message for the end with the exit
 * status and the kind of loss. Most tests start a command and compare heard(page_), which joins
 * the text, a bar and the payload of the end. Tests of pacing call acknowledge(0) first, because a
 * session whose page has never acknowledged is not held back. A leading read in the command keeps
 * it silent until that is set up.
 */
#include "support/odd_ssh_server.h"
#include "support/written_log.h"
#include "terminals.h"

namespace velith::ssh {
namespace {

using namespace test;
using namespace std::chrono_literals;

class ReaderTest : public TerminalsTest {
  protected:
    using TerminalsTest::start;

    // The using line above keeps the overloads of the base visible, which this one would otherwise
    // hide; the last line here calls one of them.
    std::shared_ptr<SshSession> start(const OddSshServer& server) {
        auto connection = connect(server.port());
        EXPECT_TRUE(connection->sign_in_with_password(SecureString("secret"), {}));
        auto shell = connection->open_shell({}, {}).value();
        return start(OpenedShell{std::move(connection), std::move(shell), {}});
    }
};

// The end of a session whose host gave no exit status although the line held, as when a signal
// killed the command.
const std::string nothing_known = R"({"exitStatus":null,"lost":null})";

TEST_F(ReaderTest, ShowsEverythingAndThenTheEndOnce) {
    // In the third row a background sleep keeps the output open for 0.3 s after the command itself
    // has exited, so the exit and the end of the output come apart.
    const struct {
        std::string command;
        std::string heard;
    } rows[] = {
        {"printf one; sleep 0.1; printf two >&2; exit 7", R"(onetwo|{"exitStatus":7,"lost":null})"},
        {"printf one; kill -TERM $$", "one|" + nothing_known},
        {"sleep 0.3 & exec printf one", R"(one|{"exitStatus":0,"lost":null})"},
    };

    for (const auto& row : rows) {
        start(row.command);
        EXPECT_EQ(heard(page_), row.heard);
    }
    // A second end would arrive here. An empty name means that nothing came in time.
    EXPECT_EQ(page_.next(100ms).name, "");
}

TEST_F(ReaderTest, NamesALostLine) {
    // $PPID is the sshd process that serves this connection, so killing it cuts the line before an
    // exit status can be sent.
    const auto session = start("echo one; read line; kill -KILL $PPID");
    EXPECT_EQ(page_.next().text, "one\n");
    // By then its sshd has read all that was sent. Else the line would be reset.
    EXPECT_TRUE(session->send(as_bytes("\n")));
    EXPECT_EQ(heard(page_), R"(|{"exitStatus":null,"lost":{"kind":"ended"}})");
}

TEST_F(ReaderTest, NamesALineThatDiedBeforeAJumpHost) {
    const SshServer gate;
    jump::JumpChain chain;
    const auto hop = sign_in(gate);
    chain.add(hop);
    auto connection =
        SshConnection::connect(hop->dial({"127.0.0.1", server_.port()}, {}).value(), "anna", {}).value();
    ASSERT_TRUE(connection->sign_in_with_key(read_key(server_.key_file()), {}));
    auto channel = connection->exec("cat", {}).value();
    start(OpenedShell{std::move(connection), std::move(channel), std::move(chain)});
    // Stops the process that carries the hop's line without closing anything. The line looks open
    // but nobody answers, so only the keep-alive below can find out, and the page must be told of
    // the hop's time-out.
    const auto freezing = hop->exec("read line; kill -STOP $PPID", {}).value();
    ASSERT_TRUE(freezing->write_all(as_bytes("\n")));
    hop->keep_alive(20ms);
    EXPECT_EQ(heard(page_), R"(|{"exitStatus":null,"lost":{"kind":"timedOut"}})");
}

// A host may say only a part of the end, and leave the rest to us.
TEST_F(ReaderTest, DoesNotWaitForAHostThatSaysNoMore) {
    const struct {
        std::string ending;
        std::string heard;
    } rows[] = {
        {"channel.send('one'), channel.send_exit_status(3)", R"(one|{"exitStatus":3,"lost":null})"},
        {"channel.send_exit_status(3), channel.send('late')", R"(late|{"exitStatus":3,"lost":null})"},
        {"channel.send('one'), channel.shutdown_write()", "one|" + nothing_known},
        {"channel.close()", "|" + nothing_known},
    };

    for (const auto& row : rows) {
        // Each row is a Python expression. In the parentheses, calls joined by commas form a tuple
        // and run from left to right, which fixes the order in which the host says things.
        const OddSshServer server("ending = lambda channel: (" + row.ending + ")");
        start(server);
        EXPECT_EQ(heard(page_), row.heard) << row.ending;
    }
}

// The host has said that it ends, but not all else, while the page is too far behind.
TEST_F(ReaderTest, LosesNothingAtTheEndToASilentPage) {
    const OddSshServer server("ending = lambda channel: (channel.sendall('x' * 1048577), "
                              "channel.send_exit_status(3), channel.send('a'), channel.send('b'))");
    // This one acknowledgement turns pacing on and no other follows, so the exit status and the
    // last two pieces come while the page is still behind.
    start(server)->credit().acknowledge(0);
    // Compared inside EXPECT_TRUE, so that a failure does not print a megabyte of text.
    EXPECT_TRUE(heard(page_) == std::string(1048577, 'x') + R"(ab|{"exitStatus":3,"lost":null})");
}

TEST_F(ReaderTest, WaitsForAPageThatAcknowledges) {
    const auto session = start("read line; " + print_lines(65536)); // 4 MiB
    session->credit().timeout = std::chrono::milliseconds(5min);    // a busy machine may read slowly
    session->credit().acknowledge(0);
    ASSERT_TRUE(session->send(as_bytes("\n")));
    const auto expected = numbered_lines(65536);
    std::string text;
    while (text.size() <= OutputCredit::window) {
        const auto message = page_.next();
        ASSERT_EQ(message.name, "ssh-data-s");
        text += message.text;
    }
    // The total may pass the window by the piece that was under way, here at most 32 KiB. After
    // that the reader must stay silent until the page acknowledges.
    EXPECT_LE(text.size(), OutputCredit::window + 32 * 1024);
    EXPECT_EQ(page_.next(500ms).name, "");

    // From now on the page is slow, and the session must not end before all of it was shown.
    std::size_t drawn = text.size();
    for (;;) {
        // Acknowledges before it waits: the reader is held back at this point, and waiting first
        // would only run into the timeout. The first round covers all that was read above, each
        // later one just the last piece, so no byte is counted twice.
        session->credit().acknowledge(drawn);
        const auto message = page_.next();
        if (message.name != "ssh-data-s")
            break;
        text += message.text;
        drawn = message.text.size();
        std::this_thread::sleep_for(1ms);
    }
    EXPECT_TRUE(text == expected);
}

TEST_F(ReaderTest, ReadsOnSlowlyForAPageThatHasStoppedAcknowledging) {
    const WrittenLog log;
    const auto session = start("read line; yes");
    // Checks the usual timeout of 2 s and shortens it in one step.
    EXPECT_EQ(session->credit().timeout.exchange(50ms), 2s);
    session->credit().acknowledge(0);
    ASSERT_TRUE(session->send(as_bytes("\n")));
    // late counts the pieces from the one that takes shown past the window. Five of them prove
    // that the reader goes on again and again, and not just once.
    for (std::size_t shown = 0, late = 0; late<5; late += shown> OutputCredit::window) {
        const auto message = page_.next();
        ASSERT_EQ(message.name, "ssh-data-s");
        shown += message.text.size();
    }
    // The reader runs into the timeout for several pieces, but the log must name it once.
    EXPECT_EQ(log.count("[SSH] Terminal of session s stopped acknowledging output; reading on"), 1u);
    EXPECT_TRUE(sessions_.remove_session("s"));
}

TEST_F(ReaderTest, DoesNotWaitForAPageThatHasGone) {
    const auto session = start("read line; " + print_lines(65536));
    session->credit().acknowledge(0);
    session->credit().spend(OutputCredit::window + 1); // the page was behind when its window closed
    HeardPage other_window(app_);
    other_window.listen("ssh-disconnected-s");
    page_.close();
    ASSERT_TRUE(session->send(as_bytes("\n")));
    // Waiting out the timeout for each piece would take too long: 4 MiB in pieces of 32 KiB are
    // 128 pieces, and 2 s for each make 256 s, more than the two minutes allowed here.
    EXPECT_EQ(other_window.next(2min).name, "ssh-disconnected-s");
}

TEST_F(ReaderTest, HangsUpOnAHostThatDoesNotLetItselfBeHeldBack) {
    // After the first byte from us the script raises its own count of what it may send to 1 << 40
    // bytes, so the flow control of SSH no longer stops it, and it sends 1 MiB at a time without
    // end.
    const OddSshServer server("def ending(channel):\n"
                              "    channel.recv(1)\n"
                              "    channel.out_window_size = 1 << 40\n"
                              "    while True: channel.sendall(bytes(1 << 20))\n");
    const auto session = start(server);
    session->credit().acknowledge(0);
    ASSERT_TRUE(session->send(as_bytes("x")));
    EXPECT_TRUE(comes_true([&] { return !session->connection().is_running(); }));
    EXPECT_EQ(session->loss().kind, LossKind::Other);
    EXPECT_TRUE(sessions_.remove_session("s"));
}

TEST_F(ReaderTest, NeverWaitsForAPageThatDoesNotAcknowledge) {
    start(print_lines(65536));
    EXPECT_TRUE(heard(page_) == numbered_lines(65536) + R"(|{"exitStatus":0,"lost":null})");
}

TEST_F(ReaderTest, KeepsAFileOfTheSession) {
    // The host still runs when its last piece comes: only then may the file be waited for.
    const auto show_two_pieces = [&](SessionLog log) {
        const auto session = start("printf one; read line; printf two; read line", std::move(log));
        for (const char* piece : {"one", "two"}) {
            EXPECT_EQ(page_.next().text, piece);
            // The first newline lets the command print its second piece, the second one lets it
            // end.
            EXPECT_TRUE(session->send(as_bytes("\n")));
        }
        EXPECT_TRUE(heard(page_).starts_with("|"));
    };
    std::string file;
    std::vector<bool> waits;
    show_two_pieces([&](ByteView output, bool may_wait) {
        file += as_text(output);
        waits.push_back(may_wait);
        return true;
    });
    EXPECT_EQ(file, "onetwo");
    EXPECT_EQ(waits, std::vector({true, true}));

    // One that takes no more isn't asked again, and the terminal goes on.
    file.clear();
    // The log refuses after its first piece, so file stays at "one", while the checks inside
    // show_two_pieces still demand both pieces on the page.
    show_two_pieces([&](ByteView output, bool) {
        file += as_text(output);
        return false;
    });
    EXPECT_EQ(file, "one");
}

} // namespace
} // namespace velith::ssh
