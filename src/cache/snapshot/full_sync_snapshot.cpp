/*
 * Replaces the cached rows that came from the server with the contents of a snapshot, for an
 * account's whole vault or for one team in it. apply_full_sync_snapshot_to_connection tidies the
 * entries, creates a temporary table for protected ids and opens a transaction, in which
 * Application does the rest. It loads the protected ids first, because both the deletion and the
 * inserts look them up, then clears the old rows, inserts the new ones and records the sync state.
 * The table `kinds` steers the steps that differ only by record type. An error at any step rolls
 * the whole snapshot back.
 */
#include "cache/snapshot/full_sync_snapshot.h"

#include "cache/connection/transaction.h"
#include "cache/schema/schema.h"
#include "cache/store/metadata.h"
#include "utils/json.h"
#include "utils/log.h"
#include "utils/text.h"

#include <algorithm>
#include <fmt/format.h>
#include <set>

namespace velith::cache {

namespace {

using Entry = FullSyncSnapshotEntry;
using Payload = FullSyncSnapshotPayload;
using Outcome = FullSyncSnapshotApplyResult;

// Ties a table to the list in the payload that fills it and to the counter in the result that
// reports it. The two members at the end are pointers to members, so one loop can serve each kind.
// `name` appears in errors from preparing a statement, `full_name` in errors about a single entry.
struct Kind {
    std::string_view table;
    std::string_view name;
    std::string_view full_name;
    std::vector<Entry> Payload::* entries;
    std::uint64_t Outcome::* written;
};

// A kind added here is tidied, filtered, cleared, inserted and counted by the loops below. Only
// the log line after the commit names the counters one by one and has to be extended by hand.
constexpr Kind kinds[] = {
    {"cache_encrypted_keys", "key", "vault key", &Payload::vaultKeys, &Outcome::vaultKeysWritten},
    {"cache_encrypted_identity", "identity", "identity", &Payload::identities, &Outcome::identitiesWritten},
    {"cache_encrypted_host", "host", "host", &Payload::hosts, &Outcome::hostsWritten},
    {"cache_encrypted_folder", "folder", "folder", &Payload::folders, &Outcome::foldersWritten},
    {"cache_encrypted_fingerprint", "fingerprint", "fingerprint", &Payload::fingerprints,
     &Outcome::fingerprintsWritten},
};

// Has to begin with the bare column name, because the statements put a qualifier or a NOT directly
// before it: "entry." in front makes "entry.id IN (...)".
constexpr std::string_view is_protected = "id IN (SELECT id FROM temp.snapshot_keep_ids)";

bool is_blank(const std::string& text) {
    return text::trim(text).empty();
}

// Only decides whether the text counts as present and doesn't trim it: "  " becomes nullopt, while
// " a " stays " a ".
std::optional<std::string> unless_blank(std::optional<std::string> text) {
    return text && !is_blank(*text) ? std::move(text) : std::nullopt;
}

// Inserts the snapshot's entries of one kind. Leaves out those that this device keeps to itself, and those
// that were changed or deleted here while the server doesn't know it yet.
class EntryWriter {
  public:
    // Builds one insert for the kind from the members of Entry that its table has as columns, so
    // that tables with different columns can share one struct. The statement is prepared once and
    // then run for each entry.
    static Result<EntryWriter, CacheError> prepare(Database& database, const Kind& kind) {
        const auto columns = TRY(table_columns(database, kind.table));
        std::vector<bool> is_used;
        std::vector<std::string> names;
        std::vector<std::string> values;
        boost::mp11::mp_for_each<json::MembersOf<Entry>>([&](auto member) {
            // Gets an element for absent columns too, since write() walks it in step with the
            // members of Entry.
            is_used.push_back(std::ranges::count(columns, member.name));
            if (!is_used.back())
                return;
            names.emplace_back(member.name);
            // The number comes from the columns used so far, not from the member's position, so
            // skipped members leave no gap. ?1 is the owner; the first used column finds one name
            // in the list and gets ?2, the next ?3.
            values.push_back(fmt::format("?{} AS {}", names.size() + 1, member.name));
        });
        // A fingerprint that was changed on this device may have another id than the server's record of the
        // same endpoint. So that record is recognised by its endpoint, and left out.
        const std::string same_endpoint =
            fmt::format(" AND NOT EXISTS (SELECT 1 FROM {} AS held WHERE held.cacheOwnerUserId = ?1 "
                        "AND held.source = 'cloud' AND held.hostnameHash = entry.hostnameHash AND held.{} "
                        "AND (held.userId = entry.userId OR held.teamId = entry.teamId))",
                        kind.table, is_protected);
        // The values form a one-row table called `entry`, so that the conditions can refer to them
        // by column name. A row of the same id with source 'device' keeps the entry out. A
        // protected id keeps it out only if its cloud row is still there or a delete for it is
        // queued; with neither, the server's record is inserted, as there is nothing here to
        // preserve.
        const std::string statement = fmt::format(
            "INSERT INTO {0} (cacheOwnerUserId, source, {1}) SELECT ?1, 'cloud', {1} FROM (SELECT {2}) AS "
            "entry "
            "WHERE NOT EXISTS (SELECT 1 FROM {0} AS held WHERE held.cacheOwnerUserId = ?1 "
            "AND held.id = entry.id AND held.source = 'device') "
            "AND NOT (entry.{3} AND (EXISTS (SELECT 1 FROM {0} AS held WHERE held.cacheOwnerUserId = ?1 "
            "AND held.id = entry.id AND held.source = 'cloud') "
            "OR EXISTS (SELECT 1 FROM sync_queue AS queued WHERE queued.cacheOwnerUserId = ?1 "
            "AND queued.entityId = entry.id AND queued.operation = 'delete'))){4}",
            kind.table, fmt::join(names, ", "), fmt::join(values, ", "), is_protected,
            kind.entries == &Payload::fingerprints ? same_endpoint : "");
        return EntryWriter(
            TRY(explain("Failed to prepare {} insert: {}", database.prepare(statement), kind.name)),
            std::move(is_used));
    }

    // Gives the number of rows written, one or none.
    Result<std::int64_t, SqlError> write(const std::string& owner, const Entry& entry) {
        // The parameters have to follow the order in which prepare() numbered them: the owner
        // first, then the used members in the order of their description.
        std::vector<Parameter> parameters{owner};
        auto is_used = is_used_.begin();
        boost::mp11::mp_for_each<json::MembersOf<Entry>>([&](auto member) {
            // The iterator moves on for skipped members as well; otherwise later values would land
            // in the wrong columns.
            if (*is_used++)
                parameters.emplace_back(entry.*member.pointer);
        });
        TRY(statement_.bind(parameters));
        return statement_.finish();
    }

  private:
    EntryWriter(Statement statement, std::vector<bool> is_used)
        : statement_(std::move(statement)), is_used_(std::move(is_used)) {}

    Statement statement_;
    std::vector<bool> is_used_; // for each member of Entry: its table has such a column
};

// One snapshot on its way into the cache, inside a transaction.
class Application {
  public:
    Application(Database& database, const Payload& snapshot)
        : database_(database), snapshot_(snapshot), owner_(snapshot.userId), team_(snapshot.scope_team()) {}

    // The order matters: the protected ids must be in place before anything is deleted, and the
    // old rows must be gone before the new ones come, or clear_scope() would delete what was just
    // inserted. A failure returns at once and leaves the work half done, so the caller has to roll
    // back.
    Result<Outcome, CacheError> run() {
        TRY(explain("Failed to record the entries the snapshot leaves alone: {}", load_snapshot_keep_ids()));
        const std::string scope = team_ ? "team snapshot scope " + *team_ : "global snapshot scope";
        TRY(explain("Failed to clear {}: {}", clear_scope(), scope));
        Outcome outcome{.scope = team_ ? "team" : "global",
                        .scopeId = team_,
                        .syncTimestamp = snapshot_.syncTimestamp,
                        .snapshotCursor = snapshot_.snapshotCursor};
        for (const Kind& kind : kinds)
            outcome.*kind.written = TRY(insert_entries(kind));
        outcome.teamKeysWritten = TRY(insert_team_keys());
        outcome.syncStateRowsWritten = TRY(write_sync_state_snapshot());
        // The key contains the account but no team, so a team's snapshot updates it too. For user
        // "u1" and timestamp 1700 it stores "1700" under "last_full_sync:u1".
        TRY(explain(
            "Failed to upsert last_full_sync metadata: {}",
            write_metadata(database_, "last_full_sync:" + owner_, std::to_string(snapshot_.syncTimestamp))));
        TRY(database_.execute("DELETE FROM temp.snapshot_keep_ids"));
        return outcome;
    }

  private:
    Result<void, SqlError> load_snapshot_keep_ids() {
        // The temporary table lives as long as the connection, so ids from an earlier snapshot
        // must not protect rows in this one.
        TRY(database_.execute("DELETE FROM temp.snapshot_keep_ids"));
        // The id is the primary key, and OR IGNORE lets the list name the same id twice without
        // failing the snapshot.
        Statement insert =
            TRY(database_.prepare("INSERT OR IGNORE INTO temp.snapshot_keep_ids (id) VALUES (?1)"));
        for (const std::string& id : snapshot_.keepLocalIds.value_or(std::vector<std::string>()))
            TRY(insert.run(id));
        return {};
    }

    // Deletes the unprotected cloud rows that the snapshot is about to replace. Rows with source
    // 'device' don't match. A global snapshot clears the account's rows of each kind, a team's
    // snapshot only those that belong to the team or are moving into it.
    Result<void, SqlError> clear_scope() {
        const std::string rows = "WHERE cacheOwnerUserId = ?1 AND source = 'cloud'";
        for (const Kind& kind : kinds) {
            // In SQL, NOT binds more loosely than IN, so "NOT id IN (...)" negates the whole
            // membership test.
            const std::string unprotected =
                fmt::format("DELETE FROM {} {} AND NOT {}", kind.table, rows, is_protected);
            if (!team_) {
                TRY(database_.execute(unprotected, owner_));
                continue;
            }
            TRY(database_.execute(unprotected + " AND teamId = ?2", owner_, *team_));
            // An entry that has moved into the team still lies in its old place in the cache, where only its
            // id finds it.
            Statement clear_moved = TRY(database_.prepare(unprotected + " AND id = ?2"));
            // Say host h1 is cached without a team and the snapshot of team t1 lists it with
            // teamId t1. The delete by team misses that row, and this one removes it. Entries that
            // don't name the snapshot's team leave the cached row of their id alone.
            for (const Entry& entry : snapshot_.*kind.entries)
                if (entry.teamId == team_)
                    TRY(clear_moved.run(owner_, entry.id));
        }
        // The protected ids don't apply to team keys and sync state. For a team, only its own key
        // and its 'team' row go, and the account's 'user' row stays.
        if (team_) {
            TRY(database_.execute("DELETE FROM cache_team_keys " + rows + " AND teamId = ?2", owner_,
                                  *team_));
            TRY(database_.execute("DELETE FROM sync_state " + rows + " AND id = ?2 AND type = 'team'", owner_,
                                  *team_));
        } else {
            // Without a team, the rows of all teams go. Those the snapshot still mentions are
            // written again later, so a team that the account no longer has disappears from the
            // cache.
            TRY(database_.execute("DELETE FROM cache_team_keys " + rows, owner_));
            TRY(database_.execute("DELETE FROM sync_state " + rows, owner_));
        }
        return {};
    }

    // Counts rows written, not entries received: if two of five hosts are held back by the
    // conditions of the insert, the result is 3.
    Result<std::uint64_t, CacheError> insert_entries(const Kind& kind) {
        auto writer = TRY(EntryWriter::prepare(database_, kind));
        std::uint64_t written = 0;
        for (const Entry& entry : snapshot_.*kind.entries) {
            // Comparing the member pointer tells whether this is the fingerprint list. A bad hash
            // costs only its own entry; returning an error here would roll back the whole
            // snapshot.
            if (kind.entries == &Payload::fingerprints && !is_lookup_hash(entry.hostnameHash)) {
                log::warn(
                    "[Cache] Skipping fingerprint snapshot entry {} with a missing or malformed hostnameHash",
                    entry.id);
                continue;
            }
            written += TRY(
                explain("Failed to insert {} {}: {}", writer.write(owner_, entry), kind.full_name, entry.id));
        }
        return written;
    }

    // Blank roles, payloads and nonces are stored as NULL. The keys carry no time of their own, so
    // updatedAt takes the snapshot's timestamp.
    Result<std::uint64_t, CacheError> insert_team_keys() {
        Statement insert = TRY(
            explain("Failed to prepare team-key insert: {}",
                    database_.prepare(
                        "INSERT INTO cache_team_keys (cacheOwnerUserId, teamId, source, role, encryptedTek, "
                        "tekNonce, tekVersion, encryptedPayload, payloadNonce, inviteStatus, updatedAt) "
                        "VALUES (?1, ?2, 'cloud', ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10)")));
        for (const FullSyncSnapshotTeamKey& key : snapshot_.teamKeys) {
            const auto role = unless_blank(key.role);
            const auto payload = unless_blank(key.encryptedPayload);
            const auto nonce = unless_blank(key.payloadNonce);
            const auto status = key.inviteStatus.value_or("accepted");
            TRY(explain("Failed to insert team key {}: {}",
                        insert.run(owner_, key.teamId, role, key.encryptedTek, key.tekNonce, key.tekVersion,
                                   payload, nonce, status, snapshot_.syncTimestamp),
                        key.teamId));
        }
        // The list's size is the number of rows, because the first insert that fails ends the
        // method.
        return snapshot_.teamKeys.size();
    }

    // A team's snapshot writes one row, for that team. A global one writes a row for the account
    // and one for each team it mentions, so three teams give 4.
    Result<std::uint64_t, CacheError> write_sync_state_snapshot() {
        if (team_) {
            TRY(upsert_sync_state_row(*team_, "team"));
            return 1;
        }
        TRY(upsert_sync_state_row(owner_, "user"));
        const auto teams = collect_team_ids();
        for (const std::string& team : teams)
            TRY(upsert_sync_state_row(team, "team"));
        return 1 + teams.size();
    }

    // A team may appear only in entries, or only in the team keys, so both are searched; the set
    // removes repeats.
    std::set<std::string> collect_team_ids() const {
        std::set<std::string> teams;
        for (const Kind& kind : kinds)
            for (const Entry& entry : snapshot_.*kind.entries)
                if (entry.teamId)
                    teams.insert(*entry.teamId);
        // Team keys don't pass through tidy() as entries do, so a blank id has to be caught here.
        for (const FullSyncSnapshotTeamKey& key : snapshot_.teamKeys)
            if (!is_blank(key.teamId))
                teams.insert(key.teamId);
        return teams;
    }

    // The snapshot's timestamp fills both sync times and its cursor all three cursor columns, so
    // that they agree on the state just stored. Version, connection flag and recovery reason are
    // reset, and a blank health counts as absent.
    Result<void, CacheError> upsert_sync_state_row(const std::string& id, std::string_view type) {
        const std::string health = unless_blank(snapshot_.syncHealth).value_or("healthy");
        TRY(explain("Failed to upsert sync state {}: {}",
                    database_.execute(
                        "INSERT INTO sync_state (cacheOwnerUserId, id, type, source, lastFullSync, "
                        "lastIncrementalSync, lastAppliedCursor, lastVerifiedCursor, lastFullSyncCursor, "
                        "syncVersion, websocketConnected, syncHealth, recoveryReason) "
                        "VALUES (?1, ?2, ?3, 'cloud', ?4, ?4, ?5, ?5, ?5, 0, 0, ?6, NULL) "
                        "ON CONFLICT (cacheOwnerUserId, id, type, source) DO UPDATE SET "
                        "lastFullSync = excluded.lastFullSync, "
                        "lastIncrementalSync = excluded.lastIncrementalSync, "
                        "lastAppliedCursor = excluded.lastAppliedCursor, "
                        "lastVerifiedCursor = excluded.lastVerifiedCursor, "
                        "lastFullSyncCursor = excluded.lastFullSyncCursor, syncVersion = 0, "
                        "websocketConnected = 0, syncHealth = excluded.syncHealth, recoveryReason = NULL",
                        owner_, id, type, snapshot_.syncTimestamp, snapshot_.snapshotCursor, health),
                    id));
        return {};
    }

    // The object borrows the database and the snapshot, and owner_ refers to the userId inside
    // that snapshot, so both must outlive it. team_ is a copy, because scope_team() returns a new
    // value.
    Database& database_;
    const Payload& snapshot_;
    const std::string& owner_;
    const std::optional<std::string> team_;
};

} // namespace

// Capital letters are refused: 64 characters with one "A" among them don't pass.
bool is_lookup_hash(const std::optional<std::string>& text) {
    return text && text->size() == 64 && text->find_first_not_of("0123456789abcdef") == text->npos;
}

// Must run before the entries reach Application, which compares teamId directly or tests only
// whether it is set. A blank teamId left in place would count as a team there.
void tidy(FullSyncSnapshotEntry& entry) {
    for (auto* reference :
         {&entry.teamId, &entry.personalWorkspaceId, &entry.folder, &entry.folderId, &entry.parentId})
        *reference = unless_blank(std::move(*reference));
    // The insert names these columns explicitly, and SQLite applies a column's default only when
    // the column is left out. An absent value would arrive as NULL.
    entry.favorite = entry.favorite.value_or(false);
    entry.sortOrder = entry.sortOrder.value_or(0);
}

std::optional<std::string> FullSyncSnapshotPayload::scope_team() const {
    return unless_blank(teamId);
}

// Gives, for example, "scope=team scope_id=t1 snapshot_cursor=42", or "scope=global scope_id=None
// snapshot_cursor=None".
std::string FullSyncSnapshotPayload::describe_scope() const {
    const auto team = scope_team();
    return fmt::format("scope={} scope_id={} snapshot_cursor={}", team ? "team" : "global",
                       team.value_or("None"), snapshotCursor ? std::to_string(*snapshotCursor) : "None");
}

// An entry with a team stays, whichever user it names. One without a team stays only if its userId
// equals the snapshot's, so an entry that has neither is dropped. It checks for blank team ids
// itself and so doesn't depend on tidy(). Applying a snapshot doesn't call it; that is up to the
// caller.
std::size_t drop_foreign_personal_rows(FullSyncSnapshotPayload& snapshot) {
    std::size_t dropped = 0;
    for (const Kind& kind : kinds)
        dropped += std::erase_if(snapshot.*kind.entries, [&](const Entry& entry) {
            return !unless_blank(entry.teamId) && entry.userId != snapshot.userId;
        });
    return dropped;
}

// Takes the snapshot by value, so tidying doesn't touch the caller's copy. A blank userId is
// refused before the database is used, since the deletes and inserts are bound to that owner.
Result<FullSyncSnapshotApplyResult, CacheError>
apply_full_sync_snapshot_to_connection(Database& database, FullSyncSnapshotPayload snapshot) {
    if (is_blank(snapshot.userId))
        return Fail(CacheError::InvalidState("Full sync snapshot is missing userId"));
    for (const Kind& kind : kinds)
        std::ranges::for_each(snapshot.*kind.entries, tidy);

    const std::string scope = snapshot.describe_scope();
    log::info("[CacheCommands] cache_apply_full_sync_snapshot: BEGIN IMMEDIATE {}", scope);
    // Created before the transaction begins, so a rollback undoes the table's contents but not the
    // table. A later snapshot on the same connection finds it and uses it again.
    TRY(explain("Failed to prepare the list of protected entries: {}",
                database.run_batch("CREATE TEMP TABLE IF NOT EXISTS snapshot_keep_ids (id TEXT PRIMARY KEY) "
                                   "WITHOUT ROWID")));
    auto transaction = TRY(Transaction::begin(database, "full sync transaction"));
    auto outcome = Application(database, snapshot).run();
    // Not wrapped in TRY, because the transaction has to be rolled back and the reason logged
    // before returning. If the rollback fails as well, the error holds both reasons.
    if (!outcome) {
        log::error("[CacheCommands] cache_apply_full_sync_snapshot: ROLLBACK {} reason={}", scope,
                   outcome.error().display());
        TRY(explain("{}; rollback failed: {}", transaction.roll_back(), outcome.error().display()));
        return outcome;
    }
    TRY(transaction.commit());
    log::info("[CacheCommands] cache_apply_full_sync_snapshot: COMMIT {} counts={{vault_keys:{}, "
              "identities:{}, hosts:{}, folders:{}, fingerprints:{}, team_keys:{}, sync_state_rows:{}}}",
              scope, outcome->vaultKeysWritten, outcome->identitiesWritten, outcome->hostsWritten,
              outcome->foldersWritten, outcome->fingerprintsWritten, outcome->teamKeysWritten,
              outcome->syncStateRowsWritten);
    return outcome;
}

} // namespace velith::cache
