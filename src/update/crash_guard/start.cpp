/*
 * Decides at start-up whether the installed version crashes so often that an older one has to be
 * put back. start() enters the run in the run marker and, from three crashes on, plans a rollback
 * from the stored update record and asks the kept manifest of the crashing release for permission.
 * The attempt is counted in the marker before roll_back() is called. After a success the update
 * record is rewritten and the caller is told to restart; otherwise the program goes on as it is.
 */
#include "update/crash_guard/start.h"

#include "update/read_record.h"
#include "update/run_marker.h"
#include "update/verified_manifest.h"
#include "utils/json_members.h"
#include "utils/log.h"
#include "utils/version.h"

#include <algorithm>

namespace velith::update::crash_guard {

namespace {

constexpr std::uint32_t crashes_of_a_loop = 3;
// Once the marker holds this number, plan_rollback() gives no further plan and the program starts
// as usual, even if it keeps crashing.
constexpr std::uint32_t most_attempts = 2;
// Includes the entry for the rollback itself, which leaves room for two earlier ones.
constexpr std::size_t longest_history = 3;

struct PendingUpdate {
    std::string targetVersion;
    bool installScheduled = false;
};

// What the guard needs of the update record.
struct StoredState {
    std::optional<PendingUpdate> pendingUpdate;
    std::optional<std::string> lastConfirmedGoodVersion;
    std::optional<std::string> lastKnownMinimumVersion;
    std::optional<std::string> activeChannel;
    std::optional<std::string> installRing;
    std::optional<std::string> testerId;
    std::optional<std::string> diagnosticsId;
    // Reports are sent only if this is true; a missing answer counts as a no.
    std::optional<bool> telemetryOptIn;
};

BOOST_DESCRIBE_STRUCT(PendingUpdate, (), (targetVersion, installScheduled))
BOOST_DESCRIBE_STRUCT(StoredState, (),
                      (pendingUpdate, lastConfirmedGoodVersion, lastKnownMinimumVersion, activeChannel,
                       installRing, testerId, diagnosticsId, telemetryOptIn))

// Null when the file or the member isn't there.
json::Value read_member(const std::filesystem::path& path, std::string_view key) {
    // Text that isn't valid JSON ends as null too, so callers have a single case for everything
    // that can't be read.
    const auto file = json::parse(read_file(path).value_or("")).value_or(json::Value());
    const auto* member = file.find(key);
    return member ? *member : json::Value();
}

std::optional<StoredState> read_state(const json::Value& record) {
    const auto* consent = record.find("telemetryOptIn");
    // An explicit null for telemetryOptIn makes the whole record unusable, while a missing member
    // doesn't. Without a state there is no rollback.
    if (!record.object() || (consent && consent->is_null()))
        return std::nullopt;
    const auto state = json::read<StoredState>(json::write(record));
    return state ? std::optional(*state) : std::nullopt;
}

// Versions that differ only in their build metadata are ordered by it: the one without any comes first, and
// the others as pre-releases do.
std::partial_ordering compare(std::string_view a, std::string_view b) {
    const auto first = Version::parse(a), second = Version::parse(b);
    // Unordered makes both < and >= false. A version that can't be parsed is therefore never a
    // rollback target, and never reaches a minimum.
    if (!first || !second)
        return std::partial_ordering::unordered;
    if (const auto order = *first <=> *second; order != 0)
        return order;
    const auto build_of = [](std::string_view text) {
        return text.contains('+') ? std::string(text.substr(text.find('+') + 1)) : std::string();
    };
    const auto build_a = build_of(a), build_b = build_of(b);
    // The build metadata is put in the place of a pre-release, to have its numbers compared as
    // numbers: "1.2.0+9" and "1.2.0+10" become "0.0.0-9" and "0.0.0-10", so 9 comes before 10. As
    // plain text they would be the other way round.
    const auto rank_a = Version::parse("0.0.0-" + build_a), rank_b = Version::parse("0.0.0-" + build_b);
    if (rank_a && rank_b)
        return *rank_a <=> *rank_b;
    // Reached when either one isn't valid as a pre-release; plain text order decides then.
    return build_a <=> build_b;
}

bool reaches(std::string_view version, const std::optional<std::string>& minimum) {
    // Without a minimum every version will do, but a minimum that can't be parsed is reached by
    // none.
    return !minimum || compare(version, *minimum) >= 0;
}

std::optional<RollbackPlan> plan_rollback(const RunMarker& marker, const StoredState& state,
                                          const std::optional<std::string>& confirmed) {
    const auto& pending = state.pendingUpdate;
    // The version confirmed in the run marker goes before the one in the update record.
    const auto& good = confirmed ? confirmed : state.lastConfirmedGoodVersion;
    // Only a version that a scheduled update has brought is rolled back, not one that was
    // installed in another way.
    const bool came_by_update =
        pending && pending->targetVersion == marker.version && pending->installScheduled;
    // With 2.1.0 running and 2.0.0 known as good, a minimum of 1.9.0 allows the rollback and one
    // of 2.0.5 rules it out. A good version equal to the running one is no target either.
    const bool has_target =
        good && compare(*good, marker.version) < 0 && reaches(*good, state.lastKnownMinimumVersion);
    if (!came_by_update || !has_target || marker.rollbackAttempts >= most_attempts || !state.activeChannel ||
        !state.installRing)
        return std::nullopt;
    return RollbackPlan{marker.version,     *good,          *state.activeChannel,
                        *state.installRing, state.testerId, state.diagnosticsId,
                        marker.crashes};
}

bool release_allows(const Installation& installation, const RollbackPlan& plan) {
    // Loads the manifest of the version that crashes, not of the one to go back to.
    const auto policy =
        verified_manifest::load(installation.data, installation.manifest_keys, plan.from_version);
    if (!policy) {
        log::warn("[CrashGuard] Not rolling back {}: no verified manifest of it is kept", plan.from_version);
        return false;
    }
    if (policy->rollbackAllowed == false) {
        log::warn("[CrashGuard] Not rolling back {}: its release does not allow it", plan.from_version);
        return false;
    }
    // A second lower limit, besides the one from the update record that plan_rollback() has
    // applied.
    return reaches(plan.to_version, policy->minimumVersion);
}

// Works on the JSON object itself, so members that StoredState doesn't have are kept as they were.
json::Object rolled_back(json::Object record, const RollbackPlan& plan, std::int64_t time) {
    json::Array history;
    history.emplace_back(json::Object{{"version", plan.to_version},
                                      {"installedAt", time},
                                      {"confirmedAt", nullptr},
                                      {"rolledBackFromVersion", plan.from_version}});
    const auto version_of = [](const json::Value& entry) { return json::text_member(entry, "version"); };
    // Earlier entries follow in their order, without those that have no version or one that is
    // listed already. Going back from 2.1.0 to 2.0.0 turns the history 2.1.0, 2.0.0, 1.9.0 into
    // 2.0.0, 2.1.0, 1.9.0.
    if (const auto* earlier = record.find("installedHistory"); earlier && earlier->array())
        for (const auto& entry : *earlier->array())
            if (history.size() < longest_history && version_of(entry) &&
                std::ranges::count(history, version_of(entry), version_of) == 0)
                history.push_back(entry);

    record["currentVersion"] = plan.to_version;
    record["installedHistory"] = std::move(history);
    // Marks the restored version as one that came by a scheduled update. If it crashes as well,
    // plan_rollback() can go back further, provided that an older good version is known.
    record["pendingUpdate"] = json::Object{{"releaseId", "rollback:" + plan.to_version},
                                           {"targetVersion", plan.to_version},
                                           {"downloadedArtifactPath", nullptr},
                                           {"downloadedArtifactSha256", nullptr},
                                           {"downloadedAt", time},
                                           {"installScheduled", true},
                                           {"installMode", "now"},
                                           {"deadlineAt", nullptr}};
    record["crashLoopCounter"] = 0;
    return record;
}

// A failure is only logged, since the older program is already installed by now and the restart
// has to follow anyway. If the store can't be opened, that error is the one reported.
void persist_state(shell::Stores& stores, const json::Value& record) {
    const auto opened = stores.open(state_store);
    const auto saved = opened ? stores.set(state_store, "updateState", record) : opened;
    if (!saved)
        log::error("[CrashGuard] Failed to record the rollback: {}", saved.error());
}

} // namespace

Outcome start(const Installation& installation, shell::Stores& stores, Timeouts timeouts,
              const Clock& clock) {
    const auto path = run_marker::path_in(installation.data);
    // Comes before any decision, so that starts without a rollback are entered in the marker as
    // well.
    auto marker = run_marker::begin_run(path, installation.version);
    if (marker.crashes < crashes_of_a_loop)
        return Outcome::go_on;

    const auto record = read_member(installation.data / state_store, "updateState");
    const auto state = read_state(record);
    const auto plan =
        state ? plan_rollback(marker, *state, run_marker::confirmed_good_version(path)) : std::nullopt;
    if (!plan || !release_allows(installation, *plan))
        return Outcome::go_on;
    // Standalone mode turns the crash reports off, but not the rollback. A missing settings file
    // reads as null and so doesn't count as standalone.
    const bool is_standalone =
        read_member(installation.data / "settings.local.json", "serverMode") == json::Value("standalone");

    log::warn("[CrashGuard] {} ended {} runs in a row before surviving; rolling back to {}",
              plan->from_version, plan->crashes, plan->to_version);
    // Written before the attempt, so that it also counts when the program dies in it.
    ++marker.rollbackAttempts;
    run_marker::write(path, marker);
    // Taken once, so that the reports and the update record carry the same time.
    const auto time = clock.utc_ms();
    const auto done =
        roll_back(installation, *plan, state->telemetryOptIn == true && !is_standalone, time, timeouts);
    if (done) {
        // The record is known to be an object here, because read_state() gives no state for
        // anything else.
        persist_state(stores, rolled_back(*record.object(), *plan, time));
        log::info("[CrashGuard] Rolled back to {}; restarting", plan->to_version);
        return Outcome::restart;
    }
    // The marker keeps the count written above: after a first failure it stands at 1, and a later
    // start may try once more.
    if (done.error().kind == RollbackError::Kind::Retryable) {
        log::error("[CrashGuard] Rollback attempt {} of {} failed: {}", marker.rollbackAttempts,
                   most_attempts, done.error().message);
    } else {
        // Uses up the attempts at once, so that the next start doesn't download a file that would
        // be refused again.
        marker.rollbackAttempts = most_attempts;
        run_marker::write(path, marker);
        log::error("[CrashGuard] Rollback cannot succeed: {}", done.error().message);
    }
    return Outcome::go_on;
}

} // namespace velith::update::crash_guard
