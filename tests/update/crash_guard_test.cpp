/*
 * Runs the start-up rollback decision against a made-up installation, run marker, state store and
 * release service, then compares the outcome, the files on disk and the requests sent. The fixture
 * publishes 2.0.3 and lays out a state in which 2.1.0 has to be rolled back; the tests change
 * parts of that state and start again. A start leaves traces, since a rollback replaces the
 * program and attempts are counted in the marker, so reset() goes before a start that is to be
 * judged alone. The clock stands at 77, which marks the times written during a start.
 */
#include "publisher.h"
#include "support/written_log.h"
#include "update/crash_guard/start.h"
#include "update/run_marker.h"

namespace velith::update::crash_guard {
namespace {

using namespace std::chrono_literals;

// 2.1.0 came by an update and is about to start for the fourth time; 2.0.3 ran well.
class CrashLoop : public Published {
  protected:
    CrashLoop() {
        publish("2.0.3", "good");
        reset();
    }

    // Members of changes replace or add whole members of the record: a given pendingUpdate takes
    // the place of the default one and is not merged into it. The "other" beside updateState shows
    // whether a rollback keeps state that is not its own.
    void reset(std::string_view changes = "{}") {
        put(installation_.program, "crashing");
        // The 2 counts crashes and the 0 rollback attempts. A version's first start writes 0, so 2
        // stands after its third, and the start made by a test brings it to 3.
        run_marker::write(marker_, {"2.1.0", 2, 0});
        put(confirmed_, R"({"version":"2.0.3"})");
        keep_manifest("2.1.0", "crashing");
        auto record = json::parse(R"({"pendingUpdate":{"targetVersion":"2.1.0","installScheduled":true},)"
                                  R"("activeChannel":"stable","installRing":"public"})")
                          .value();
        const auto members = json::parse(changes).value();
        for (const auto& [key, value] : *members.object())
            (*record.object())[key] = value;
        put(installation_.data / state_store, R"({"other":1,"updateState":)" + json::write(record) + "}");
    }

    // Makes one start and tells whether it asked for a restart. The program on disk has to agree:
    // the published bytes after a restart, the crashing ones otherwise. Stores is built anew, so
    // nothing held in it carries over from an earlier start.
    bool rolls_back() {
        struct : Clock {
            std::int64_t utc_ms() const override { return 77; }
        } clock;

        shell::Stores stores(installation_.data, [](const auto&) {});
        const bool restarts = start(installation_, stores, {.report = 100s}, clock) == Outcome::restart;
        EXPECT_EQ(content_of(installation_.program), restarts ? "good" : "crashing");
        return restarts;
    }

    // Both paths are taken from installation_, which the base class has built by now, and are
    // ready before the constructor body calls reset().
    const std::filesystem::path marker_ = run_marker::path_in(installation_.data);
    const std::filesystem::path confirmed_ = installation_.data / "updates/confirmed-good.json";
};

TEST_F(CrashLoop, IsRolledBackAndRecorded) {
    // Of these six entries three remain: {} and 4 name no version, the old 2.0.3 gives way to the
    // new entry at the front, and 2.0.1 falls off the end of a list cut at three.
    reset(R"({"testerId":"t 42","unknown":[1.5],"installedHistory":[{},4,{"version":"2.1.0","x":1},)"
          R"({"version":"2.0.3"},{"version":"2.0.2"},{"version":"2.0.1"}]})");
    ASSERT_TRUE(rolls_back());
    // The closing space ends the request target, so no further parameter may follow. The testerId
    // brings internal=1 and installId, its blank sent as a plus sign.
    EXPECT_TRUE(requests().at(0).starts_with(
        "GET /api/releases/check?target=linux&arch=x86_64&currentVersion=2.1.0&channel=stable&ring=public&"
        "targetVersion=2.0.3&internal=1&installId=t+42 "));
    EXPECT_EQ(
        content_of(installation_.data / state_store),
        R"({"other":1,"updateState":{"pendingUpdate":{"releaseId":"rollback:2.0.3","targetVersion":"2.0.3",)"
        R"("downloadedArtifactPath":null,"downloadedArtifactSha256":null,"downloadedAt":77,)"
        R"("installScheduled":true,"installMode":"now","deadlineAt":null},"activeChannel":"stable",)"
        R"("installRing":"public","testerId":"t 42","unknown":[1.5],"installedHistory":[{"version":"2.0.3",)"
        R"("installedAt":77,"confirmedAt":null,"rolledBackFromVersion":"2.1.0"},{"version":"2.1.0","x":1},)"
        R"({"version":"2.0.2"}],"currentVersion":"2.0.3","crashLoopCounter":0}})");
}

TEST_F(CrashLoop, NeedsEveryCondition) {
    // The confirmed file's 2.0.3 outranks a lastConfirmedGoodVersion in the record. A minimum
    // equal to 2.0.3 still permits the rollback, while 2.0.3+1 already forbids it. A member of the
    // wrong type, such as testerId 4, forbids it too.
    const std::pair<const char*, bool> records[] = {
        {R"({"pendingUpdate":null})", false},
        {R"({"pendingUpdate":{"targetVersion":"2.1.1","installScheduled":true}})", false},
        {R"({"pendingUpdate":{"targetVersion":"2.1.0","installScheduled":false}})", false},
        {R"({"lastConfirmedGoodVersion":"2.0.1"})", true},
        {R"({"lastKnownMinimumVersion":"2.0.3"})", true},
        {R"({"lastKnownMinimumVersion":"2.0.3+1"})", false},
        {R"({"lastKnownMinimumVersion":"2.0.5"})", false},
        {R"({"lastKnownMinimumVersion":"two"})", false},
        {R"({"activeChannel":null})", false},
        {R"({"installRing":null})", false},
        {R"({"telemetryOptIn":null})", false},
        {R"({"testerId":4})", false},
    };
    for (const auto& [changes, expected] : records) {
        reset(changes);
        EXPECT_EQ(rolls_back(), expected) << changes;
    }

    // In order: one crash too few, both attempts spent, the confirmed version being the crashing
    // one, a confirmed version that is not a plain version number, an unusable manifest, a
    // manifest that forbids rollback, and one whose minimum 2.0.4 lies above 2.0.3.
    const std::function<void()> obstacles[] = {
        [&] { run_marker::write(marker_, {"2.1.0", 1, 0}); },
        [&] { run_marker::write(marker_, {"2.1.0", 5, 2}); },
        [&] { put(confirmed_, R"({"version":"2.1.0"})"); },
        [&] { put(confirmed_, R"({"version":"v2.0.3"})"); },
        [&] { put(installation_.data / "updates/manifests/2.1.0.json", "{}"); },
        [&] { keep_manifest("2.1.0", "", R"(,"rollbackAllowed":false)"); },
        [&] { keep_manifest("2.1.0", "", R"(,"minimumVersion":"2.0.4")"); },
    };
    const auto asked = requests().size();
    for (const auto& obstacle : obstacles) {
        reset();
        obstacle();
        EXPECT_FALSE(rolls_back()) << &obstacle - obstacles;
    }
    // The obstacles are found from local files, before the service is asked.
    EXPECT_EQ(requests().size(), asked);

    // Without the confirmed file, the version in the record takes its place.
    reset(R"({"lastConfirmedGoodVersion":"2.0.3"})");
    std::filesystem::remove(confirmed_);
    EXPECT_TRUE(rolls_back());
}

TEST_F(CrashLoop, IsTriedTwiceAndOnceWithABadSignature) {
    const support::WrittenLog log;
    serve("/api/releases/check", answer(204));
    // Three starts but two logged failures: the third finds both attempts spent and does not try
    // again.
    for (int starts = 0; starts < 3; ++starts)
        EXPECT_FALSE(rolls_back());
    EXPECT_EQ(log.count(" of 2 failed: 2.0.3 is not available"), 2u);

    reset();
    // The signature fits the file's bytes, but its signed comment names 1.0.0 instead of 2.0.3.
    // Another try could not change that, so this one start sets the attempts straight to 2.
    announce("2.0.3", signer_.sign("good", "version:1.0.0"));
    EXPECT_FALSE(rolls_back());
    EXPECT_EQ(log.count("[CrashGuard] Rollback cannot succeed: "), 1u);
    EXPECT_EQ(run_marker::read(marker_).value().rollbackAttempts, 2u);
}

TEST_F(CrashLoop, CountsTheAttemptBeforeItAsksTheService) {
    std::atomic<std::uint32_t> counted = 0;
    // The handler reads the marker while the request is waiting, and then hangs up without an
    // answer. Finding 1 there shows that the attempt was on disk before the request, so a start
    // that dies while asking still uses up an attempt.
    const test::HttpServer service([&](const std::string&, const test::HttpServer::Send&) {
        counted = run_marker::read(marker_).value().rollbackAttempts;
        return false;
    });
    installation_.release_api_url = service.url();
    EXPECT_FALSE(rolls_back());
    EXPECT_EQ(counted.load(), 1u);
}

TEST_F(CrashLoop, IsReportedOnlyWithConsentAnIdAndTheCloud) {
    const auto reports_with = [&](const char* changes, const char* mode) {
        reset(changes);
        put(installation_.data / "settings.local.json", fmt::format(R"({{"serverMode":"{}"}})", mode));
        const auto before = requests().size();
        EXPECT_TRUE(rolls_back()); // though the service refuses reports
        std::vector<std::string> bodies;
        // The span below points into this copy, so it needs a name that outlives the loop.
        const auto all = requests();
        for (const auto& request : std::span(all).subspan(before))
            if (request.starts_with("POST /api/releases/events "))
                bodies.push_back(request.substr(request.find('{')));
        return bodies;
    };
    const char* consent = R"({"telemetryOptIn":true,"diagnosticsId":"d"})";
    EXPECT_TRUE(reports_with(R"({"diagnosticsId":"d"})", "cloud").empty());
    EXPECT_TRUE(reports_with(R"({"telemetryOptIn":true})", "cloud").empty());
    EXPECT_TRUE(reports_with(consent, "standalone").empty());
    // Two reports are due, detection first, differing in errorCode and eventType alone. The 3 in
    // crash_loop_3 is the stored 2 plus this start. The architecture reads x64 here but x86_64 in
    // the release check.
    const std::string start = R"({"arch":"x64","channel":"stable","durationMs":null,"errorCode":)";
    const std::string end = R"(,"fromVersion":"2.1.0","occurredAt":77,"platform":"linux","reporterId":"d",)"
                            R"("ring":"public","toVersion":"2.0.3"})";
    EXPECT_EQ(reports_with(consent, "cloud"),
              (std::vector{start + R"("crash_loop_3","eventType":"crash_loop_detected")" + end,
                           start + R"(null,"eventType":"rollback_started")" + end}));
}

} // namespace
} // namespace velith::update::crash_guard
