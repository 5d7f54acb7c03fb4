#include "agents/shared_server.h"

namespace velith::agents {
namespace {

const std::string taken_over =
    "!The user took this terminal over in velith; it is theirs now. Open another one if you need a terminal.";
const std::string no_terminal = "!No such terminal. Open one with open_terminal.";
const std::string sent = "Sent. Read the output with terminal_read.";

class AgentTerminals : public SharedServer {
  protected:
    std::future<std::string> send(const std::string& text) {
        return begin(agent_, "terminal_send", {{"terminal_id", id_}, {"text", text}});
    }

    std::string read(int wait_ms = 0) {
        return use(agent_, "terminal_read", {{"terminal_id", id_}, {"wait_ms", wait_ms}, {"screen", true}});
    }

    // The read that brought the end of the text.
    json::Value read_until(const std::string& text) {
        std::string output;
        json::Value last;
        EXPECT_TRUE(support::comes_true([&] {
            return (output += member(last = parsed(read(1000)), "output")).contains(text);
        })) << output;
        return last;
    }

    std::string id_;
};

TEST_F(AgentTerminals, AreTypedIntoReadAndClosed) {
    id_ = open_terminal("s");
    EXPECT_EQ(
        call("agents_terminal_info", {{"sessionId", "s"}}),
        fmt::format(
            R"({{"terminalId":"{}","sessionId":"s","hostId":"web","hostName":"web","agentId":"{}","agentName":"Bot","takenOver":false}})",
            id_, agent_.key_id));
    EXPECT_EQ(use(new_agent(), "terminal_read", {{"terminal_id", id_}}), no_terminal);

    // The screen has the size that the tab had before the agent came, and follows it.
    const std::string corner = "printf '\\033[999;999H\\033[4D=%s' $((6 * 7)); read\n";
    EXPECT_EQ(send(corner).get(), sent);
    auto last = read_until("=42");
    EXPECT_EQ(member(last, "cursorRow") + " " + member(last, "cursorCol"), "29 98");
    EXPECT_TRUE(member(last, "screen").ends_with("\n" + std::string(95, ' ') + "=42"));
    call("ssh_resize_terminal", {{"sessionId", "s"}, {"cols", 120}, {"rows", 40}});
    send("\n" + corner).get();
    last = read_until("=42");
    EXPECT_EQ(member(last, "cursorRow") + " " + member(last, "cursorCol"), "39 118");

    EXPECT_EQ(use(agent_, "close_terminal", {{"terminal_id", id_}}), "Closed.");
    EXPECT_FALSE(sessions_.find("s"));
    EXPECT_EQ(read(), no_terminal);
    std::string kinds;
    for (const auto& entry : activity()) {
        kinds += std::string(json::word_of(entry.kind)) + " ";
        EXPECT_EQ(*entry.terminalId, id_);
    }
    EXPECT_EQ(kinds, "terminalOpen terminalInput terminalInput terminalClose ");
}

TEST_F(AgentTerminals, AreTheUsersOnceTakenOver) {
    share("web", "ask");
    id_ = open_terminal("s");
    auto sending = send("echo =$((6 * 7))\n");
    auto asked = question();
    EXPECT_EQ(member(asked, "kind") + " " + member(asked, "detail"), "terminalInput echo =$((6 * 7))⏎");
    answer(asked, "once");
    EXPECT_EQ(sending.get(), sent);
    read_until("=42");

    sending = send("touch ran\n");
    asked = question();
    auto reading = std::async(std::launch::async, [&] {
        std::string text;
        while ((text = read(10'000)).starts_with("{")) {
        }
        return text;
    });
    EXPECT_EQ(call("agents_terminal_take_over", {{"sessionId", "other"}}), "false");
    EXPECT_EQ(call("agents_terminal_take_over", {{"sessionId", "s"}}), "true");
    EXPECT_EQ(reading.get(), taken_over);
    EXPECT_EQ(answer(asked, "once"), "This request is no longer open.");
    EXPECT_EQ(sending.get(), "!" + withdrawn);
    EXPECT_EQ(send("x").get(), taken_over);
    EXPECT_TRUE(state().terminals.at(0).takenOver);

    EXPECT_EQ(use(agent_, "close_terminal", {{"terminal_id", id_}}), "Closed.");
    ASSERT_TRUE(sessions_.find("s")->send(as_bytes("touch mine\r")));
    EXPECT_TRUE(support::comes_true([&] { return exists("mine"); }));
    EXPECT_FALSE(exists("ran"));
}

TEST_F(AgentTerminals, TakeNoKeysAfterOthersThatTheQuestionDidNotShow) {
    share("web", "ask");
    id_ = open_terminal("s");
    auto end = send("ran\n");
    const auto asked = question();
    auto start = send("touch ");
    answer(question(), "once");
    EXPECT_EQ(start.get(), sent);
    answer(asked, "once");
    EXPECT_EQ(end.get(), "!Other keys were typed into this terminal while the user was asked. Try again.");
    end = send("ran\n");
    EXPECT_EQ(member(next(approval_requested_event), "typedBefore"), "touch ");
    lock();
}

TEST_F(AgentTerminals, TakeNoKeysThatWereMeantForAProgramAfterTheAgentHasEndedIt) {
    share("web", "allowlist");
    id_ = open_terminal("s");
    auto typing = send("echo =$((6 * 7)); cat\n");
    answer(question(), "once");
    EXPECT_EQ(typing.get(), sent);
    read_until("=42"); // Ctrl+C would end a shell that is only beginning
    typing = send("touch ran\n");
    const auto asked = question();
    share("web", "full");
    EXPECT_EQ(use(agent_, "terminal_send", {{"terminal_id", id_}, {"key", "ctrl_c"}}), sent);
    answer(asked, "once");
    EXPECT_EQ(typing.get(), "!Other keys were typed into this terminal while the user was asked. Try again.");
}

TEST_F(AgentTerminals, TakeNoKeysIntoALineThatTheUserIsTyping) {
    const auto typing = "!The user is typing into this terminal. Read it, and try again later.";
    const auto type = [this](std::string_view keys) {
        json::Array bytes;
        for (const auto byte : as_bytes(keys))
            bytes.push_back(byte);
        EXPECT_EQ(call("ssh_send_data", {{"sessionId", "s"}, {"data", bytes}}), "null");
    };
    id_ = open_terminal("s");
    type("echo =$((6 * 7))\r");
    read_until("=42"); // Ctrl+C would end a shell that is only beginning
    const std::pair<std::string_view, std::string> cases[] = {
        {"\x1B[2;1R\x1B[?1;2c\x1B]11;rgb:00/00/00\x1B\\\x1B[I", sent}, // the terminal's own answers
        {"touch ran", typing},
        {"\x1B[I", typing},
        {"\x04", typing}, // deletes a character
        {"\x03", sent},
        {"\x0C", sent},     // clears the screen
        {"\x1B[A", typing}, // brings back an earlier line
        {"\x15", sent},
        {"\x1B[200~touch\rran\r\x1B[201~", typing}, // a paste, which waits for Enter
        {"\r", sent},
        {"true\rtouch ran", typing},
    };
    for (const auto& [keys, expected] : cases) {
        type(keys);
        EXPECT_EQ(send(" ").get(), expected) << keys;
    }
    clock_.sleep_for(15s);
    EXPECT_EQ(send(" ").get(), sent);

    // A program that fills the screen, as "less" does, and ends with a key.
    type("\x15printf '\\033[?1049h=%s' $((6 * 7)); read -n1; printf '\\033[?1049l=%s' $((6 * 8))\r");
    read_until("=42");
    type("q");
    read_until("=48");
    EXPECT_EQ(send(" ").get(), sent);

    share("web", "ask");
    type("x");
    auto asked = send(" ");
    answer(question(), "once");
    EXPECT_EQ(asked.get(), sent);
}

TEST_F(AgentTerminals, EndWithTheirSession) {
    id_ = open_terminal("s");
    send("exit\n").get();
    EXPECT_TRUE(support::comes_true([&] { return member(parsed(read(1000)), "closed") == "true"; }));
    EXPECT_EQ(send("x").get(), "!This terminal was closed.");
    runtime_.keep_house();
    EXPECT_EQ(call("agents_terminal_info", {{"sessionId", "s"}}), "null");

    auto opening = begin(agent_, "open_terminal", {{"server", "web"}});
    reply(next(open_terminal_event), json::Object{{"sessionId", "s"}});
    EXPECT_EQ(opening.get(), "!The terminal's session ended before it could be used.");
}

TEST_F(AgentTerminals, AreTwentyAtOnce) {
    for (int i = 1; i < 20; ++i)
        open_terminal("s" + std::to_string(i));
    auto opening = begin(agent_, "open_terminal", {{"server", "web"}});
    const auto asked = next(open_terminal_event);
    const auto refusal = "!Close one of your terminals first.";
    EXPECT_EQ(use(agent_, "open_terminal", {{"server", "web"}}), refusal);
    reply(asked, nullptr, "Nobody signed in.");
    EXPECT_EQ(opening.get(), "!Nobody signed in.");
    id_ = open_terminal("s20");
    EXPECT_EQ(use(agent_, "open_terminal", {{"server", "web"}}), refusal);
    EXPECT_EQ(use(agent_, "close_terminal", {{"terminal_id", id_}}), "Closed.");
    open_terminal("s21");
}

TEST_F(AgentTerminals, AreNotGivenWhenTheShareWentWhileTheTabOpened) {
    auto opening = begin(agent_, "open_terminal", {{"server", "web"}});
    const auto asked = next(open_terminal_event);
    connect("web", "s");
    call("agents_set_host_share", {{"hostId", "web"}});
    reply(asked, json::Object{{"sessionId", "s"}});
    EXPECT_EQ(opening.get(), "!This server is no longer shared with AI agents.");
    EXPECT_FALSE(sessions_.find("s"));
    EXPECT_TRUE(state().terminals.empty());
}

TEST_F(AgentTerminals, StayWithTheMachineForWhichTheyWereOpened) {
    const support::SshServer other;
    const auto port = server_.port();
    share("web", "ask");
    id_ = open_terminal("s");
    auto sending = send("touch ran\n");
    const auto asked = question();
    load("web", other.port());
    answer(asked, "once");
    EXPECT_EQ(sending.get(), "!" + std::string(ssh::destination_changed));
    const auto elsewhere = "!This server's address or login was changed since this terminal was opened. Open "
                           "another one.";
    EXPECT_EQ(send("touch ran\n").get(), elsewhere);
    EXPECT_EQ(read(), elsewhere);
    EXPECT_FALSE(exists("ran"));

    // The window has connected to what the host's record said for a moment.
    load("web", port);
    auto opening = begin(agent_, "open_terminal", {{"server", "web"}});
    const auto tab = next(open_terminal_event);
    load("web", other.port());
    connect("web", "once");
    load("web", port);
    reply(tab, json::Object{{"sessionId", "once"}});
    EXPECT_EQ(opening.get(), "!" + std::string(ssh::destination_changed));
    EXPECT_FALSE(sessions_.find("once"));
}

TEST_F(AgentTerminals, AreGivenWhenTheUserHasTypedAndSavedALogin) {
    load("web", server_.port(), {}, {}, "", "");
    call("agents_set_host_share", {{"hostId", "web"}});
    share("web");
    auto opening = begin(agent_, "open_terminal", {{"server", "web"}});
    const auto asked = next(open_terminal_event);
    load_entry("typed",
               vault::Identity{.label = "T", .username = "anna", .password = SecureString("secret")});
    EXPECT_TRUE(connect("web", "once", R"(,"overrideIdentityId":"typed")").starts_with("{"));
    vault_.lock()->keep_login({"web", true, "", "typed", "anna"}, {});
    load("web", server_.port());
    reply(asked, json::Object{{"sessionId", "once"}});
    id_ = member(parsed(opening.get()), "terminal_id");
    EXPECT_EQ(send(" ").get(), sent);
}

TEST_F(AgentTerminals, ThroughATeamNeedTheWindowsWordEveryFiveMinutes) {
    id_ = open_terminal("own");
    clock_.sleep_for(1h);
    EXPECT_TRUE(read().starts_with("{"));
    load("gate", server_.port(), {}, "t");
    load("web", server_.port(), {"gate"});
    id_ = open_terminal("s");
    clock_.sleep_for(300s);
    auto sending = send(" ");
    reply(next(confirm_route_event), nullptr);
    EXPECT_EQ(sending.get(), sent);
    clock_.sleep_for(299s);
    EXPECT_TRUE(read().starts_with("{"));
    clock_.sleep_for(1s);
    sending = send(" ");
    reply(next(confirm_route_event), nullptr, "This server is no longer in velith.");
    EXPECT_EQ(sending.get(), "!This server is no longer in velith.");
    EXPECT_TRUE(state().terminals.empty());
    EXPECT_TRUE(sessions_.find("s"));
}

} // namespace
} // namespace velith::agents
