/*
 * Checks what the device remembers of its accounts: the server each one signs in with, its
 * profile, the order in which accounts are listed, and when a local vault gives way to a recorded
 * account. An account can appear in up to three tables, account_registry, the local accounts and
 * local_vault, and the fixture has one helper to fill each. Most tests put an account into several
 * of them and check which one decides. Rows are written through helpers that take the device's
 * keys, while plain SQL is used to change them behind those keys.
 */
#include "cache/account_registry/account_list.h"
#include "cache/account_registry/local_vault_list.h"
#include "cache/row_mac/row_kinds.h"
#include "crypto/primitives.h"
#include "support/cache_rows.h"
#include "support/test_cache.h"
#include "utils/json.h"

#include <gtest/gtest.h>

namespace velith::cache {
namespace {

const std::string cloud = "https://api.velith.invalid";

TEST(ServerConfig, FitsTheServerThatTheAccountSignsInWith) {
    using Url = std::optional<std::string>;

    struct Case {
        std::string auth_url;
        std::string mode;
        Url self_hosted_url;
        // Holds either the accepted origin, with " for " and the self-hosted URL if there is one,
        // or the text of the error, so that one comparison covers both outcomes.
        std::string answer;
    };

    const Case cases[] = {
        {cloud + "/auth", "cloud", {}, cloud},
        {cloud, "cloud", "\u2003 ", cloud},
        {cloud, "cloud", "https://own", "A cloud account has no self-hosted URL"},
        {cloud, "Cloud", {}, "Unknown server mode: Cloud"},
        {"https://own:8443/api", "standalone", " https://own:8443/x ",
         "https://own:8443 for  https://own:8443/x "},
        {"wss://own", "standalone", "https://own", "https://own for https://own"},
        {"wss://own", "standalone", "http://own",
         "Auth origin https://own does not fit a standalone account on http://own"},
        {"https://own", "standalone", " ", "A standalone account needs its self-hosted URL"},
        {"https://own", "standalone", {}, "A standalone account needs its self-hosted URL"},
        {"mailto:x", "standalone", {}, "URL has no origin"},
    };
    for (const auto& [auth_url, mode, self_hosted_url, answer] : cases) {
        const auto server = validate_server_config(auth_url, mode, self_hosted_url);
        const auto own = server && server->selfHostedUrl ? " for " + *server->selfHostedUrl : "";
        EXPECT_EQ(server ? server->authOrigin + own : server.error(), answer);
    }
}

class DeviceAccounts : public testing::Test {
  protected:
    void record(const std::string& user_id, AccountProfile profile = {.email = "e"}, std::int64_t now = 1) {
        // A failed ASSERT leaves only this helper, so the test goes on without the record.
        ASSERT_TRUE(record_account(database_, keys_, user_id, {cloud, "cloud", {}}, std::move(profile), now));
    }

    void add_vault(const std::string& user_id, crypto::LocalVaultWrap wrap = crypto::DeviceWrap(),
                   crypto::SigningKeyPair signing = {}) {
        ASSERT_TRUE(local_vault::insert(database_, keys_,
                                        {.userId = user_id,
                                         .displayName = "Laptop",
                                         .wrap = std::move(wrap),
                                         .signing = std::move(signing),
                                         .updatedAt = 7}));
    }

    void add_local_account(const std::string& user_id, std::int64_t last_used_at) {
        // The row goes through write_authenticated_row() because it needs a mac made with the
        // device's keys. A plain INSERT couldn't supply one.
        const LocalAccountRow row{
            .userId = user_id, .lastUsedAt = last_used_at, .remembered = true, .status = "active"};
        ASSERT_TRUE(write_authenticated_row(database_, row_sql<LocalAccountRow>().insert, row, keys_));
    }

    std::optional<AccountProfile> profile(const std::string& user_id) {
        // The account must be in the registry, as at() throws otherwise. An empty result means
        // that it is recorded but has no usable profile.
        return load_registry(database_, keys_).value().at(user_id).profile;
    }

    std::string listed(const std::optional<std::string>& active = {}) {
        std::string users;
        for (const auto& entry : list_accounts_in_conn(database_, keys_, active).value())
            users += entry.userId + (entry.isActive ? "! " : " ");
        return users;
    }

    support::TestCache cache_;
    Database& database_ = cache_.database;
    const CachedDeviceKeys& keys_ = cache_.keys;
};

TEST_F(DeviceAccounts, KeepTheSignInMethodThatIsKnown) {
    record("u1", {.email = "a@x", .name = "A", .signInMethod = "google"});
    // This sign-in names no method, so "google" stays. The name isn't kept in the same way: "A"
    // becomes null.
    record("u1", {.email = "b@x"});
    EXPECT_EQ(json::to_text(profile("u1")),
              R"({"email":"b@x","name":null,"image":null,"signInMethod":"google"})");
    record("u1", {.email = "b@x", .signInMethod = "email"});
    EXPECT_EQ(profile("u1")->signInMethod, "email");
    // With no method ever known, the JSON leaves the field out, while a missing name or image is
    // written as null.
    record("u2");
    EXPECT_EQ(json::to_text(profile("u2")), R"({"email":"e","name":null,"image":null})");
}

TEST_F(DeviceAccounts, HaveAProfileOnlyUnderTheirOwnId) {
    record("u1");
    record("u2");
    auto row = read_authenticated_row<AccountRegistryRow>(database_, "WHERE userId = 'u1'").value()->record;
    // Puts the row of u1, profile included, under the id of u2 and gives it a valid mac. The
    // profile must be refused all the same, so it has to be tied to its account by more than the
    // row's mac. The origin can still be read.
    row.userId = "u2";
    const auto& sql = row_sql<AccountRegistryRow>();
    ASSERT_TRUE(write_authenticated_row(database_, sql.update, row, keys_));
    EXPECT_FALSE(profile("u2"));
    EXPECT_EQ(recorded_auth_origin(database_, keys_, "u2"), cloud);
}

TEST_F(DeviceAccounts, LiveWhereTheyAreRecorded) {
    using enum RecordedServer::Kind;
    using keychain::SlotOwner;
    const auto expect = [&](const std::string& user_id, const RecordedServer& server,
                            const keychain::AccountServer& slot, bool is_known = true) {
        EXPECT_EQ(recorded_server(database_, keys_, user_id), server) << user_id;
        EXPECT_EQ(account_server(database_, keys_, user_id).value(), slot) << user_id;
        EXPECT_EQ(is_known_account(database_, keys_, user_id), is_known) << user_id;
    };
    record("in the cloud");
    ASSERT_TRUE(record_account(database_, keys_, "on its own",
                               {"https://own", "standalone", " https://own/x"}, {}, 1));
    add_vault("here");
    add_vault("moved");
    record("moved");
    add_local_account("offline", 1);
    // Within this test a plain cloud is the enumerator that using enum brought in, so the URL of
    // the same name has to be qualified.
    expect("in the cloud", {cloud}, SlotOwner::Server(velith::cache::cloud));
    // The recorded URL keeps its blank and path, while the keychain slot goes by the origin alone.
    expect("on its own", {self_hosted, " https://own/x"}, SlotOwner::Server("https://own"));
    expect("here", {local_vault}, SlotOwner::Local());
    // This account has a vault and a registry row, and the registry decides.
    expect("moved", {cloud}, SlotOwner::Server(velith::cache::cloud));
    // A local account row makes the account known, though it says nothing about the server.
    expect("offline", {unrecorded}, std::nullopt);
    expect("nowhere", {unrecorded}, std::nullopt, false);

    // Changes the mode without making a new mac or giving a self-hosted URL, so these rows stop
    // counting. An account with no other trace becomes unknown, and "moved" falls back to its
    // vault.
    support::run(database_, "UPDATE account_registry SET serverMode = 'standalone'");
    expect("in the cloud", {unrecorded}, std::nullopt, false);
    expect("moved", {local_vault}, SlotOwner::Local());
}

TEST_F(DeviceAccounts, AreListedOnceEach) {
    record("r1", {.email = "r1@x"}, 1);
    record("r2", {}, 2);
    record("l1", {.email = "l1@x"}, 3);
    add_local_account("l1", 1);
    add_local_account("l2", 2);
    add_vault("l2");
    add_vault("r2");
    add_vault("v1");
    // Local accounts come first, the last used ahead, then those that are only recorded, the
    // newest ahead, and then the vault without a record. l1 follows l2 because its last use (1)
    // counts and not its registry time (3).
    EXPECT_EQ(listed("v1"), "l2 l1 r2 r1 v1! ");
    // Five accounts are listed and that is the limit. v1 is among them and needs no new place,
    // while v2 would be the sixth.
    EXPECT_EQ(has_room_for(database_, keys_, "v1"), true);
    EXPECT_EQ(has_room_for(database_, keys_, "v2"), false);
}

TEST_F(DeviceAccounts, TellWhatWouldGoWithThem) {
    record("u1", {.email = "u1@x"});
    add_local_account("u1", 1);
    for (const auto* table : {"sync_queue", "dead_letter_queue", "dead_letter_queue"})
        support::add_row(database_, table, {{"cacheOwnerUserId", "u1"}});
    // Only the first of these four counts as a parked copy: the others are restored, on the move,
    // or have no payload left.
    for (const auto& [status, payload] : {std::pair("pending_manual_review", "p"), std::pair("restored", "p"),
                                          std::pair("moving", "p"), std::pair("pending_manual_review", "")})
        support::add_row(database_, "sync_quarantine",
                         {{"cacheOwnerUserId", "u1"}, {"status", status}, {"payload", payload}});
    for (const auto* source : {"device", "cloud"})
        support::add_row(database_, "cache_encrypted_host", {{"cacheOwnerUserId", "u1"}, {"source", source}});
    support::add_row(database_, "cache_metadata", {{"key", "personal_sync_mode:u1"}, {"value", "device"}});
    support::add_row(database_, "cache_metadata", {{"key", "personal_sync_mode:u2"}, {"value", "device"}});
    // An account that only has a vault is listed as "local", with the vault's display name, an
    // empty email and the vault's time of 7. Its sync mode stays null although the metadata holds
    // one.
    add_vault("u2", crypto::PasswordWrap{{}, {}, {1}});
    EXPECT_EQ(json::to_text(list_accounts_in_conn(database_, keys_, "u1").value()),
              R"([{"userId":"u1","profile":{"email":"u1@x","name":null,"image":null},"serverMode":"cloud",)"
              R"("authOrigin":"https://api.velith.invalid","selfHostedUrl":null,"remembered":true,)"
              R"("hasOfflineSession":false,"offlineExpiresAt":null,"isActive":true,"pendingChanges":1,)"
              R"("refusedChanges":2,"parkedCopies":1,"deviceOnlyEntries":1,"personalSyncMode":"device",)"
              R"("updatedAt":1},)"
              R"({"userId":"u2","profile":{"email":"","name":"Laptop","image":null},"serverMode":"local",)"
              R"("authOrigin":null,"selfHostedUrl":null,"remembered":false,"hasOfflineSession":false,)"
              R"("offlineExpiresAt":null,"isActive":false,"pendingChanges":0,"refusedChanges":0,)"
              R"("parkedCopies":0,"deviceOnlyEntries":0,"personalSyncMode":null,"updatedAt":7}])");
    // A value in another spelling reads as no mode and doesn't make the whole list fail.
    support::run(database_, "UPDATE cache_metadata SET value = 'Device'");
    EXPECT_FALSE(list_accounts_in_conn(database_, keys_, {}).value().front().personalSyncMode);
}

TEST_F(DeviceAccounts, LeaveTheirVaultBehindOnlyForTheSameKey) {
    const auto listed = [&] { return list_still_local(database_, keys_).value().size(); };
    const auto drop = [&](const crypto::SecureBytes& dek) {
        return drop_if_superseded(database_, keys_, "u1", dek.as_array());
    };
    const auto dek = crypto::random_key();
    // The signing pair is made from this key, which ties the vault to it. That is how another key
    // can be told apart below.
    add_vault("u1", crypto::DeviceWrap(), crypto::generate_ed25519_keypair(dek.as_array()).value());
    EXPECT_EQ(listed(), 1u);
    // The key is right, but the account isn't recorded yet, so the vault is all there is and has
    // to stay.
    EXPECT_EQ(drop(dek), false);
    record("u1");
    EXPECT_EQ(listed(), 0u);
    EXPECT_EQ(drop(test::data_key()), false);
    EXPECT_EQ(drop(dek), true);
    // The vault is gone by now, which is a plain false and not an error.
    EXPECT_EQ(drop(dek), false);
}

} // namespace
} // namespace velith::cache
