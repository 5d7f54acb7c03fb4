/*
 * Runs the commands about the accounts a device remembers: which one is active, which are recorded
 * and for which server, what is kept for them and how they are removed. The fixture adds helpers
 * that build the JSON arguments and put tokens into the keychain. Most answers depend on three
 * things together: the session in memory, the rows of the cache and the keychain slots, so the
 * tests change one of them at a time and ask again.
 */
#include "cache/local_vault/local_vault.h"
#include "cache/store/store.h"
#include "calls.h"
#include "keychain/account_secrets.h"

#include <fmt/format.h>

namespace velith::accounts {
namespace {

const std::string cloud = "https://api.velith.invalid";

class DeviceMemory : public AccountCommands {
  protected:
    static std::string user(const std::string& user_id) {
        return fmt::format(R"({{"userId":"{}"}})", user_id);
    }

    std::string record(const std::string& user_id, const std::string& others) {
        return call("accounts_record", fmt::format(R"({{"userId":"{}",{}}})", user_id, others));
    }

    std::string record(const std::string& user_id) {
        return record(
            user_id,
            R"("authUrl":"https://api.velith.invalid/auth","serverMode":"cloud","profile":{"email":"e"})");
    }

    // Puts a token straight into the slot of one server and user, without a sign-in. A user can
    // have slots at several origins, which the tests use to let keychain and request disagree.
    void store_token(const std::string& user_id, const std::string& origin) {
        ASSERT_TRUE(keychain::change_vault([&](keychain::Vault& vault) -> Result<void, std::string> {
            vault.slot_mut(keychain::SlotOwner::Server(origin), user_id).token = SecureString("t");
            return {};
        }));
    }
};

TEST_F(DeviceMemory, IsEmptyOnANewDevice) {
    EXPECT_EQ(call("cache_get_local_startup_state"),
              R"({"activeUserId":null,"tampered":false,"localAccounts":[]})");
    EXPECT_EQ(call("accounts_list"), "[]");
    EXPECT_EQ(call("local_vault_list"), "[]");
    EXPECT_EQ(call("cache_lookup_user_id_by_email", R"({"email":"a@x"})"), "null");
    EXPECT_EQ(call("keychain_has_token", user("u1")), "false");
}

// On the main thread the window would stand still while the keyring asks the user.
TEST_F(DeviceMemory, TellsTheDeviceIdFromAThreadThatMayWait) {
    EXPECT_EQ(commands_.find("cache_get_device_id")->mode, shell::Mode::task);
    const auto id = call("cache_get_device_id");
    // The answer is JSON text, so 34 counts the two quotes around an id of 32 characters.
    EXPECT_EQ(id.size(), 34u);
    // Asking for the id must not open the cache as a side effect.
    EXPECT_EQ(call("cache_is_initialized"), "false");
    EXPECT_EQ(call("cache_get_device_id"), id);
}

TEST_F(DeviceMemory, LetsOnlyKnownAccountsBecomeTheActiveOne) {
    const std::string pending = "cache_set_active_user_pending";
    const std::string verified = "cache_set_active_user_verified";
    add_vault("u1");
    add_vault("u2");
    // A local vault is enough to make u1 and u2 known; u3 has neither vault nor record.
    EXPECT_EQ(call(pending, user("u3")), R"("Unknown account")");
    EXPECT_EQ(call(verified, user("u1")), R"("Not logged in")");
    EXPECT_EQ(call("cache_get_active_user_id"), "null");
    // Pending needs no session, just a known account, while verified was refused above because
    // nobody was signed in.
    EXPECT_EQ(call(pending, user("u1")), "null");
    EXPECT_EQ(call("cache_get_active_user_id"), R"("u1")");

    sign_in("u2");
    // With u2 unlocked, pending can't point at somebody else and verified accepts just the
    // session's own user. Both refusals leave the pointer at u1.
    EXPECT_EQ(call(pending, user("u1")), R"("Another account is unlocked; suspend it first")");
    EXPECT_EQ(call(verified, user("u1")), R"("Active pointer update rejected due to user mismatch")");
    EXPECT_EQ(call("cache_get_active_user_id"), R"("u1")");
    EXPECT_EQ(call(verified, user("u2")), "null");
    EXPECT_EQ(call("cache_get_active_user_id"), R"("u2")");
    EXPECT_EQ(call("cache_clear_active_user"), "null");
    EXPECT_EQ(call("cache_get_active_user_id"), "null");
}

TEST_F(DeviceMemory, RecordsTheSignedInAccountAtTheServerOfItsSession) {
    const std::string other_server = R"("This account is saved on this device for a different server")";
    // Server mode and sign-in method are matched with their exact case, and before anyone asks who
    // is signed in: there is no session yet.
    EXPECT_EQ(record("u1", R"("authUrl":"x","serverMode":"Cloud","profile":{"email":"e"})"),
              R"("Unknown server mode: Cloud")");
    EXPECT_EQ(
        record("u1",
               R"("authUrl":"https://x","serverMode":"cloud","profile":{"email":"e","signInMethod":"Sso"})"),
        R"("Unknown sign-in method: Sso")");
    EXPECT_EQ(record("u1"), R"("Only the signed-in account can be recorded")");
    sign_in("u1");
    // Signed in, but the keychain has no token of u1 yet that would show which server the session
    // belongs to.
    EXPECT_EQ(record("u1"), other_server);
    store_token("u1", cloud);
    EXPECT_EQ(record("u1"), "null");
    // The request is the one that just succeeded; a second token at another origin is enough to
    // have it refused.
    store_token("u1", "https://own");
    EXPECT_EQ(record("u1"), other_server);
    ASSERT_TRUE(keychain::delete_user_secrets("u1"));
    store_token("u1", "https://own");
    EXPECT_EQ(record("u1",
                     R"("authUrl":"https://own","serverMode":"standalone","selfHostedUrl":"https://own",)"
                     R"("profile":{"email":"e"})"),
              other_server);

    // The device takes two accounts.
    add_vault("u2");
    sign_in("u3");
    store_token("u3", cloud);
    EXPECT_EQ(record("u3"), R"("account_limit_reached")");
    // The record of u1 and the vault of u2 fill both places. Without the vault there is room for
    // u3.
    run("DELETE FROM local_vault");
    EXPECT_EQ(record("u3"), "null");
}

TEST_F(DeviceMemory, ForgetsAnAccountThatIsNeitherOpenNorActive) {
    const std::string active = R"("The active account cannot be removed; sign out instead")";
    for (const char* id : {"u1", "u2"}) {
        sign_in(id);
        store_token(id, cloud);
        ASSERT_EQ(record(id), "null");
        add("sync_queue", id, "cloud");
    }
    // The loop ends with u2 signed in, so its open session stands in the way here.
    EXPECT_EQ(call("accounts_remove", user("u2")), active);
    EXPECT_EQ(call("cache_set_active_user_verified", user("u2")), "null");
    // Now the session is gone, but the pointer set by the line before still names u2. Either one
    // alone prevents the removal.
    keys_.lock()->clear_session_keeping({});
    EXPECT_EQ(call("accounts_remove", user("u2")), active);
    // Written past the commands, the pointer no longer verifies. Nobody can tell then which
    // account is active, so even u1, which was neither open nor active, is not removed.
    run("UPDATE device_state SET activeUserId = NULL");
    EXPECT_EQ(call("accounts_remove", user("u1")),
              R"("Active account pointer failed verification; not removing")");
    // Clearing by command puts the pointer into a state that verifies again.
    EXPECT_EQ(call("cache_clear_active_user"), "null");
    EXPECT_EQ(call("accounts_remove", user("u2")), "null");
    // A removal takes the rows and secrets of u2 and leaves those of u1.
    EXPECT_EQ(rows("sync_queue"), Texts{"u1 cloud"});
    EXPECT_FALSE(keyring_.document().contains("u2"));
    EXPECT_TRUE(keyring_.document().contains("u1"));
    EXPECT_EQ(call("accounts_list").find("u2"), std::string::npos);
}

TEST_F(DeviceMemory, KeepsTheTeamsOfAnAccountForItAlone) {
    const std::string store = "cache_store_local_user_state";
    // Accepted while nobody is signed in; once there is a session, the request has to be for its
    // user.
    EXPECT_EQ(call(store, R"({"userId":"u1","selectedTeamIdsJson":"[1]"})"), "null");
    sign_in("u2");
    const std::string mismatch = R"("Account mismatch: the request is for user u1 but user u2 is signed in")";
    EXPECT_EQ(call(store, user("u1")), mismatch);
    EXPECT_EQ(call("cache_load_local_user_state", user("u1")), mismatch);
    EXPECT_EQ(call("cache_load_local_user_state", user("u2")), "null");
    sign_in("u1");
    const auto state = call("cache_load_local_user_state", user("u1"));
    // updatedAt comes last and depends on the time of the run, so only the text before its value
    // is compared.
    EXPECT_TRUE(
        state.starts_with(R"({"userId":"u1","selectedTeamIdsJson":"[1]","lastTeamId":null,"updatedAt":)"))
        << state;
}

TEST_F(DeviceMemory, KnowsWhereATokenIs) {
    store_token("u1", cloud);
    store_token("u1", "https://own");
    EXPECT_EQ(call("keychain_has_token", user("u1")), "true");
    sign_in("u2");
    EXPECT_EQ(call("keychain_delete_token", user("u1")),
              R"("Account mismatch: the request is for user u1 but user u2 is signed in")");
    sign_in("u1");
    // No server of this build and no record: the other one isn't its to sign out from.
    EXPECT_EQ(call("keychain_delete_token", user("u1")), "null");
    EXPECT_EQ(call("keychain_has_token", user("u1")), "false");
    EXPECT_TRUE(keyring_.document().contains("https://own"));
    ASSERT_TRUE(app_.stores().set("settings.local.json", "selfHostedUrl", "https://own/x"));
    EXPECT_EQ(call("keychain_has_token", user("u1")), "true");
}

} // namespace
} // namespace velith::accounts
