/*
 * Checks how a full snapshot from the server replaces what the cache holds of a user's synced
 * data. A snapshot is built as JSON and applied in one transaction, which clears the old rows of
 * its scope, inserts the new entries and records the state of the sync. The scope is the whole
 * account, or one team if teamId is given. Rows of the device itself, changes not yet sent and
 * rows of other users must survive, and a failure must leave the cache as it was.
 */
#include "cache/connection/connection.h"
#include "cache/schema/write_guards.h"
#include "cache/snapshot/full_sync_snapshot.h"
#include "support/cache_rows.h"
#include "support/temporary_folder.h"
#include "utils/json.h"

#include <gtest/gtest.h>

namespace velith::cache {
namespace {

using Texts = std::vector<std::string>;

// The accepted form of a hostname hash: 64 characters, here the lower-case hex digit a.
const std::string hash(64, 'a');

// An entry with the given members beside those that every one has.
std::string entry(const std::string& id, const std::string& members = "") {
    // Given members must end with a comma, since the fixed ones follow directly. The fixed values
    // differ from one another, so a mixed-up column shows in the text the tests compare.
    return R"({"id":")" + id + R"(",)" + members +
           R"("encryptedCek":"k","cekNonce":"n","encryptedPayload":"p","payloadNonce":"m","payloadAad":"a",)"
           R"("cekVersion":1,"dekVersion":2,"schemaVersion":3,"createdAt":4,"updatedAt":5})";
}

class FullSyncSnapshot : public testing::Test {
  protected:
    // The tables that the tests fill come from this call, as opening the database makes none.
    FullSyncSnapshot() { EXPECT_TRUE(prepare_cache_connection(database_)); }

    // A snapshot for u1, with the given members beside empty lists.
    std::string apply(const std::string& members) {
        std::string text = R"({"userId":"u1","syncTimestamp":-7)";
        // Lists that a test doesn't name are added empty. The search is for the quoted name with
        // its colon anywhere in the text, so a nested member of that name would count as well.
        for (const char* list : {"vaultKeys", "identities", "hosts", "folders", "fingerprints", "teamKeys"})
            if (!members.contains(fmt::format("\"{}\":", list)))
                text += fmt::format(",\"{}\":[]", list);
        // A comma is put before the members, so they must not be empty and must not end with one.
        const auto snapshot = json::read<FullSyncSnapshotPayload>(text + "," + members + "}").value();
        const auto result = apply_full_sync_snapshot_to_connection(database_, snapshot);
        // Success and failure both come back as text: the counts as JSON, or the detail of the
        // error.
        return result ? json::to_text(*result) : result.error().detail();
    }

    // A row of a synced table, of u1 unless said otherwise.
    void add(const std::string& table, const std::string& id, const std::string& source = "cloud",
             const std::string& team = "", const std::string& owner = "u1") {
        support::add_row(database_, table,
                         {{"id", id}, {"source", source}, {"teamId", team}, {"cacheOwnerUserId", owner}});
    }

    Texts rows(const std::string& columns, const std::string& table) {
        // Several columns are joined with || into one text. In SQL a NULL would make the whole
        // text NULL, so callers wrap columns that may be NULL in quote(). Sorting keeps the result
        // independent of the order of insertion.
        return database_.rows<std::string>(fmt::format("SELECT {} FROM {} ORDER BY 1", columns, table))
            .value();
    }

    support::TemporaryFolder folder_;
    Database database_ = open_with_key(folder_ / "cache.db", CacheKey(32)).value();
};

TEST_F(FullSyncSnapshot, TakesThePlaceOfTheCloudsRowsAlone) {
    const Texts tables = {"cache_encrypted_keys", "cache_encrypted_identity", "cache_encrypted_host",
                          "cache_encrypted_folder", "cache_encrypted_fingerprint"};
    for (const std::string& table : tables) {
        // Each table gets a cloud row of u1, a device row of u1 and a cloud row of u2. The first
        // alone belongs to the snapshot's scope, and it must go even though the snapshot is empty.
        add(table, "old");
        add(table, "own", "device");
        add(table, "other", "cloud", "", "u2");
    }
    // The key and sync state of team t0 must go too: a global snapshot that doesn't mention a team
    // means that the user no longer has it.
    support::add_row(database_, "cache_team_keys", {{"cacheOwnerUserId", "u1"}, {"teamId", "t0"}});
    support::add_row(database_, "sync_state", {{"cacheOwnerUserId", "u1"}, {"id", "t0"}, {"type", "team"}});

    // A blank teamId counts as none, so the scope is global. The one state row written is that of
    // the user.
    EXPECT_EQ(
        apply(R"("teamId":" ","snapshotCursor":null)"),
        R"({"scope":"global","scopeId":null,"syncTimestamp":-7,"snapshotCursor":null,"vaultKeysWritten":0,)"
        R"("identitiesWritten":0,"hostsWritten":0,"foldersWritten":0,"fingerprintsWritten":0,)"
        R"("teamKeysWritten":0,"syncStateRowsWritten":1})");
    for (const std::string& table : tables)
        EXPECT_EQ(rows("id", table), (Texts{"other", "own"})) << table;
    EXPECT_EQ(rows("teamId", "cache_team_keys"), Texts());
    EXPECT_EQ(rows("id || type || syncHealth", "sync_state"), Texts{"u1userhealthy"});
    // The time of the sync is kept per user in the metadata, here as the key last_full_sync:u1
    // with the value -7.
    EXPECT_EQ(rows("key || value", "cache_metadata WHERE key LIKE 'last%'"), Texts{"last_full_sync:u1-7"});
}

TEST_F(FullSyncSnapshot, StoresEntriesAsTheyWereSent) {
    // Blank texts aren't treated alike: the blank userId of this key is stored as it is, while a
    // blank folder, teamId or role below becomes NULL.
    const std::string team = R"("userId":" ","teamId":"t1","personalWorkspaceId":"w",)";
    // Of four fingerprints one is written: a hash that is too short, in upper case or absent drops
    // the entry without failing the snapshot. The three state rows are for the user, for t1, which
    // appears just in the vault key, and for t2 from the team keys.
    EXPECT_EQ(
        apply(
            R"("snapshotCursor":9,"syncHealth":"slow","vaultKeys":[)" +
            entry("k", team + R"("folder":" x",)") + R"(],"identities":[)" +
            entry("i", R"("folder":" ","lastUsedAt":6,)") + R"(],"hosts":[)" +
            entry("h", R"("folderId":"f","favorite":true,"sortOrder":-1,)") + R"(],"folders":[)" +
            entry("f", R"("parentId":"g","teamId":" ","favorite":null,)") + R"(],"fingerprints":[)" +
            entry("p", R"("hostnameHash":")" + hash + R"(",)") + "," +
            entry("short", R"("hostnameHash":"a",)") + "," +
            entry("upper", R"("hostnameHash":")" + std::string(64, 'A') + R"(",)") + "," + entry("none") +
            R"(],"teamKeys":[{"teamId":"t2","role":" ","encryptedTek":"e","tekNonce":"n","tekVersion":3}])"),
        R"({"scope":"global","scopeId":null,"syncTimestamp":-7,"snapshotCursor":9,"vaultKeysWritten":1,)"
        R"("identitiesWritten":1,"hostsWritten":1,"foldersWritten":1,"fingerprintsWritten":1,)"
        R"("teamKeysWritten":1,"syncStateRowsWritten":3})");

    // The columns shared by the five entry tables. For the values that entry() gives they join to
    // knpma12345.
    const std::string sealed =
        "encryptedCek || cekNonce || encryptedPayload || payloadNonce || payloadAad || "
        "cekVersion || dekVersion || schemaVersion || createdAt || updatedAt";
    const std::pair<std::string, std::string> columns[] = {
        {"cache_encrypted_keys", "quote(userId) || teamId || personalWorkspaceId || folder || favorite"},
        {"cache_encrypted_identity", "quote(folder) || quote(userId) || lastUsedAt"},
        {"cache_encrypted_host", "folderId || favorite || sortOrder"},
        {"cache_encrypted_folder", "parentId || quote(teamId) || favorite || sortOrder"},
        {"cache_encrypted_fingerprint", "hostnameHash"},
    };
    Texts stored;
    for (const auto& [table, own] : columns)
        stored.push_back(rows(sealed + " || ' ' || " + own, table).at(0));
    // The first text reads as the blank userId in quotes, team t1, workspace w, folder " x" and
    // favorite 0. In the folder's row, a favorite of null and an absent sortOrder both become 0.
    EXPECT_EQ(stored, (Texts{"knpma12345 ' 't1w x0", "knpma12345 NULLNULL6", "knpma12345 f1-1",
                             "knpma12345 gNULL00", "knpma12345 " + hash}));
    // The server sent neither an invite status nor a time for the team key: the status becomes
    // accepted, and the time is that of the snapshot, -7.
    EXPECT_EQ(rows("teamId || quote(role) || encryptedTek || tekVersion || inviteStatus || updatedAt",
                   "cache_team_keys"),
              Texts{"t2NULLe3accepted-7"});
    EXPECT_EQ(rows("id || lastFullSync || lastFullSyncCursor || syncHealth", "sync_state"),
              (Texts{"t1-79slow", "t2-79slow", "u1-79slow"}));
}

TEST_F(FullSyncSnapshot, LeavesAloneWhatThisDeviceKnowsBetter) {
    // These rows are added without the payloadAad that entry() sends. The comparison with 'a'
    // below thus gives 0 for a row left as it was and 1 for one written from the snapshot.
    add("cache_encrypted_host", "changed");
    add("cache_encrypted_host", "own", "device");
    // A deletion still waiting to be sent. The snapshot has the host because the server doesn't
    // know of the deletion yet, and writing it would bring the host back.
    support::add_row(database_, "sync_queue",
                     {{"cacheOwnerUserId", "u1"}, {"entityId", "deleted"}, {"operation", "delete"}});
    // This fingerprint has the same user and hash as the entry p2 sent below, under another id.
    support::add_row(database_, "cache_encrypted_fingerprint",
                     {{"cacheOwnerUserId", "u1"}, {"id", "p1"}, {"userId", "u1"}, {"hostnameHash", hash}});
    const std::string hosts = entry("changed") + "," + entry("own") + "," + entry("deleted") + "," +
                              entry("unknown") + "," + entry("new");
    // The list names p1 twice, which must do no harm. It also names unknown, for which there is
    // neither a row nor a queued change, so there is nothing to protect and the entry is written.
    const std::string result = apply(R"("keepLocalIds":["changed","deleted","unknown","p1","p1"],"hosts":[)" +
                                     hosts + R"(],"fingerprints":[)" +
                                     entry("p2", R"("userId":"u1","hostnameHash":")" + hash + R"(",)") + "]");
    // The two hosts written are unknown and new. Fingerprint p2 isn't written, because the kept p1
    // already stands for the same host.
    EXPECT_NE(result.find(R"("hostsWritten":2,"foldersWritten":0,"fingerprintsWritten":0)"), result.npos)
        << result;
    EXPECT_EQ(rows("id || source || (payloadAad = 'a')", "cache_encrypted_host"),
              (Texts{"changedcloud0", "newcloud1", "owndevice0", "unknowncloud1"}));
    EXPECT_EQ(rows("id", "cache_encrypted_fingerprint"), Texts{"p1"});

    // The list holds for one snapshot.
    apply(R"("hosts":[)" + entry("changed") + "]");
    // Without the list, changed is now overwritten, and the two hosts the new snapshot lacks are
    // removed. The device's own row remains, though no list ever named it.
    EXPECT_EQ(rows("id || (payloadAad = 'a')", "cache_encrypted_host"), (Texts{"changed1", "own0"}));
}

TEST_F(FullSyncSnapshot, OfATeamReplacesItsEntriesWhereverTheyLay) {
    const std::string in_team = R"("teamId":"t1",)";
    // Host gone lies in the team and isn't sent again, moved and kept lie outside it and are sent
    // as its entries, and else belongs to another team.
    for (const auto& [id, team] : {std::pair("gone", "t1"), {"moved", ""}, {"kept", ""}, {"else", "t2"}})
        add("cache_encrypted_host", id, "cloud", team);
    for (const std::string team : {"t1", "t2"}) {
        support::add_row(database_, "cache_team_keys", {{"cacheOwnerUserId", "u1"}, {"teamId", team}});
        support::add_row(database_, "sync_state",
                         {{"cacheOwnerUserId", "u1"}, {"id", team}, {"type", "team"}});
    }
    EXPECT_EQ(
        apply(R"("teamId":"t1","keepLocalIds":["kept"],"hosts":[)" + entry("moved", in_team) + "," +
              entry("kept", in_team) + "]"),
        R"({"scope":"team","scopeId":"t1","syncTimestamp":-7,"snapshotCursor":null,"vaultKeysWritten":0,)"
        R"("identitiesWritten":0,"hostsWritten":1,"foldersWritten":0,"fingerprintsWritten":0,)"
        R"("teamKeysWritten":0,"syncStateRowsWritten":1})");
    // Row moved was personal before. It has to be cleared by its id, since clearing the rows of t1
    // alone would leave it to clash with the entry of the same owner, id and source. Row kept is
    // on the list and stays personal.
    const Texts hosts = {"else t2", "kept ", "moved t1"};
    EXPECT_EQ(rows("id || ' ' || teamId", "cache_encrypted_host"), hosts);
    // The snapshot has no team keys, so that of t1 goes, while the key and state of t2 lie outside
    // its scope.
    EXPECT_EQ(rows("teamId", "cache_team_keys"), Texts{"t2"});
    EXPECT_EQ(rows("id || syncHealth", "sync_state"), (Texts{"t1healthy", "t2idle"}));

    // What the team doesn't own is no part of its snapshot.
    EXPECT_EQ(apply(R"("teamId":"t1","hosts":[)" + entry("new", in_team) + "," + entry("else") + "]"),
              "Failed to insert host else: UNIQUE constraint failed: cache_encrypted_host.cacheOwnerUserId, "
              "cache_encrypted_host.id, cache_encrypted_host.source");
    // Row moved is still there, although this snapshot lacks it and would have cleared it, and new
    // is absent: the rollback undid both the clearing and the insertion.
    EXPECT_EQ(rows("id || ' ' || teamId", "cache_encrypted_host"), hosts);
    EXPECT_FALSE(database_.in_transaction());
}

TEST_F(FullSyncSnapshot, LosesEntriesOfOtherUsersButNotOfTeams) {
    FullSyncSnapshotPayload snapshot{.userId = "u1"};
    // Host a is the user's own and e belongs to a team, so these stay. Dropped are b of another
    // user, c without a user, and d, whose blank team counts as none.
    const auto hosts = "[" + entry("a", R"("userId":"u1",)") + "," + entry("b", R"("userId":"u2",)") + "," +
                       entry("c") + "," + entry("d", R"("userId":"u2","teamId":" ",)") + "," +
                       entry("e", R"("userId":"u2","teamId":"t1",)") + "]";
    snapshot.hosts = json::read<std::vector<FullSyncSnapshotEntry>>(hosts).value();
    // The snapshot is changed in place, and the number of entries removed is returned.
    EXPECT_EQ(drop_foreign_personal_rows(snapshot), 3u);
    ASSERT_EQ(snapshot.hosts.size(), 2u);
    EXPECT_EQ(snapshot.hosts[0].id + snapshot.hosts[1].id, "ae");
    // A blank userId is refused before anything is written, as the rows would have no owner.
    snapshot.userId = " ";
    EXPECT_EQ(apply_full_sync_snapshot_to_connection(database_, snapshot).error(),
              CacheError::InvalidState("Full sync snapshot is missing userId"));
}

TEST_F(FullSyncSnapshot, TellsOfARollbackThatFailed) {
    // Denying this one statement makes the rollback fail while the rest of the work is allowed.
    ASSERT_TRUE(database_.set_authorizer([](const SqlAccess& access) {
        return access.subject == "ROLLBACK" ? SqlDecision::deny : SqlDecision::allow;
    }));
    const auto host = entry("h", R"("userId":"u1",)");
    // The same host twice breaks the uniqueness of owner, id and source on the second insertion,
    // and this starts the rollback.
    const auto failure = apply(R"("hosts":[)" + host + "," + host + "]");
    // The message must name both failures, the cause first. Reporting the rollback alone would
    // hide why it was needed.
    EXPECT_TRUE(failure.starts_with("Database operation failed: Failed to insert host h: ")) << failure;
    EXPECT_TRUE(failure.ends_with("; rollback failed: not authorized")) << failure;
}

} // namespace
} // namespace velith::cache
