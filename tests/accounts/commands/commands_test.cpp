/*
 * Checks the commands that work on the settings and the cache as a whole: decrypting settings,
 * taking in a full sync, wiping, and running SQL. The first two tests show that the account is
 * checked before anything else, the third what keeps a wipe from deleting the cache, and the last
 * how an exception differs from an ordinary cache error. Tests that need rows open the cache with
 * cache_init_device first, since nothing in the fixture does so.
 */
#include "cache/files/pending_note.h"
#include "cache/files/set_aside.h"
#include "cache/store/page_answer.h"
#include "calls.h"
#include "utils/files.h"

namespace velith::accounts {
namespace {

// The record is fixed ciphertext that opens with the DEK set by sign_in, so changing that key
// breaks this test.
TEST_F(AccountCommands, OpenTheSettingsOfTheSignedInAccountAlone) {
    const std::string record =
        R"({"userId":"u1","encryptedCek":"V6McqCgqbsb8p+UrHPkwGgnIQyokHwcHuFGeFiEbR8m3K1TdTamwggiqgQeV3/q7",)"
        R"("cekNonce":"AQEBAQEBAQEBAQEB","encryptedPayload":"BsFDfQAbsn9YKvOWdKWv3pZPcXKzp4LF23Cx7kRvsHU=",)"
        R"("payloadNonce":"AgICAgICAgICAgIC",)"
        R"("payloadAad":"user_id:u1|entry_id:settings-u1|type:settings|version:1"})";
    const std::string arguments = R"({"expectedUserId":"u1","record":)" + record + "}";
    const std::string mismatch = R"("Account mismatch: the request is for user u1 but )";
    EXPECT_EQ(call("settings_decrypt", arguments), mismatch + R"(no account is signed in")");
    sign_in("u2");
    EXPECT_EQ(call("settings_decrypt", arguments), mismatch + R"(user u2 is signed in")");
    sign_in("u1");
    // The plain text is itself JSON and is answered as a JSON string, hence the escaped quotes.
    EXPECT_EQ(call("settings_decrypt", arguments), R"("{\"theme\":\"dark\"}")");
}

TEST_F(AccountCommands, TakeSnapshotsForTheSignedInAccountAlone) {
    const std::string name = "cache_apply_full_sync_snapshot";
    auto snapshot = [](const std::string& hosts) {
        return R"({"snapshot":{"userId":"u2","syncTimestamp":1,"vaultKeys":[],"identities":[],"hosts":[)" +
               hosts + R"(],"folders":[],"fingerprints":[],"teamKeys":[]}})";
    };
    EXPECT_EQ(call(name, snapshot("")),
              R"("Account mismatch: the request is for user u2 but no account is signed in")");
    sign_in("u2");
    // The account now fits, so the answer gets as far as the cache, which isn't open yet.
    EXPECT_EQ(call(name, snapshot("")), R"("Cache is in an invalid state.")");
    EXPECT_EQ(call("cache_init_device"), R"("\"ready\"")");
    // Gives both users a row from each source, to show which of the four a snapshot for u2
    // replaces.
    for (const std::string user_id : {"u1", "u2"})
        for (const std::string source : {"cloud", "device"})
            add("cache_encrypted_host", user_id, source);
    // An entry of somebody else's is no part of the vault.
    EXPECT_EQ(
        call(name,
             snapshot(R"({"id":"h","userId":"u1","encryptedCek":"","cekNonce":"","encryptedPayload":"",)"
                      R"("payloadNonce":"","payloadAad":"","cekVersion":1,"dekVersion":1,)"
                      R"("schemaVersion":1,"createdAt":1,"updatedAt":1})")),
        R"({"scope":"global","scopeId":null,"syncTimestamp":1,"snapshotCursor":null,"vaultKeysWritten":0,)"
        R"("identitiesWritten":0,"hostsWritten":0,"foldersWritten":0,"fingerprintsWritten":0,)"
        R"("teamKeysWritten":0,"syncStateRowsWritten":1})");
    // The snapshot stands for what the server has of u2, so just the row u2 cloud is gone. Its
    // device row and both rows of u1 stay, and the host that belongs to u1 was not written.
    EXPECT_EQ(rows("cache_encrypted_host"), (Texts{"u1 cloud", "u1 device", "u2 device"}));
}

TEST_F(AccountCommands, WipeTheCacheWhenNobodyElseNeedsIt) {
    const std::string name = "cache_wipe_local_data";
    call("cache_init_device");
    for (const std::string user_id : {"u1", "u2"})
        add("sync_queue", user_id, "cloud");
    // Without a user no rows are removed, and what is still queued for u1 and u2 prevents the
    // wipe.
    EXPECT_EQ(call(name), "false");
    EXPECT_EQ(rows("sync_queue"), (Texts{"u1 cloud", "u2 cloud"}));
    // The rows of u1 go, but false says that the cache itself stays, as u2 still has something
    // queued.
    EXPECT_EQ(call(name, R"({"userId":"u1"})"), "false");
    EXPECT_EQ(rows("sync_queue"), Texts{"u2 cloud"});

    // What a copy still has for the cache keeps it, too, but this account's rows won't come back.
    const auto copy = cache::next_set_aside_path(device_.file());
    ASSERT_TRUE(replace_file(copy, "x"));
    // The note says that the copy still holds something to bring over, here for the group *.
    ASSERT_TRUE(cache::write_pending_note(copy, {.groups = {"*"}}));
    EXPECT_EQ(call(name, R"({"userId":"u2"})"), "false");
    EXPECT_EQ(rows("sync_queue"), Texts());
    // The rows of u2 are gone from the cache but may still be in the copy. The note remembers the
    // account, so that they are left out when the copy is read.
    EXPECT_EQ(cache::read_pending_note(copy).value()->removedAccounts.value, Texts{"u2"});

    // With an empty note the copy is no longer a reason to keep anything, and the wipe takes it
    // along with the cache.
    ASSERT_TRUE(cache::write_pending_note(copy, {}));
    EXPECT_EQ(call(name, R"({"userId":"u2"})"), "true");
    EXPECT_TRUE(std::filesystem::is_empty(folder_.path()));
    EXPECT_EQ(call("cache_is_initialized"), "false");
    EXPECT_EQ(call("cache_init", R"({"userId":"u3"})"), R"("\"ready\"")");
    EXPECT_EQ(call("cache_is_initialized"), "true");
}

TEST_F(AccountCommands, TellAFaultInTheirOwnCodeApart) {
    const std::string statement = R"({"sql":"SELECT 1 AS a","params":[],"method":"all"})";
    EXPECT_EQ(call("cache_execute_sql", statement), R"("Cache is in an invalid state.")");
    call("cache_init_device");
    EXPECT_EQ(call("cache_execute_sql_batch", R"({"statements":[)" + statement + "]}"),
              R"([{"rows":[{"a":1}],"columns":["a"],"rowsAffected":0,"lastInsertRowid":null}])");
    // Throws where a cache error would be returned. The command answers with the exception's text
    // instead of ending the program.
    const auto fault =
        run_cache_command("test", device_.slot, [](cache::Database&) -> Result<int, CacheError> {
            throw std::runtime_error("broken");
        });
    EXPECT_EQ(fault.error(), "Task execution error: broken");
    // After a throw the slot doesn't serve the next command, and the message differs from that of
    // a cache never opened.
    EXPECT_EQ(call("cache_execute_sql", statement), R"("Failed to connect to local cache.")");
}

} // namespace
} // namespace velith::accounts
