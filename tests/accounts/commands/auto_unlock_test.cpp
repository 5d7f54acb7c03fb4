/*
 * Checks the stored session that lets an account open again without its password. Storing wraps
 * the session's DEK with a key, the SEK, that goes to the keychain, and hands the wrapped DEK and
 * its nonce to the page; opening needs both halves. The tests take away or spoil one half at a
 * time and look at the refusal, and check that the session in memory goes on regardless.
 */
#include "accounts/slot_scope.h"
#include "calls.h"
#include "key_manager/session_key.h"
#include "keychain/account_secrets.h"

namespace velith::accounts {
namespace {

// For an account with a vault on this device alone.
class AutoUnlock : public AccountCommands {
  protected:
    AutoUnlock() { add_vault("u1"); }

    key_manager::SekSessionResult store() {
        return json::read<key_manager::SekSessionResult>(call("sek_store_session", user)).value();
    }

    // Takes the page's half from the argument and the SEK from whatever the keychain has for u1 at
    // that moment.
    Result<crypto::SecureBytes, Refusal> open(const key_manager::SekSessionResult& session) {
        return key_manager::unwrap_sek_session("u1", slot_scope_for_user(app_, "u1").value(),
                                               session.encryptedDekLocal, session.sekNonce,
                                               session.dekVersion);
    }

    const std::string user = R"({"userId":"u1"})";
};

TEST_F(AutoUnlock, OpensTheLastStoredSessionUntilItsKeyIsGone) {
    EXPECT_EQ(call("sek_store_session", user), R"("Cannot store SEK session: User not logged in")");
    sign_in("u1");
    const auto first = store();
    const auto second = store();
    // In base64, 64 characters are 48 bytes: the 32 of the DEK and 16 more from the encryption.
    // The nonce's 16 characters are 12 bytes.
    EXPECT_EQ(second.encryptedDekLocal.size(), 64);
    EXPECT_EQ(second.sekNonce.size(), 16);
    // The second store replaced the SEK in the keychain, so what was wrapped with the first one
    // can't be opened any more.
    EXPECT_EQ(open(first).error(), "Decryption failed. The password may be incorrect.");
    EXPECT_EQ(open(second), keys_.lock()->session()->dek);

    EXPECT_EQ(call("sek_disable_auto_unlock", user), "null");
    EXPECT_EQ(open(second).error(), "SEK not found in keychain");
    EXPECT_EQ(call("km_is_logged_in"), "true");

    const auto third = store();
    sign_in("u2");
    const std::string mismatch = R"("Account mismatch: the request is for user u1 but user u2 is signed in")";
    for (const auto* command : {"sek_store_session", "sek_disable_auto_unlock", "sek_clear_session"})
        EXPECT_EQ(call(command, user), mismatch);
    // The refused commands must not have touched the key of u1 either.
    EXPECT_TRUE(open(third));
    for (const auto* command : {"sek_clear_session", "sek_disable_auto_unlock"})
        for (const bool is_locked : {false, true}) {
            sign_in("u1");
            // Puts a SEK back for each round. If the command left it there, opening third would
            // fail at decryption instead of finding no key.
            store();
            if (is_locked)
                call("km_logout");
            EXPECT_EQ(call(command, user), "null");
            EXPECT_EQ(open(third).error(), "SEK not found in keychain");
        }
}

TEST_F(AutoUnlock, SaysWhatIsWrongWithAKeptSession) {
    sign_in("u1");
    const auto session = store();
    // Changes one member of a fresh copy, so that each refusal has a single cause.
    const auto with = [&](auto member, const char* text) {
        auto changed = session;
        changed.*member = text;
        return open(changed).error().user_message();
    };
    for (const auto member :
         {&key_manager::SekSessionResult::encryptedDekLocal, &key_manager::SekSessionResult::sekNonce})
        EXPECT_TRUE(with(member, "!").starts_with("Base64 decoding failed: "));
    // This is valid base64 but just 8 bytes: three groups of four characters make 9, less one for
    // the padding.
    EXPECT_EQ(with(&key_manager::SekSessionResult::sekNonce, "AAAAAAAAAAA="),
              "Invalid nonce: Invalid nonce length - must be 12 bytes");
    // Here the page's half is intact and the key in the keychain is one byte short.
    ASSERT_TRUE(keychain::store_sek("u1", slot_scope_for_user(app_, "u1").value(), Bytes(31)));
    EXPECT_EQ(open(session).error(), "Invalid key length: expected 32 bytes, got 31.");

    keyring_.refusal = "the keyring is locked";
    EXPECT_EQ(call("sek_store_session", user), R"("Failed to store SEK in keychain: the keyring is locked")");
    // A keyring that refuses costs the stored session, not the one that is open.
    EXPECT_EQ(call("km_is_logged_in"), "true");
    EXPECT_EQ(call("sek_disable_auto_unlock", user), "null");
}

} // namespace
} // namespace velith::accounts
