/*
 * Tests the two decisions that rest on small JSON files: how starts of a version are counted until
 * one is confirmed, and when an overdue update blocks new work. The marker tests write a file,
 * begin a run and compare the text left behind; the guard test goes on to confirmation, which
 * removes the marker and records the good version. The gate tests write a state store and compare
 * the refusal text at a fixed time of 1000. In both, unreadable content must not stop the program:
 * the count starts afresh and the gate stays open.
 */
#include "publisher.h"
#include "support/comes_true.h"
#include "update/gate.h"
#include "update/run_marker.h"

namespace velith::update {
namespace {

using namespace std::chrono_literals;

// The crash count comes as text so that a row can hold what a number could not, such as a quoted
// "2".
std::string marker(std::string_view version, std::string_view crashes, int attempts) {
    return fmt::format(R"({{"version":"{}","crashes":{},"rollbackAttempts":{}}})", version, crashes,
                       attempts);
}

TEST(RunMarker, CountsTheUnconfirmedStartsOfOneVersion) {
    const auto fresh = marker("1.4.2", "0", 0);
    // An empty left side means that no file exists. The same version counts on from 2 to 3 and
    // keeps its attempts, and 4294967295, the largest 32-bit count, stays put instead of wrapping
    // to 0. Another version, even by its build suffix alone, or a malformed or missing member
    // starts afresh.
    const std::pair<std::string, std::string> rows[] = {
        {"", fresh},
        {marker("1.4.2", "2", 1), marker("1.4.2", "3", 1)},
        {marker("1.4.2", "4294967295", 0), marker("1.4.2", "4294967295", 0)},
        {marker("1.4.1", "2", 1), fresh},
        {marker("1.4.2+build.7", "2", 1), fresh},
        {marker("1.4.2", "-1", 1), fresh},
        {marker("1.4.2", "\"2\"", 1), fresh},
        {R"({"version":"1.4.2","crashes":2})", fresh},
    };
    for (const auto& [before, after] : rows) {
        const support::TemporaryFolder data;
        // The folder "new" does not exist in the first row, so begin_run has to create it.
        const auto path = run_marker::path_in(data / "new");
        if (!before.empty())
            put(path, before);
        run_marker::begin_run(path, "1.4.2");
        EXPECT_EQ(content_of(path), after) << before;
    }
}

TEST(RunGuard, ConfirmsOnlyARunWhosePageWasReadyAndLived) {
    const support::TemporaryFolder data;
    const auto path = run_marker::path_in(data.path());
    run_marker::begin_run(path, "1.4.2");
    // Neither a run without a ready page nor one whose guard is gone before its time has passed
    // may count as good.
    RunGuard(path).confirm();
    RunGuard(path).frontend_ready(); // its timer is ended early
    {
        RunGuard guard(path, 0ms);
        // With a delay of 0 ms the time is up at once, so the reported page crashes are what
        // prevents confirmation here.
        guard.page_keeps_crashing();
        guard.frontend_ready();
        guard.confirm();
    }
    EXPECT_TRUE(run_marker::read(path));
    EXPECT_FALSE(run_marker::confirmed_good_version(path));

    RunGuard guard(path, 1ms);
    guard.frontend_ready();
    // The marker vanishes without a call to confirm(), through the timer alone. Calling it
    // afterwards must leave the same version recorded.
    EXPECT_TRUE(support::comes_true([&] { return !std::filesystem::exists(path); }));
    guard.confirm();
    EXPECT_EQ(content_of(data / "updates/confirmed-good.json"), R"({"version":"1.4.2"})");
}

TEST(Gate, RefusesOnlyForAReadableOverdueUpdate) {
    struct : Clock {
        std::int64_t utc_ms() const override { return 1000; }
    } clock;

    // The text in more lands inside pendingUpdate, behind installMode, and so has to begin with a
    // comma.
    const auto pending = [](std::string_view scheduled, std::string_view mode, std::string_view more = "") {
        return fmt::format(R"({{"x":1,"updateState":{{"x":1,"pendingUpdate":{{"targetVersion":"2.4.0",)"
                           R"("installScheduled":{},"installMode":"{}"{}}}}}}})",
                           scheduled, mode, more);
    };
    // The deadline is deadlineAt or, if that is missing or null, downloadedAt; with neither, the
    // update is due at once. At time 1000 a deadline of 1000 refuses and 1001 allows. The mode
    // must match in case, and 1.5, a byte that is not UTF-8 or a text cut at 60 bytes makes the
    // state unreadable and thus allows.
    const std::pair<std::string, bool> rows[] = {
        {pending("true", "deadline"), false},
        {"{}", true},
        {R"({"updateState":{"pendingUpdate":null}})", true},
        {pending("true", "deadline", R"(,"deadlineAt":1000)"), false},
        {pending("true", "deadline", R"(,"deadlineAt":1001,"downloadedAt":1)"), true},
        {pending("true", "deadline", R"(,"deadlineAt":null,"downloadedAt":1)"), false},
        {pending("true", "deadline", R"(,"downloadedAt":1001)"), true},
        {pending("false", "deadline"), true},
        {pending("true", "Deadline"), true},
        {pending("true", "now"), true},
        {pending("true", "deadline", R"(,"deadlineAt":1.5)"), true},
        {pending("true", "deadline", ",\"x\":\"\xff\""), true},
        {pending("true", "deadline").substr(0, 60), true},
    };
    const support::TemporaryFolder data;
    // Nothing has been stored yet, which allows too.
    EXPECT_TRUE(ensure_mandatory_update_gate_allows(data.path(), "SSH session"));
    for (const auto& [file, is_allowed] : rows) {
        put(data / state_store, file);
        EXPECT_EQ(refusal_of(ensure_mandatory_update_gate_allows(data.path(), "folder download", clock)),
                  is_allowed
                      ? ""
                      : "A mandatory update to version 2.4.0 is ready to install. Finish current work and "
                        "let the update install before starting a new folder download.")
            << file;
    }
}

} // namespace
} // namespace velith::update
