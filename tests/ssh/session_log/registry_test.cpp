/*
 * Checks the registry of session logs, whose changes reach the pages as events, and open_in_time,
 * which opens a log within a time limit. The fixture closes the circle: a writer reports to
 * registry_.update, the registry holds the control of each log so that it can end it, and a
 * listener shortens each payload to a line that take_events hands over and clears. The files are
 * real and are written in the background, so tests wait for a log to close or for its file to
 * appear as expected.
 */
#include "ssh/session_log/start.h"
#include "support/kept_app.h"
#include "support/program_end.h"
#include "support/temporary_folder.h"
#include "utils/files.h"
#include "utils/tasks.h"

#include <fstream>
#include <gtest/gtest.h>

namespace velith::ssh::session_log {
namespace {

using namespace std::chrono_literals;
using Kind = WriterEvent::Kind;

class Logs : public testing::Test {
  protected:
    OpenLog open_log(const std::string& session_id) {
        return open(
                   folder_.path(), session_id,
                   [this, session_id](const WriterEvent& event) { registry_.update(session_id, event); },
                   Strictness::owner_only)
            .value();
    }

    // Under a name of its own in place of the file's.
    Result<void, std::string_view> insert(const OpenLog& opened, const std::string& session_id,
                                          const std::optional<std::string>& team_id = {}) {
        // Each session gets a host of its own, such as "host of a", so that a test can move one
        // host without touching the other log.
        return registry_.insert({session_id, LogState::on, session_id + ".log", {}}, "host of " + session_id,
                                team_id, opened.log.control());
    }

    // What pages have heard, in short: "a on a.log".
    std::vector<std::string> take_events() { return std::exchange(*events_.lock(), {}); }

    std::string states() {
        std::string all;
        for (const auto& status : registry_.list())
            all += status.sessionId + ' ' + std::string(json::word_of(status.state)) + ", ";
        return all;
    }

    static bool has_ended(const OpenLog& opened) {
        return opened.log.control().wait_closed(std::chrono::steady_clock::now() + support::patience);
    }

    support::TemporaryFolder folder_;
    shell::App app_ = support::kept_app();
    Registry& registry_ = app_.manage<Registry>(app_);
    // Declared before subscription_, whose listener writes to it, and so destroyed after it.
    Guarded<std::vector<std::string>> events_{Rank::log};
    shell::Subscription subscription_ = app_.listen("ssh-session-log", [this](const std::string& payload) {
        const auto status = json::parse(payload).value();
        std::string text;
        // A field that holds no text is skipped, so a log without an error gives "a on a.log" and
        // a failed one has its reason at the end.
        for (const auto* key : {"sessionId", "state", "path", "error"})
            if (const auto* value = status.find(key)->text())
                text += (text.empty() ? "" : " ") + value->reveal();
        events_.lock()->push_back(text);
    });
};

TEST_F(Logs, AreToldToThePagesUntilTheirSessionsEnd) {
    const auto a = open_log("a"), b = open_log("b"), c = open_log("c");
    // Inserted as b, a, c: the events keep that order, while the list is sorted by session.
    for (const auto& [opened, id] : {std::pair(&b, "b"), {&a, "a"}, {&c, "c"}})
        ASSERT_TRUE(insert(*opened, id));
    EXPECT_EQ(states(), "a on, b on, c on, ");
    EXPECT_EQ(insert(a, "a").error(), "Taken");
    EXPECT_EQ(take_events(), (std::vector<std::string>{"b on b.log", "a on a.log", "c on c.log"}));

    registry_.update("a", {Kind::new_part, "a2.log"});
    registry_.update("a", {Kind::failed, "full"});
    // A failed log takes no new part, x is not known, and the second end finds nothing to close.
    // So these six calls give three events, and the failure keeps the path a2.log.
    registry_.update("a", {Kind::new_part, "a3.log"});
    registry_.update("x", {Kind::failed, "full"});
    registry_.session_ended("a");
    registry_.session_ended("a");
    EXPECT_EQ(take_events(),
              (std::vector<std::string>{"a on a2.log", "a failed a2.log full", "a closed a2.log full"}));
    EXPECT_EQ(states(), "b on, c on, ");
}

TEST_F(Logs, StopWhenATeamForbidsThem) {
    const auto personal = open_log("a"), of_team = open_log("b");
    ASSERT_TRUE(insert(personal, "a"));
    ASSERT_TRUE(insert(of_team, "b", "t1"));
    // Drops the two events of the inserts, so that only the stop is left to compare.
    take_events();
    // Names a team without logs and one team twice; the log of t1 must still be told of once.
    registry_.forbid({"t2", "t1", "t1"});
    EXPECT_TRUE(has_ended(of_team));
    EXPECT_EQ(take_events(), std::vector<std::string>{"b stopped b.log"});
    // The id b is taken as well, but the team is checked first.
    EXPECT_EQ(insert(of_team, "b", "t1").error(), "Forbidden");
    EXPECT_FALSE(registry_.forbids({}));

    // The new list replaces the old one. t1 may log again, yet a log that was stopped does not
    // start anew.
    registry_.forbid({});
    EXPECT_FALSE(registry_.forbids("t1"));
    EXPECT_EQ(states(), "a on, b stopped, ");
}

TEST_F(Logs, StopWhenTheirHostIsMovedIntoATeamThatForbidsThem) {
    const auto moved = open_log("a"), other = open_log("b");
    ASSERT_TRUE(insert(moved, "a"));
    ASSERT_TRUE(insert(other, "b"));
    registry_.forbid({"t1"});
    // Having a team is not enough: t2 is not on the list, so the log goes on until its host moves
    // to t1.
    registry_.host_belongs_to("host of a", "t2");
    EXPECT_EQ(states(), "a on, b on, ");
    registry_.host_belongs_to("host of a", "t1");
    EXPECT_TRUE(has_ended(moved));
    EXPECT_EQ(states(), "a stopped, b on, ");
}

TEST_F(Logs, AreWrittenWhenTheProgramEnds) {
    auto opened = open_log("a");
    ASSERT_TRUE(insert(opened, "a"));
    for (int i = 0; i < 50; ++i)
        ASSERT_TRUE(opened.log.write(as_bytes("line\n"), true));
    // Returns when the logs are written or 30 s have passed. All 50 lines of 5 bytes must be in
    // the file by then, 250 in all.
    registry_.close_all(30s);
    EXPECT_EQ(read_file(opened.path)->size(), 250u);
    EXPECT_FALSE(opened.log.write(as_bytes("late"), true));
}

TEST_F(Logs, LeaveNoEmptyFileWhenNobodyKeepsThem) {
    tasks::Event answers, has_opened;
    // The opener is still waiting when the limit of 1 ms ends, and goes on after open_in_time has
    // returned. It uses this test's variables by reference, so the test must not leave before
    // has_opened is set.
    const auto late = open_in_time(
        [&, this]() -> Result<OpenLog, std::string> {
            answers.wait();
            auto opened = open_log("late");
            has_opened.set();
            return opened;
        },
        1ms);
    EXPECT_EQ(late.error(), "The folder for session logs did not answer in time. The session is not logged.");
    answers.set();
    has_opened.wait();

    auto used = open_in_time([this] { return Result<OpenLog, std::string>(open_log("used")); }, 30s).value();
    ASSERT_TRUE(used->log.write(as_bytes("x"), true));
    const auto path = used->path;
    used.reset();
    const auto files = [&] { return std::distance(std::filesystem::directory_iterator(folder_.path()), {}); };
    // Waits up to 3000 times 10 ms, or 30 s, for two things in the background: the empty file of
    // the late log goes away, and the byte of the used one is written.
    for (int i = 0; i < 3000 && (files() != 1 || std::filesystem::file_size(path) != 1); ++i)
        tasks::wait_for({}, 10ms);
    EXPECT_EQ(files(), 1);
    EXPECT_EQ(read_file(path).value(), "x");

    // What the opener throws comes back as an error and does not escape.
    const auto failed =
        open_in_time([]() -> Result<OpenLog, std::string> { throw std::runtime_error("no thread"); }, 30s);
    EXPECT_EQ(failed.error(), "Opening the session log failed: no thread");
}

} // namespace
} // namespace velith::ssh::session_log
