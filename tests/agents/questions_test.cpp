#include "agents/agent_program.h"
#include "shell/notifications.h"
#include "support/comes_true.h"
#include "support/main_loop.h"
#include "support/notification_service.h"

namespace velith::agents {
namespace {

const std::string expired = "Nobody answered in velith in time; nothing was done.";

// No server is needed for what never runs.
class Questions : public AgentProgram {
  protected:
    using AgentProgram::AgentProgram;

    void SetUp() override {
        switch_on();
        agent_ = new_agent();
        share("web", "ask");
    }

    std::future<std::string> run(const std::string& command, const AgentIdentity* agent = nullptr) {
        return begin(agent ? *agent : agent_, "run_command", {{"server", "web"}, {"command", command}});
    }

    AgentIdentity agent_;
};

TEST_F(Questions, TellAllAndAreAnsweredOnce) {
    auto running = run(" id\u200B\n\n\nreboot ");
    const auto asked = question();
    EXPECT_EQ(
        json::write(asked),
        fmt::format(
            R"({{"id":"{}","agentId":"{}","agentName":"Bot","hostId":"web","hostName":"web","kind":"command","detail":"id⟨U+200B⟩\n⟨2 blank lines⟩\nreboot","createdAt":1000000,"expiresAt":1600000}})",
            member(asked, "id"), agent_.key_id));
    EXPECT_EQ(json::to_text(state().approvals), "[" + json::write(asked) + "]");
    EXPECT_EQ(call("agents_answer_password", {{"id", member(asked, "id")}, {"password", "x"}}),
              "This request does not ask for a password.");
    EXPECT_EQ(answer(asked, "deny"), "null");
    EXPECT_EQ(answer(asked, "once"), "This request is no longer open.");
    EXPECT_EQ(running.get(), "!The user denied this in velith.");
    EXPECT_EQ(member(next(approval_resolved_event), "id"), member(asked, "id"));
    EXPECT_EQ(last_entry(), "command denied: The user denied this in velith.");
    EXPECT_FALSE(activity().back().unanswered);
    EXPECT_EQ(take_all(prepare_host_event), 0u);
}

TEST_F(Questions, CountANightsSleep) {
    auto running = run("id");
    const auto asked = question();
    clock_.sleep_for(8h);
    EXPECT_EQ(answer(asked, "once"), "This request is no longer open.");
    EXPECT_EQ(running.get(), "!" + expired);
    EXPECT_TRUE(activity().back().unanswered);
}

TEST_F(Questions, OfOneAgentEndWithItsKey) {
    const auto other = new_agent("Other");
    auto stays = run("id", &other);
    const auto kept = question();
    std::vector<std::future<std::string>> calls;
    for (int i = 0; i < 100; ++i)
        calls.push_back(run("id"));
    for (int i = 0; i < 100; ++i)
        question();
    EXPECT_EQ(state().approvals.size(), 101u);
    EXPECT_EQ(state().approvals[0].agentName, "Other");
    call("agents_revoke_key", {{"id", agent_.key_id}});
    EXPECT_EQ(state().approvals.size(), 1u);
    for (auto& one : calls)
        EXPECT_EQ(one.get(), "!" + withdrawn);
    EXPECT_EQ(answer(kept, "deny"), "null");
}

TEST_F(Questions, AnsweredWithAlwaysWidenWhatGovernsTheHost) {
    const auto always = [&](const std::string& command) {
        auto running = run(command);
        answer(question(), "always");
        reply(next(prepare_host_event), {}, "far enough");
        EXPECT_EQ(running.get(), "!far enough");
    };
    std::vector<std::string> expected;
    json::Array rules;
    for (int i = 1; i < 200; ++i)
        rules.push_back(expected.emplace_back("r" + std::to_string(i)));
    share("web", "allowlist", "read", {{"rules", rules}});
    always("ls *.log");
    always("git  status");
    always("one too many");
    expected.push_back("git status");
    EXPECT_EQ(state().hosts.at("web").rules.value, expected);

    call("agents_set_host_share", {{"hostId", "web"}});
    call(
        "agents_set_tree",
        {{"tree",
          parsed(
              R"({"hosts":{"web":{"folderId":"f","label":{"name":"web","hostname":"h","port":1}}},"folders":{"f":{"name":"F"}}})")}});
    call("agents_set_folder_grant",
         {{"folderId", "f"}, {"grant", parsed(R"({"commands":"allowlist","label":{"name":"F"}})")}});
    always("uptime");
    EXPECT_EQ(state().folders.at("f").rules.value, std::vector<std::string>{"uptime"});
    EXPECT_TRUE(state().hosts.empty());
}

TEST_F(Questions, ToTheWindowTakeOneAnswer) {
    share("web", "full", "read", {{"filesAsRoot", true}});
    auto running = run("id");
    const auto asked = next(prepare_host_event);
    EXPECT_EQ(
        json::write(asked),
        R"({"agentName":"Bot","hostId":"web","levels":{"commands":"full","files":"read","filesAsRoot":true},"requestId":")" +
            member(asked, "requestId") + "\"}");
    EXPECT_EQ(reply(asked, nullptr), "true");
    EXPECT_EQ(reply(asked), "false");
    EXPECT_TRUE(running.get().starts_with("!Unexpected answer from velith: "));

    running = run("id");
    reply(next(prepare_host_event));
    EXPECT_EQ(running.get(), "!velith could not load this server.");
    EXPECT_EQ(last_entry(), "command failed: velith could not load this server.");
}

TEST_F(Questions, OfAnAgentHaveOneNoticeThatGoesWithThem) {
    support::NotificationService desktop;
    app_.manage<shell::Notifications>().listen(
        [&](std::int32_t id, std::string_view) { runtime_.notices.forget(id); });
    const auto shows = [&](std::size_t calls) {
        support::run_until([&] { return desktop.calls().size() == calls; });
    };
    const auto write = [&] {
        return begin(agent_, "write_file", {{"server", "web"}, {"path", "x"}, {"content", ""}});
    };
    auto first = run("id");
    const auto asked = question();
    shows(1);
    auto second = run("id");
    const auto alike = question();
    auto third = write();
    const auto last = question();
    answer(asked, "deny");
    first.wait();
    desktop.hold();
    answer(alike, "deny");
    shows(2);
    answer(last, "deny");
    third.wait();
    desktop.release();
    shows(3);

    first = write();
    shows(4);
    support::run_until([&] {
        desktop.close(2); // velith may not know yet that it is shown
        return !runtime_.notices.is_shown(2);
    });
    second = run("id");
    shows(5);
    sign_in("u2");
    shows(6);
    const auto notice = [](int replaced, const char* wish) {
        return fmt::format(
            "Notify {} Bot needs your approval: It wants to {} on web. Open velith to allow or "
            "deny it.",
            replaced, wish);
    };
    EXPECT_EQ(desktop.calls(), (std::vector{notice(0, "run a command"), notice(1, "write a file"),
                                            std::string("CloseNotification 1"), notice(0, "write a file"),
                                            notice(0, "write a file"), std::string("CloseNotification 3")}));
}

class Unattended : public Questions {
  protected:
    Unattended() : Questions({.answer = 5min, .approval = 10ms, .window = 10ms}) {}
};

TEST_F(Unattended, QuestionsRunOut) {
    EXPECT_EQ(run("id").get(), "!" + expired);
    EXPECT_EQ(last_entry(), "command denied: " + expired);
    EXPECT_EQ(answer(question(), "once"), "This request is no longer open.");
    share("web");
    EXPECT_EQ(run("id").get(), "!velith's window did not answer in time.");
    EXPECT_EQ(reply(next(prepare_host_event)), "false");
}

class Impatient : public Questions {
  protected:
    Impatient() : Questions({.answer = 0ms}) {}
};

TEST_F(Impatient, AgentsCannotPileUpQuestionsWithoutEnd) {
    const auto is_taken = [&](const AgentIdentity& agent) {
        return run("id", &agent).get().starts_with("status: waiting_for_approval");
    };
    for (std::size_t i = 0; i < Requests::most_under_way; ++i)
        ASSERT_TRUE(is_taken(agent_));
    EXPECT_TRUE(run("id").get().starts_with("!Too many of your requests"));
    const auto asked = question();
    EXPECT_TRUE(is_taken(new_agent()));
    answer(asked, "deny");
    EXPECT_TRUE(support::comes_true([&] { return is_taken(agent_); }));
    lock();
}

TEST_F(Impatient, AgentsCannotFillTheWindowWithText) {
    std::string invisible;
    while (invisible.size() < 65'536)
        invisible += "x\x7F";
    for (const auto& [command, most] : {std::pair(std::string(65'536, 'x'), 16), std::pair(invisible, 2)}) {
        const auto agent = new_agent();
        const auto ask = [&] { return run(command, &agent).get(); };
        for (int i = 0; i < most; ++i)
            ASSERT_TRUE(ask().starts_with("status: waiting_for_approval"));
        EXPECT_TRUE(ask().starts_with("!Too many of your requests"));
    }
    lock();
}

TEST_F(Impatient, AgentsCannotFillTheMemoryWithFiles) {
    const auto ask = [&] {
        return use(agent_, "write_file",
                   {{"server", "web"}, {"path", "x"}, {"content", std::string(1'048'576, 'x')}});
    };
    for (int i = 0; i < 16; ++i)
        ASSERT_TRUE(ask().starts_with("status: waiting_for_approval"));
    EXPECT_TRUE(ask().starts_with("!Too many of your requests"));
    lock();
}

TEST(Requests, HandOutAnOutcomeOnceAndToItsAgentAlone) {
    using enum Requests::Progress;
    using Waited = Requests::Waited;
    support::MovedClock clock;
    Requests requests(clock);
    const auto forgotten = requests.start(running, "a")->first; // both end with their reporters
    clock.move_by(1s);
    const auto kept = requests.start(running, "a")->first;
    auto [id, reporter] = *requests.start(waiting, "a");
    EXPECT_EQ(requests.wait(id, "b", 0ms), Waited(Requests::Unknown()));
    EXPECT_EQ(requests.wait(id, "a", 1ms), Waited(waiting));
    EXPECT_EQ(requests.count_running(), 0u);
    reporter.running();
    EXPECT_EQ(requests.count_running(), 1u);

    clock.move_by(2099s);
    requests.start(running, "b");
    EXPECT_EQ(requests.wait(forgotten, "a", 0ms), Waited(Requests::Unknown()));
    EXPECT_EQ(requests.wait(kept, "a", 0ms),
              Waited(Outcome::error("The request ended without a result; nothing more will come.")));
    clock.move_by(1h);
    requests.start(running, "b");
    EXPECT_EQ(requests.wait(id, "a", 0ms), Waited(running));
    Requests::Reporter(std::move(reporter)).done(Outcome::ok("done"));
    requests.start(running, "b"); // its time counts from its end
    EXPECT_EQ(requests.wait(id, "a", 0ms), Waited(Outcome::ok("done")));
    EXPECT_EQ(requests.wait(id, "a", 0ms), Waited(Requests::Unknown()));

    std::vector<std::string> long_ones;
    for (int i = 0; i < 3; ++i) {
        auto [long_id, long_one] = *requests.start(running, "a");
        long_one.done(Outcome::ok(std::string(7'000'000, 'x')));
        long_ones.push_back(long_id);
        clock.move_by(1s);
    }
    requests.start(running, "b"); // forgets none of them
    requests.start(running, "a");
    EXPECT_EQ(requests.wait(long_ones[0], "a", 0ms), Waited(Requests::Unknown()));
    EXPECT_EQ(requests.wait(long_ones[1], "a", 0ms).index(), 0u);

    // Whoever has started it still hears how it ended.
    auto cleared = *requests.start(running, "a");
    const auto ticket = cleared.second.ticket();
    requests.clear();
    cleared.second.done(Outcome::error("locked"));
    EXPECT_EQ(requests.wait(cleared.first, ticket, 0ms), Waited(Outcome::error("locked")));
}

} // namespace
} // namespace velith::agents
