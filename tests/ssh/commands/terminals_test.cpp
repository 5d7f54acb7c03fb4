/*
 * Tests the terminal commands against a real SSH server, from typing and resizing to history,
 * disconnecting and system detection. A command gets JSON with a session id and answers in JSON,
 * while output and the end of a session reach the page as named events. The tests join both paths:
 * they run a command, then wait for the events it must cause. Two tests let printing, reading and
 * clearing run against each other and then count or compare every line. The last one also uses a
 * scripted server for answers that a normal host doesn't give.
 */
#include "ssh/commands/terminals.h"
#include "ssh/os_detect/detect.h"
#include "ssh/session/terminals.h"
#include "support/odd_ssh_server.h"
#include "utils/base64.h"

#include <fmt/ranges.h>
#include <random>

namespace velith::ssh {
namespace {

using namespace test;

class TerminalCommands : public TerminalsTest {
  protected:
    TerminalCommands() { register_terminal_commands(commands_); }

    shell::Answer run(const std::string& name, const std::string& arguments = "") {
        return commands_.run(*commands_.find(name), name, app_, window_,
                             R"({"sessionId":"s")" + arguments + "}");
    }

    std::string call(const std::string& name, const std::string& arguments = "") {
        return run(name, arguments).text.reveal();
    }

    std::string send(std::string_view text) {
        return call("ssh_send_data", fmt::format(R"(,"data":[{}])", fmt::join(as_bytes(text), ",")));
    }

    // As a terminal shows it.
    std::string next_output() {
        const auto message = page_.next();
        EXPECT_EQ(message.name, "ssh-data-s");
        return message.text;
    }

    shell::Commands commands_;
    shell::Window window_{nullptr};
};

const std::string unknown = R"("SSH session 's' not found.")";

TEST_F(TerminalCommands, CarryWhatTheUserDoes) {
    auto connection = sign_in(server_);
    auto shell = connection->open_shell({.columns = 80, .rows = 120}, {}).value();
    ASSERT_TRUE(sessions_.add_session_for_owner(0, "s", {std::move(connection), std::move(shell), {}}));
    std::vector<std::string> sizes;
    sessions_.hooks.resized = [&](const std::string& id, std::uint32_t columns, std::uint32_t rows) {
        sizes.push_back(fmt::format("{} {}x{}", id, columns, rows));
    };
    // The text can arrive split over several messages, so they are joined until it is in there.
    // The terminal's echo of the typed command doesn't contain the sizes and can't end the wait
    // early.
    const auto wait_for = [&](std::string_view text) {
        for (std::string output; !output.contains(text);)
            output += next_output();
    };
    EXPECT_EQ(send("stty size\n"), "null");
    wait_for("120 80");
    // stty prints rows before columns, so 132 columns by 43 rows must come back as "43 132".
    EXPECT_EQ(call("ssh_resize_terminal", R"(,"cols":132,"rows":43)"), "null");
    EXPECT_EQ(sizes, std::vector<std::string>{"s 132x43"});
    EXPECT_EQ(send("stty size; exit 7\n"), "null");
    wait_for("43 132");
    EXPECT_TRUE(heard(page_).ends_with(R"(|{"exitStatus":7,"lost":null})"));
}

TEST_F(TerminalCommands, TellWhatIsKnownOfASession) {
    start("echo one; read line; exit 7");
    EXPECT_EQ(next_output(), "one\n");
    EXPECT_EQ(call("ssh_get_session_history"),
              R"({"chunks":["b25lCg=="],"sizes":[{"columns":0,"rows":0}],"ended":null})");
    EXPECT_EQ(call("ssh_get_server_key"), '"' + server_.host_key() + '"');
    EXPECT_EQ(call("ssh_clear_session_history"), "null");
    EXPECT_EQ(call("ssh_get_session_history"), R"({"chunks":[],"sizes":[],"ended":null})");

    send("\n");
    heard(page_);
    // The page can hear of the end before the session is removed. The checks below are about a
    // session that has ended, so they wait for the removal.
    while (sessions_.find("s"))
        std::this_thread::yield();
    EXPECT_EQ(call("ssh_get_session_history"),
              R"({"chunks":[],"sizes":[],"ended":{"exitStatus":7,"lost":null}})");
    EXPECT_EQ(call("ssh_get_server_key"), unknown);
    EXPECT_EQ(send("x"), R"("Channel error: Failed to send data: Session not found: s")");
    // The history outlives the session, so the first disconnect still has something to close.
    // After it, nothing is left under this id.
    EXPECT_EQ(call("ssh_disconnect"), "null");
    for (const char* command : {"ssh_disconnect", "ssh_get_session_history", "ssh_clear_session_history",
                                "ssh_get_server_key", "ssh_detect_os"})
        EXPECT_EQ(call(command), unknown);
    EXPECT_EQ(call("ssh_resize_terminal", R"(,"cols":1,"rows":1)"),
              R"("Channel error: Failed to resize terminal: Session not found: s")");
    EXPECT_EQ(call("ssh_ack_output", R"(,"bytes":5)"), "null");
}

TEST_F(TerminalCommands, DisconnectOnce) {
    // sessions_ outlives the body of the test, so the hook owns a share of the counter and not a
    // reference to a local.
    const auto gone = std::make_shared<std::atomic<int>>();
    sessions_.hooks.gone = [gone](const std::string&) { ++*gone; };
    start("echo one; cat");
    EXPECT_EQ(next_output(), "one\n");
    EXPECT_EQ(call("ssh_disconnect"), "null");
    EXPECT_TRUE(server_.logs("Received disconnect from 127.0.0.1"));
    EXPECT_EQ(call("ssh_get_session_history"), unknown);
    EXPECT_EQ(call("ssh_disconnect"), unknown);
    EXPECT_EQ(heard(page_), "|null");
    EXPECT_GE(*gone, 2); // also for a session that isn't there
}

TEST_F(TerminalCommands, DisconnectFromAFrozenHost) {
    // Stops the parent of the shell, which is the server's process for this connection. The short
    // sleep before it lets "one" out first.
    const auto session = start("echo one; sleep 0.2; kill -STOP $PPID; sleep 60");
    EXPECT_EQ(next_output(), "one\n");
    std::this_thread::sleep_for(std::chrono::milliseconds(400));
    // Nobody reads at the other end, so sending 16 MiB blocks. The disconnect has to end it with
    // false, or joining this thread at the end of the test would wait on.
    std::jthread sender([&] { EXPECT_FALSE(session->send(Bytes(16 << 20))); });
    std::this_thread::sleep_for(std::chrono::milliseconds(100)); // the line is full by then
    EXPECT_EQ(call("ssh_disconnect"), "null");
    EXPECT_EQ(call("ssh_get_session_history"), unknown);
    EXPECT_EQ(heard(page_), "|null");
}

// The bytes of a history's chunks, out of a JSON text that is too long for the slow parser of this build.
std::string printed(std::string_view history) {
    std::string text;
    // Parts alternate between outside and inside quotes. {"chunks":["b25lCg=="],... is cut at the
    // first ] and split into {, chunks, :[, b25lCg== and an empty part; the second and fourth are
    // inside, and the second is only the member's name. This works because base64 has neither
    // quotes nor brackets.
    bool is_chunk = false;
    for (const auto part : text::split(history.substr(0, history.find(']')), '"')) {
        if (is_chunk && part != "chunks")
            text += as_text(base64::decode(part).value());
        is_chunk = !is_chunk;
    }
    return text;
}

// Views come and go while the host prints. What one has heard before the history comes is in there, what
// comes later isn't.
TEST_F(TerminalCommands, ShowANewViewEverythingOnce) {
    constexpr int lines = 300'000;
    const auto expected = numbered_lines(lines);
    const auto session = start("read line; " + print_lines(lines));
    session->credit().acknowledge(0);
    ASSERT_TRUE(session->send(as_bytes("\n")));
    int views = 0;
    for (; sessions_.find("s"); ++views) {
        HeardPage view(app_);
        attach(view);
        call("ssh_ack_output", R"(,"bytes":0)"); // lets the host print on
        // The answer goes into the same queue as the page's events, as a message without a name.
        // What was heard before it is in the history already, so the loop below drops it.
        view.take(run("ssh_get_session_history"));
        HeardPage::Message message;
        do
            message = view.next();
        while (!message.name.empty());
        const bool is_live = message.text.ends_with(R"("ended":null})");
        std::string text = printed(message.text);
        // Up to three later messages are added, to show that live output goes on exactly where the
        // history stops.
        for (int i = 0; is_live && i < 3 && (message = view.next()).name == "ssh-data-s"; ++i)
            text += message.text;
        if (text.size() < 128)
            continue; // the last one, after the history was cleared
        // Each line has 64 bytes and holds its number. The text can start inside a line, so its
        // place is worked out from the first full one: if that is number 5 and starts at byte 10,
        // the text begins at 64 * 5 - 10 = 310. Two lines' length, 128 bytes, is enough to hold
        // one full number.
        const auto line = text.find('\n') + 1;
        const auto place = 64 * std::stoul(text.substr(line, 63)) - line;
        ASSERT_TRUE(expected.substr(place, text.size()) == text) << "view " << views;
        call("ssh_clear_session_history");
    }
    EXPECT_GT(views, 5);
}

// Several people do everything at once with ten terminals, and close the last one.
TEST_F(TerminalCommands, KeepEveryLineWhateverElseHappens) {
    constexpr int terminals = 10;
    std::array<std::atomic<int>, terminals> sent{};
    std::map<std::string, std::string> output;
    for (int i = 0; i < terminals; ++i) {
        const auto id = std::to_string(i);
        page_.listen("ssh-data-" + id);
        page_.listen("ssh-disconnected-" + id);
        // sed gives back each line and quits with 0 after the first that has "end" in it, which no
        // line of x does.
        ASSERT_TRUE(sessions_.add_session_for_owner(0, id, open("sed -u /end/q")));
    }
    const auto on = [&](int terminal, const std::string& name, const std::string& more = "") {
        return commands_
            .run(*commands_.find(name), name, app_, window_,
                 fmt::format(R"({{"sessionId":"{}"{}}})", terminal, more))
            .ok;
    };
    const auto type = [&](int terminal, const std::string& line) {
        return on(terminal, "ssh_send_data", fmt::format(R"(,"data":[{}])", fmt::join(as_bytes(line), ",")));
    };
    std::vector<std::jthread> people;
    for (int person = 0; person < 4; ++person)
        people.emplace_back([&, person] {
            std::minstd_rand random(person + 1);
            for (int i = 0; i < 500; ++i) {
                const int terminal = random() % terminals;
                // The last terminal is closed halfway through, while the others may be using it.
                // Commands to it fail from then on, and their lines aren't counted.
                if (person == 0 && i == 250)
                    on(terminals - 1, "ssh_disconnect");
                switch (random() % 7) {
                case 0: on(terminal, "ssh_resize_terminal", R"(,"cols":90,"rows":30)"); break;
                case 1: on(terminal, "ssh_ack_output", R"(,"bytes":100)"); break;
                case 2: on(terminal, "ssh_get_session_history"); break;
                case 3: on(terminal, "ssh_clear_session_history"); break;
                // Three of the seven draws type a line. Only lines that the command took are
                // counted, as true adds 1.
                default: sent[terminal] += type(terminal, std::string(random() % 2000, 'x') + "\n");
                }
            }
        });
    // Clearing joins the threads. The "end" lines may be sent only after that, as sed would not
    // print a line typed later.
    people.clear();
    for (int i = 0; i < terminals - 1; ++i)
        EXPECT_TRUE(type(i, "end\n"));
    for (int open = terminals; open > 0;) {
        const auto message = page_.next();
        ASSERT_NE(message.name, "");
        output[message.name] += message.text;
        open -= message.name.starts_with("ssh-disconnected-");
    }
    for (int i = 0; i < terminals - 1; ++i) {
        const auto& text = output["ssh-data-" + std::to_string(i)];
        // One more than was counted, for the "end" line that sed prints before it quits.
        EXPECT_EQ(std::ranges::count(text, '\n'), sent[i] + 1);
        EXPECT_EQ(output["ssh-disconnected-" + std::to_string(i)], R"({"exitStatus":0,"lost":null})");
    }
    EXPECT_EQ(output[fmt::format("ssh-disconnected-{}", terminals - 1)], "null");
}

TEST_F(TerminalCommands, DetectTheSystem) {
    start("cat");
    const auto os = call("ssh_detect_os");
    if (read_file("/etc/debian_version").value_or("").starts_with("12."))
        EXPECT_EQ(os, R"os({"id":"debian","name":"Debian GNU/Linux","version":"12",)os"
                      R"os("prettyName":"Debian GNU/Linux 12 (bookworm)"})os");
    else
        EXPECT_TRUE(os.starts_with(R"({"id":")")) << os;
    EXPECT_EQ(call("ssh_disconnect"), "null");

    // The wishes are Python for the scripted server. An answer of only a line break makes the
    // detection ask again, hence the two texts in the second row. A refusal gives null and not an
    // error.
    const struct {
        std::string wishes;
        std::string answer;
    } rows[] = {
        {"refuse = {'exec'}", "null"},
        {"says = ['\\r\\n', 'Microsoft Windows [Version 10.0]']\n"
         "ending = lambda channel: (channel.send(says.pop(0)), channel.shutdown_write())",
         R"({"id":"windows","name":"Windows","version":"10.0","prettyName":"Windows 10.0"})"},
        {"ending = lambda channel: (channel.send('Microsoft Windows [Version 10.0]'), channel.close())",
         "null"}, // it isn't asked a second time after it has said something
        {"import time\n"
         "runs = []\n"
         "ending = lambda channel: (runs.append(1), len(runs) > 1 and channel.send('Microsoft Windows'),\n"
         "                          time.sleep(20))",
         "null"}, // nor while it still runs what it has been asked
    };

    for (const auto& row : rows) {
        const OddSshServer server(row.wishes);
        auto connection = connect(server.port());
        ASSERT_TRUE(connection->sign_in_with_password(SecureString("secret"), {}));
        const auto found = detect_os(*connection, "s");
        ASSERT_TRUE(found) << found.error();
        EXPECT_EQ(json::to_text(*found), row.answer);
    }
}

} // namespace
} // namespace velith::ssh
