#include "sync/commands/commands.h"

#include "accounts/snapshot.h"
#include "cache/store/page_answer.h"
#include "crypto/workspace_binding.h"
#include "proxy/commands/commands.h"
#include "sync/merging.h"
#include "utils/log.h"
#include "vault/inspection/inspection.h"

namespace velith::sync {

namespace {

using cache::Database;
using cloud_proxy::ProxyResponse;
using key_manager::KeyManagerState;
using teams::TeamKeyManagerState;
using Text = std::string;
using Ids = std::vector<std::string>;

// What the page learns of the server's vault.
struct PulledVault {
    std::int64_t cursor = 0;
    json::Omitted<json::Value> teamsStamp;
    std::optional<Record> settings; // null when the server has none
    bool hasUnreadableSettings = false;
    std::size_t unreadable = 0; // how many entries can't be read
};
BOOST_DESCRIBE_STRUCT(PulledVault, (), (cursor, teamsStamp, settings, hasUnreadableSettings, unreadable))

void warn_of_unreadable(const ServedVault& vault) {
    if (vault.unreadable.empty())
        return;
    const auto first = std::span(vault.unreadable).first(std::min<std::size_t>(vault.unreadable.size(), 100));
    log::warn("[Sync] The server's records of these entries can't be read: {}", fmt::join(first, ", "));
}

// Answers as the fetch commands do, but keeps the records. A body that is no whole vault becomes empty.
Result<ProxyResponse, Text> sync_pull(const shell::App& app, const shell::Window& window, SyncState& sync,
                                      KeyManagerState& keys, const Text& url, const Text& user_id,
                                      const cloud_proxy::Timeout& timeout) {
    const auto pull = ++sync.pulls;
    auto response = TRY(cloud_proxy::get_for_page(app, window, keys, url, user_id, timeout));
    if (response.status != 200)
        return response;
    auto vault = read_served_vault(std::exchange(response.body, {}));
    if (!vault)
        return response;
    warn_of_unreadable(*vault);
    response.body =
        json::to_text(PulledVault{*vault->snapshot.snapshotCursor, vault->teams_stamp, vault->settings,
                                  vault->has_unreadable_settings, vault->unreadable.size()});
    vault->snapshot.userId = user_id;
    vault->pull = pull;
    sync.served = std::make_shared<ServedVault>(std::move(*vault));
    return response;
}

// What the page has to know before it has the merged vault applied.
struct MergeOutcome {
    std::vector<RowName> behind; // the rows to copy aside before
    std::size_t unreadable = 0;  // how many entries couldn't be opened
    bool isComplete = false;
};
BOOST_DESCRIBE_STRUCT(MergeOutcome, (), (behind, unreadable, isComplete))

// Compares the vault that was pulled last with the rows that were noted last.
Result<MergeOutcome, Text> sync_merge(SyncState& sync, KeyManagerState& account, TeamKeyManagerState& teams,
                                      cache::DeviceCache& device, const Text& user_id,
                                      const Ids& verified_teams, const Ids& refused_teams) {
    const auto served = sync.served.exchange(nullptr);
    const auto tables = sync.noted.load();
    // A pull that the page has given up may end late, and its records are older than those of the next one.
    if (!served || !tables || served->snapshot.userId != user_id || served->pull != sync.pulls)
        return Fail("There is no snapshot to apply");
    const auto waiting = TRY(cache::run_cache_command(
        "Reading the queue failed", device.slot, [&](Database& database) -> Result<Ids, CacheError> {
            return TRY(database.rows<Text>(
                "SELECT DISTINCT entityId FROM sync_queue WHERE cacheOwnerUserId = ?1", user_id));
        }));
    const auto opens = [&](std::string_view entity_type, const Record& record) {
        const bool is_in_workspace =
            (!record.teamId || record.teamId->empty()) && entity_type != "fingerprint";
        if (is_in_workspace && !crypto::verify_personal_workspace_binding(
                                   record.payloadAad, record.id, record.personalWorkspaceId, user_id))
            return false;
        const auto keys = account.lock();
        return vault::inspect_parked_payload(
                   {Text(entity_type), record.id, json::to_text(record), std::nullopt}, keys->session(),
                   *teams.lock())
            .has_value();
    };
    auto merged = merge(std::move(*served), *tables,
                        {user_id,
                         {verified_teams.begin(), verified_teams.end()},
                         {refused_teams.begin(), refused_teams.end()}},
                        {waiting.begin(), waiting.end()}, opens);
    sync.merged = std::make_shared<cache::FullSyncSnapshotPayload>(std::move(merged.snapshot));
    return MergeOutcome{std::move(merged.behind), merged.unreadable, merged.is_complete};
}

Result<std::vector<cache::FullSyncSnapshotTeamKey>, CacheError> read_team_keys(Database& database,
                                                                               const Text& owner) {
    using Optional = std::optional<Text>;
    const auto rows = TRY((database.rows<Text, Optional, Text, Text, std::int64_t, Optional, Optional, Text>(
        "SELECT teamId, role, encryptedTek, tekNonce, tekVersion, encryptedPayload, payloadNonce, "
        "inviteStatus "
        "FROM cache_team_keys WHERE cacheOwnerUserId = ?1",
        owner)));
    std::vector<cache::FullSyncSnapshotTeamKey> keys;
    for (const auto& [team, role, tek, nonce, version, payload, payload_nonce, status] : rows)
        keys.push_back({team, role, tek, nonce, version, payload, payload_nonce, status});
    return keys;
}

Result<void, Text> sync_apply(SyncState& sync, KeyManagerState& keys, cache::DeviceCache& device,
                              const Text& user_id, std::int64_t sync_timestamp) {
    const auto snapshot = sync.merged.exchange(nullptr);
    if (!snapshot || snapshot->userId != user_id)
        return Fail("There is no snapshot to apply");
    snapshot->syncTimestamp = sync_timestamp;
    // Applying replaces the cached team keys too. They are never taken from the server's answer, so the cache
    // gets the keys that it has already.
    snapshot->teamKeys =
        TRY(cache::run_cache_command("Reading the team keys failed", device.slot,
                                     [&](Database& database) { return read_team_keys(database, user_id); }));
    TRY(accounts::apply_snapshot(keys, device, std::move(*snapshot)));
    return {};
}

Result<std::shared_ptr<const Tables>, Text> present_tables(cache::DeviceCache& device, const Text& user_id) {
    return std::make_shared<const Tables>(
        TRY(cache::run_cache_command("Reading the records failed", device.slot,
                                     [&](Database& database) { return read_tables(database, user_id); })));
}

// Notes the account's rows as they are, for the two commands that compare with them.
Result<void, Text> sync_note_rows(SyncState& sync, cache::DeviceCache& device, const Text& user_id) {
    sync.noted = TRY(present_tables(device, user_id));
    return {};
}

// Moves ids from one list to the other until that has 5,000.
void take_some(Ids& from, Ids& to) {
    const auto count = std::min<std::size_t>(from.size(), 5000);
    to.assign(std::make_move_iterator(from.end() - count), std::make_move_iterator(from.end()));
    from.resize(from.size() - count);
}

// What has changed since the rows were noted, a part at each call and nothing at the end. `unreadable` are
// the records that the page couldn't open.
Result<std::optional<TableChanges>, Text> sync_changed_rows(SyncState& sync, cache::DeviceCache& device,
                                                            const Text& user_id, const Ids& unreadable) {
    auto untold = sync.untold.exchange(nullptr);
    if (const auto before = sync.noted.exchange(nullptr)) {
        untold = std::make_shared<std::vector<TableChanges>>(
            changes_between(*before, *TRY(present_tables(device, user_id)), unreadable));
        std::ranges::reverse(*untold);
    }
    if (!untold || untold->empty())
        return std::nullopt;
    TableChanges& rest = untold->back();
    TableChanges part{.table = rest.table};
    take_some(rest.resealed, part.resealed);
    take_some(rest.moved, part.moved);
    take_some(rest.gone, part.gone);
    if (rest.resealed.empty() && rest.moved.empty() && rest.gone.empty())
        untold->pop_back();
    sync.untold = std::move(untold);
    return part;
}

} // namespace

void register_commands(shell::Commands& commands) {
    commands.add("sync_pull", sync_pull);
    commands.add("sync_merge", sync_merge);
    commands.add("sync_apply", sync_apply);
    commands.add("sync_note_rows", sync_note_rows);
    commands.add("sync_changed_rows", sync_changed_rows);
}

} // namespace velith::sync
