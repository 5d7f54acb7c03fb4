/*
 * Checks in which slots of the keychain document a user's secrets lie and which of them each call
 * reads, fills or clears. A slot belongs to one user, either under a server's origin or in the
 * local part. The tests plant a document in a keyring in memory, call the functions and compare
 * the stored text, or the count of changes where nothing may be written. The functions aren't
 * handed the keyring, so the fixture has to hold it during each call.
 */
#include "keychain/account_secrets.h"
#include "support/keyring.h"

#include <gtest/gtest.h>

namespace velith::keychain {
namespace {

const std::string cloud = "https://api.velith.invalid";
const std::string own = "https://own:8443";
const std::string former = "https://former";

class AccountSecrets : public testing::Test {
  protected:
    support::MemoryKeyring keyring;

    static SlotScope scope(AccountServer account = {}) {
        return {{"com.morbask.velith", own + "/path"}, std::move(account)};
    }

    static SecureString token(std::string_view text = "t") { return SecureString(text); }

    static Bytes sek(std::uint8_t byte = 1) { return Bytes(32, byte); }

    void put(std::string_view slots) {
        // What was loaded before must be forgotten, or the planted document would not be read.
        keyring.restart();
        keyring.document() = R"({)" + std::string(slots) + R"(,"version":3,"device_state_revision":0})";
    }

    // All that is stored but the version and the revision, which keeps the document from being removed.
    std::string slots() {
        const auto& document = keyring.document();
        // Starts after the opening brace and stops before the version, so the comma between them
        // stays and the expected texts end in one.
        return document.substr(1, document.rfind(R"("version")") - 1);
    }
};

TEST_F(AccountSecrets, LieInTheRecordedSlotOrWhereSessionsAre) {
    Vault vault;
    // u1 gets a token in five places, so the calls below show which of them are looked at.
    for (const auto& origin : {own, cloud, former, std::string("https://pinned")})
        vault.slot_mut(SlotOwner::Server(origin), "u1").token = token();
    vault.slot_mut(SlotOwner::Local(), "u1").token = token();
    vault.slot_mut(SlotOwner::Server(cloud), "u2").cache = token();

    using Owners = std::vector<SlotOwner>;
    const auto recorded = SlotOwner::Server("https://recorded");
    // A recorded slot is taken as it is, even though the vault holds nothing there yet.
    EXPECT_EQ(account_slots(vault, "u1", scope(recorded)), Owners{recorded});
    EXPECT_EQ(account_slots(vault, "u1", scope(SlotOwner::Local())), Owners{SlotOwner::Local()});
    // Without a record only the cloud and the set server count. The local slot and the other two
    // servers are left out despite their tokens.
    EXPECT_EQ(account_slots(vault, "u1", scope()),
              (Owners{SlotOwner::Server(cloud), SlotOwner::Server(own)}));
    // A cache alone is no session.
    EXPECT_EQ(account_slots(vault, "u2", scope()), Owners{});
    // A setting that is no URL leaves just the cloud.
    EXPECT_EQ(account_slots(vault, "u1", {{"com.morbask.velith", "no URL"}, {}}),
              Owners{SlotOwner::Server(cloud)});
}

TEST_F(AccountSecrets, KeepOneTokenForEachServer) {
    ASSERT_TRUE(store_session_token("u1", token("a"), cloud));
    // A second token for the same server replaces the first.
    ASSERT_TRUE(store_session_token("u1", token("b"), cloud));
    ASSERT_TRUE(store_session_token("u1", token("c"), former));
    EXPECT_EQ(load_session_token("u1", cloud).value()->view(), "b");
    EXPECT_FALSE(load_session_token("u1", own).value());
    EXPECT_FALSE(load_session_token("u2", cloud).value());

    EXPECT_TRUE(has_session_token("u1", scope()).value());
    // With a recorded slot the tokens at other servers don't count.
    EXPECT_FALSE(has_session_token("u1", scope(SlotOwner::Server(own))).value());
    ASSERT_TRUE(store_session_token("u1", token("d"), own));
    ASSERT_TRUE(store_sek("u1", scope(SlotOwner::Server(own)), sek()));
    // Signs out from both the cloud and the set server, but takes only the tokens: the SEK stored
    // just before has to stay.
    ASSERT_TRUE(delete_token("u1", scope()));
    EXPECT_FALSE(has_session_token("u1", scope()).value());
    // The server of a former setting isn't this build's to sign out from.
    EXPECT_TRUE(load_session_token("u1", former).value());
    EXPECT_TRUE(load_sek("u1", scope(SlotOwner::Server(own))).value());
}

TEST_F(AccountSecrets, KeepTheSessionKeyInTheOnlySlot) {
    const auto recorded = scope(SlotOwner::Server(cloud));
    EXPECT_FALSE(load_sek("u1", recorded).value());
    // With a recorded slot the SEK can be stored before there is any token, since the slot is made
    // for it.
    ASSERT_TRUE(store_sek("u1", recorded, sek()));
    EXPECT_EQ(load_sek("u1", scope()).value(), crypto::SecureBytes(sek()));

    // Now both the cloud and the set server have a slot for u1. Without a record neither can be
    // chosen, so loading finds nothing and storing fails without a write.
    ASSERT_TRUE(store_session_token("u1", token(), own));
    const int changes = keyring.changes;
    EXPECT_FALSE(load_sek("u1", scope()).value());
    EXPECT_EQ(store_sek("u1", scope(), sek(2)).error(),
              "No keychain slot of user u1's account to keep its SEK in");
    EXPECT_EQ(keyring.changes, changes);
    EXPECT_EQ(load_sek("u1", recorded).value(), crypto::SecureBytes(sek()));

    // Deleting needs no choice: it clears the SEK in all the slots found and leaves the token.
    ASSERT_TRUE(delete_sek("u1", scope()));
    EXPECT_FALSE(load_sek("u1", recorded).value());
    EXPECT_TRUE(load_session_token("u1", own).value());

    // A text that can't be decoded is an error, not a missing SEK.
    put(R"("local":{"u1":{"sek":"x"}})");
    EXPECT_EQ(load_sek("u1", scope(SlotOwner::Local())).error(),
              "Invalid SEK base64: Base64 decoding failed: Invalid input length: 1");
}

TEST_F(AccountSecrets, FollowAVaultToItsServer) {
    // Only the SEK moves. u1's token stays local, while u2's slot is left with just a permit key
    // and is therefore dropped.
    put(R"("local":{"u1":{"token":"t","sek":"AQ=="},"u2":{"sek":"Ag==","permit_key":"p"}})");
    ASSERT_TRUE(move_local_sek_to_server("u1", own));
    ASSERT_TRUE(move_local_sek_to_server("u2", own));
    const std::string moved = R"("servers":{"https://own:8443":{"u1":{"sek":"AQ=="},"u2":{"sek":"Ag=="}}},)"
                              R"("local":{"u1":{"token":"t"}},)";
    EXPECT_EQ(slots(), moved);
    const int changes = keyring.changes;
    // There is no local SEK any more, so a second move writes nothing, not even for another
    // server.
    ASSERT_TRUE(move_local_sek_to_server("u1", cloud));
    EXPECT_EQ(keyring.changes, changes);
}

TEST_F(AccountSecrets, PinAPermitKeyOnlyWhereASessionIs) {
    put(R"("servers":{"https://own:8443":{"u1":{"cache":"c"},"u2":{"token":"t"}}})");
    // No slot is made for a permit key, and a slot with just a cache doesn't count as a session.
    EXPECT_EQ(pin_offline_permit_key("u1", cloud, "p").error(),
              "No keychain slot for user u1 at https://api.velith.invalid");
    EXPECT_EQ(pin_offline_permit_key("u1", own, "p").error(),
              "Keychain slot for user u1 at https://own:8443 holds no session");
    EXPECT_EQ(keyring.changes, 0);
    // Pinning the same key again must not write a second time.
    for (int i = 0; i < 2; ++i)
        ASSERT_TRUE(pin_offline_permit_key("u2", own, "p"));
    EXPECT_EQ(keyring.changes, 1);
    EXPECT_EQ(load_offline_permit_key("u2", scope()).value(), "p");
    EXPECT_FALSE(load_offline_permit_key("u2", scope(SlotOwner::Server(cloud))).value());
}

TEST_F(AccountSecrets, EndSessionsAtOtherServers) {
    put(R"("servers":{"https://a":{"u1":{"token":"t","sek":"s","cache":"c","permit_key":"p"}},)"
        R"("https://b":{"u1":{"sek":"s"},"u2":{"token":"t"}},"https://c":{"u1":{"token":"t"}}})");
    ASSERT_TRUE(end_sessions_elsewhere("u1", [](const auto& origin) { return origin != "https://c"; }));
    EXPECT_EQ(slots(), R"("servers":{"https://a":{"u1":{"cache":"c","permit_key":"p"}},)"
                       R"("https://b":{"u2":{"token":"t"}},"https://c":{"u1":{"token":"t"}}},)");
    // Nothing is left to end, so the second call must not write.
    ASSERT_TRUE(end_sessions_elsewhere("u1", [](const auto& origin) { return origin != "https://c"; }));
    EXPECT_EQ(keyring.changes, 1);
}

TEST_F(AccountSecrets, GoWithTheirAccount) {
    put(R"("servers":{"https://a":{"u1":{"cache":"c"}},"https://b":{"u1":{"token":"t"},"u2":{"token":"t"}}},)"
        R"("local":{"u1":{"sek":"s"}})");
    // Takes the user out of all servers and the local part, whatever the slots hold. Parts that
    // are empty afterwards are not written.
    ASSERT_TRUE(delete_user_secrets("u1"));
    EXPECT_EQ(slots(), R"("servers":{"https://b":{"u2":{"token":"t"}}},)");
}

} // namespace
} // namespace velith::keychain
