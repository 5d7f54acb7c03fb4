/*
 * Checks how an account is signed in again from what the device has kept, without asking its
 * server. A restore needs two stored parts: the remembered session, which gives the DEK together
 * with the keychain, and the offline session, whose snapshot comes with a permit signed by the
 * server. The fixture builds valid versions of both, and tests spoil single members to see the
 * reason given. The last two tests run a restore against other threads, to show that it rechecks
 * its data under the key lock and shows no half-finished session.
 */
#include "accounts/local_restore.h"
#include "cache/account_registry/registry.h"
#include "calls.h"
#include "crypto/signing.h"
#include "key_manager/session_key.h"
#include "support/offline_session.h"

#include <atomic>
#include <fmt/format.h>
#include <future>
#include <semaphore>
#include <thread>

namespace velith::accounts {
namespace {

constexpr std::int64_t never = 4102444800000;
const std::string origin = "https://s";
const std::string user = R"({"userId":"u1"})";

// A restore that isn't possible is an ordinary answer with a reason, not an error string like
// other refusals.
std::string refusal(const char* reason) {
    return fmt::format(R"({{"success":false,"userId":null,"snapshotJson":null,"reason":"{}"}})", reason);
}

// An account of a server that has been signed in on this device.
class LocalRestore : public AccountCommands {
  protected:
    // Leaves u1 recorded for the server, with token and permit key in the keychain, and signed in.
    // The cache has to be open first, as the record is written to it.
    LocalRestore() {
        call("cache_init_device");
        EXPECT_TRUE(with_store(device_, [](auto& database, const auto& keys) {
            return cache::record_account(database, keys, "u1", {origin, "cloud", {}}, {.email = "e"}, 1);
        }));
        pin(base64::encode(support::server_key().public_key()));
        sign_in("u1");
    }

    // Replaces the key that permits are checked against. An empty argument takes it away, while
    // the token stays.
    void pin(json::Omitted<std::string> permit_key) {
        EXPECT_TRUE(keychain::change_vault([&](keychain::Vault& vault) -> Result<void, std::string> {
            auto& slot = vault.slot_mut(keychain::SlotOwner::Server(origin), "u1");
            slot.token = SecureString("t");
            slot.permit_key = std::move(permit_key);
            return {};
        }));
    }

    // Needs an open session of u1, whose DEK is wrapped here. Storing again replaces the SEK, so
    // the row has to be written from the same answer.
    void remember() {
        const auto session = json::read<key_manager::SekSessionResult>(call("sek_store_session", user));
        EXPECT_EQ(call("cache_store_remembered_session",
                       fmt::format(R"({{"userId":"u1","encryptedDekLocal":"{}","sekNonce":"{}",)"
                                   R"("dekVersion":1,"createdAt":1}})",
                                   session->encryptedDekLocal, session->sekNonce)),
                  "null");
    }

    // As the page writes it, but with the members in some order of their own.
    struct Snapshot {
        std::string user_id = "u1";
        // Goes into the snapshot's status as it stands, so a test can also leave a member out.
        std::string status = R"("needsRecovery":false,"needsSetup":false)";
        std::int32_t dek_version = 1;
        std::int64_t expires_at = never;
        // Empty means the id of this device.
        std::string device_id = {};
    };

    std::string text(const Snapshot& snapshot) {
        const auto device_id = get_device_keys(device_.keys).value()->device_id_text();
        // The permit repeats user, expiry and DEK version of the snapshot, so changing one of them
        // keeps the two in agreement and tests just the rule meant.
        const auto permit =
            support::signed_permit({.version = 1,
                                    .algorithm = "ed25519",
                                    .userId = snapshot.user_id,
                                    .deviceId = snapshot.device_id.empty() ? device_id : snapshot.device_id,
                                    .expiresAt = snapshot.expires_at,
                                    .dekVersion = snapshot.dek_version,
                                    .sessionId = "s1"});
        // Made once and shared by the tests. The private key is encrypted with SecureDek(), so a
        // restore can open it only if it brings back that same DEK.
        static const auto signing = crypto::generate_ed25519_keypair(SecureDek().as_array()).value();
        return fmt::format(
            R"({{"version":1,"userId":"{}","email":"e","createdAt":1,"lastRefreshedAt":2,"expiresAt":{},)"
            R"("betterAuthSession":{{"user":{{"name":"U"}},"session":{{"token":"secret","expiresAt":3}}}},)"
            R"("encryptionData":{{"encryptedDek":"","dekNonce":"","argon2Salt":"","argon2Params":{{}},)"
            R"("dekVersion":{},"encryptedSigningKey":"{}","signingKeyNonce":"{}"}},)"
            R"("status":{{{},"setupDekVersion":1}},"offlinePermit":{}}})",
            snapshot.user_id, snapshot.expires_at, snapshot.dek_version, signing.encrypted_private_key,
            signing.private_key_nonce, snapshot.status, json::to_text(permit));
    }

    // The snapshot always says createdAt 1; another created_at makes the request disagree with it.
    // The snapshot is sent as a string within the JSON, so it is encoded once more.
    std::string store(const Snapshot& snapshot, std::int64_t created_at = 1) {
        return call("cache_store_offline_session",
                    fmt::format(R"({{"userId":"u1","email":"e","displayName":"U","snapshotJson":{},)"
                                R"("expiresAt":{},"lastRefreshedAt":2,"createdAt":{}}})",
                                json::to_text(text(snapshot)), snapshot.expires_at, created_at));
    }

    std::string restore() { return call("cache_try_restore_local_session"); }

    // Must be the key that sign_in sets, or the signing key in the snapshot won't open.
    static crypto::SecureBytes SecureDek() { return crypto::SecureBytes(Bytes(32, 0x11)); }
};

const std::string corrupt = R"("Cache corruption detected. Please clear cache and re-sync.")";

TEST_F(LocalRestore, StoresOnlySessionsThatHoldAndNeverTheirTokens) {
    EXPECT_EQ(store({.user_id = "u2"}), R"("Snapshot user mismatch")");
    EXPECT_EQ(store({}, 2), R"("Snapshot timestamp mismatch")");
    // The status lacks needsRecovery, and the next snapshot has a permit for another device. Both
    // count as corrupt, while one that has merely expired gets a different answer.
    EXPECT_EQ(store({.status = R"("needsSetup":false)"}), corrupt);
    EXPECT_EQ(store({.device_id = "0"}), corrupt);
    EXPECT_EQ(store({.expires_at = 1}), R"("Cache is in an invalid state.")");
    pin({});
    EXPECT_EQ(store({}), R"("No offline permit key from this account's server is recorded on this device")");
    pin(base64::encode(support::server_key().public_key()));
    // None of the refused snapshots may have left a row behind.
    EXPECT_EQ(call("cache_load_offline_session", user), "null");

    EXPECT_EQ(store({}), "null");
    const auto kept = json::read<std::string>(call("cache_load_offline_session", user)).value();
    // The members come back sorted by name, and the session's token, sent as secret, is empty.
    EXPECT_TRUE(
        kept.starts_with(R"({"betterAuthSession":{"session":{"expiresAt":3,"token":""},"user":{"name")"))
        << kept;
    EXPECT_EQ(call("cache_delete_offline_session", user), "null");
    EXPECT_EQ(call("cache_load_offline_session", user), "null");
    sign_in("u2");
    const std::string mismatch = R"("Account mismatch: the request is for user u1 but user u2 is signed in")";
    EXPECT_EQ(store({}), mismatch);
    EXPECT_EQ(call("cache_load_offline_session", user), mismatch);
    EXPECT_EQ(call("cache_delete_offline_session", user), mismatch);
}

TEST_F(LocalRestore, BringsAnAccountBackWithoutItsServer) {
    // Both parts have to be stored before the logout, as they are made from the open session.
    remember();
    store({});
    call("km_logout");
    EXPECT_TRUE(restore().starts_with(R"({"success":true,"userId":"u1","snapshotJson":"{\"better)"));
    EXPECT_EQ(keys_.lock()->session()->dek, SecureDek());
    // The DEK alone isn't enough: the signing key from the snapshot has to be back as well.
    EXPECT_TRUE(keys_.lock()->session_signing_key("u1"));
    EXPECT_EQ(call("cache_get_active_user_id"), R"("u1")");

    sign_in("u2");
    // Asked for u1 by name, a restore doesn't push u2 out. The general one below does, and once u1
    // is signed in the named one succeeds too.
    EXPECT_EQ(call("cache_try_restore_local_session_for_user", user), refusal("another_account_unlocked"));
    restore();
    EXPECT_EQ(call("km_get_user_id"), R"("u1")");
    EXPECT_TRUE(call("cache_try_restore_local_session_for_user", user).starts_with(R"({"success":true)"));
}

TEST_F(LocalRestore, SaysWhyAnAccountCannotComeBack) {
    // The account is recorded and signed in, but neither active nor remembered. From here each
    // step mends what was last complained of and so uncovers the next reason.
    EXPECT_EQ(restore(), refusal("no_candidate_user"));
    call("cache_set_active_user_verified", user);
    EXPECT_EQ(restore(), refusal("no_remembered_session"));
    remember();
    EXPECT_EQ(restore(), refusal("no_offline_session"));
    const auto stored = [&](const Snapshot& snapshot) {
        EXPECT_EQ(store(snapshot), "null");
        return restore();
    };
    // This snapshot has three faults at once: recovery, setup and a DEK version of 2 where the
    // remembered session has 1. The next ones drop them in turn, which shows the order of the
    // checks.
    EXPECT_EQ(stored({.status = R"("needsRecovery":true,"needsSetup":true)", .dek_version = 2}),
              refusal("needs_recovery"));
    EXPECT_EQ(stored({.status = R"("needsRecovery":false,"needsSetup":true)"}), refusal("needs_setup"));
    EXPECT_EQ(stored({.dek_version = 2}), refusal("dek_version_mismatch"));
    // The command refuses a session that has already expired, as shown above, so this one is
    // written to the table directly.
    const auto expired = cache::parse_snapshot_json(text({.expires_at = 1})).value();
    EXPECT_TRUE(with_store(device_, [&](auto& database, const auto& keys) {
        return store_offline_session_in_conn(database, keys, expired, "e", {});
    }));
    EXPECT_EQ(restore(), refusal("offline_permit_expired"));
    store({});
    for (const auto& [table, reason] : {std::pair{"offline_sessions", "offline_session_tampered"},
                                        std::pair{"remembered_sessions", "remembered_session_tampered"}}) {
        // A value changed past the commands breaks the row's protection. The offline row stays
        // spoiled in the second round, yet the remembered one is reported, as it is looked at
        // first.
        run(fmt::format("UPDATE {} SET createdAt = 9", table));
        EXPECT_EQ(restore(), refusal(reason));
    }
    // The device's own state is checked before either session, so it hides the two rows that are
    // still spoiled.
    run("UPDATE device_state SET updatedAt = 9");
    EXPECT_EQ(restore(), refusal("tampered"));
}

TEST_F(LocalRestore, SignsNoAccountInThatWasRemovedMeanwhile) {
    remember();
    store({});
    call("km_logout");
    // Makes the restore load the keyring anew and thus call while_loading; without that, acquire()
    // below would wait forever.
    keyring_.restart();
    std::binary_semaphore is_reading(0);
    keyring_.while_loading = [&] { is_reading.release(); };
    // Declared outside the block because get() waits for the restore, which in turn waits for the
    // lock that keys gives up at the block's end.
    std::future<std::string> answer;
    {
        const auto keys = keys_.lock(); // as a removal holds it
        answer = std::async(std::launch::async, [&] { return call("cache_try_restore_local_session"); });
        is_reading.acquire();
        run("DELETE FROM remembered_sessions"); // waits until the rows are read
    }
    // The remembered session was still there when the restore first read it. The refusal shows
    // that it looks again once it has the lock.
    EXPECT_EQ(answer.get(),
              R"({"success":false,"userId":null,"snapshotJson":null,"reason":"no_remembered_session"})");
    EXPECT_EQ(call("km_is_logged_in"), "false");
}

// Otherwise the key could land in the session of an account that signs in between.
TEST_F(LocalRestore, SignsTheAccountInTogetherWithItsSigningKey) {
    remember();
    store({});
    std::atomic<int> incomplete = 0;
    for (int i = 0; i < 20; ++i) {
        call("km_logout");
        std::vector<std::jthread> others;
        // Runs in the middle of the restore's sign-in, while the lock is still held, so the
        // threads started here are waiting when it is released.
        scope_.on_reset(key_manager::ResetStep::vault, [&](const key_manager::OwnerChange&) {
            // Waking the first one holds the lock's release up for long enough that the others come in.
            others.emplace_back([&] { keys_.lock(); });
            for (int j = 0; j < 3; ++j)
                others.emplace_back([&] {
                    // Trying without pause gets hold of the lock in the first gap there is. A
                    // session seen then without its signing key means that the two were set under
                    // separate locks.
                    auto keys = keys_.try_lock();
                    while (!keys)
                        keys = keys_.try_lock();
                    incomplete += !(*keys)->session()->signing_key;
                });
            // Gives the threads time to start and reach the lock before the sign-in goes on.
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        });
        EXPECT_TRUE(restore().starts_with(R"({"success":true)"));
        // Joins the threads, so that their findings are counted. The handler is then taken out,
        // since the next km_logout would otherwise call it with a vector that no longer exists.
        others.clear();
        scope_.on_reset(key_manager::ResetStep::vault, {});
    }
    EXPECT_EQ(incomplete, 0);
}

} // namespace
} // namespace velith::accounts
