/*
 * Exercises the in-memory store of team keys without the command layer above it. The fixture's
 * tests start from an empty TeamKeyManager, load keys for team t1 and then look at the state
 * behind it: the current version and key, the short list of retired keys, and the proven and
 * first-use marks. The later tests use that state to seal entries and to move entry keys from a
 * retired key to the current one. Loads name an account number, here 0, which has to match the one
 * the manager was last reset for. The last two tests check free functions that need no manager.
 */
#include "team_keys/team_key_manager.h"

#include <gtest/gtest.h>
#include <limits>

namespace velith::teams {
namespace {

using crypto::SecureBytes;

// 32 equal bytes have the length the manager wants of a team key, and keys made from different
// bytes compare unequal, so a test can tell which key it got back.
SecureBytes key(std::uint8_t byte) {
    return SecureBytes(Bytes(32, byte));
}

const std::string aad = "team_id:t1|entry_id:e1|type:identity|version:1";

// The load overloads return nothing and expect a falsy result from the manager, which stands for
// success here: the same call gives a truthy result once the account number no longer matches.
class TeamKeys : public testing::Test {
  protected:
    // Version and key are the same number.
    void load(std::int32_t version, TeamRole role = TeamRole::owner) {
        // The key's byte is the version, so the overload suits versions up to 255; a larger one,
        // like the maximum used below, passes its key explicitly.
        load(version, key(static_cast<std::uint8_t>(version)), role);
    }

    void load(std::int32_t version, SecureBytes tek, TeamRole role = TeamRole::owner) {
        EXPECT_FALSE(keys.load_team_key_for_owner(0, "t1", std::move(tek), version, "link", role));
    }

    // Needs t1 to be loaded, as the result of find is dereferenced. It also expects that each
    // retired key is the one made from its version's number, so a key loaded under another number,
    // like key(70) for version 7, must still be the current one when this is called.
    std::vector<std::int32_t> retired() const {
        std::vector<std::int32_t> versions;
        for (const auto& one : keys.find("t1")->retired) {
            EXPECT_EQ(one.tek, key(static_cast<std::uint8_t>(one.version)));
            versions.push_back(one.version);
        }
        return versions;
    }

    TeamKeyManager keys;
};

using Versions = std::vector<std::int32_t>;

// A higher version moves the current key to the front of the retired list, which holds four: after
// 2 to 7 the current one is 7, the list is 6, 5, 4, 3, and 2 has dropped out.
TEST_F(TeamKeys, NeverGiveWayToAnOlderOne) {
    for (const auto version : {2, 3, 4, 5, 6, 7})
        load(version);
    EXPECT_EQ(retired(), (Versions{6, 5, 4, 3}));
    // A lower version succeeds as a call but changes nothing, so callers can't take success to
    // mean that their key is now current.
    load(5);
    EXPECT_EQ(keys.find("t1")->version, 7);
    // Another key under the current version replaces it, and the replaced key isn't retired: the
    // list would otherwise start with 7.
    load(7, key(70));
    EXPECT_EQ(*keys.get_tek("t1"), key(70));
    EXPECT_EQ(retired(), (Versions{6, 5, 4, 3}));

    // Judged against version 7 with key 70 and the retired keys 6, 5, 4, 3. The last row shows
    // that a new version number doesn't help a key whose bytes were retired before.
    const struct {
        std::int32_t version;
        std::uint8_t key;
        std::string reason;
    } rows[] = {
        {7, 70, ""},
        {8, 8, ""},
        {6, 70, "older than the loaded key"},
        {7, 7, "another key under the loaded version"},
        {9, 4, "a key this team already retired"},
    };

    for (const auto& [version, byte, reason] : rows) {
        const auto checked = keys.refuse_stale_key("t1", version, key(byte));
        EXPECT_EQ(checked ? "" : checked.error(),
                  reason.empty() ? "" : "Team key v" + std::to_string(version) + " refused: " + reason);
    }
    // With no key loaded for the team there is nothing to be older than, so even version 0 passes.
    EXPECT_TRUE(keys.refuse_stale_key("t2", 0, key(1)));
}

TEST_F(TeamKeys, KeepWhatOtherDevicesRetired) {
    EXPECT_FALSE(keys.add_retired_key("t1", 1, key(1)));
    load(9);
    // Added out of order, the keys are sorted by version, newest first. The fifth one, version 5,
    // pushes out version 1, the oldest.
    for (const auto version : {2, 4, 1, 3, 5})
        EXPECT_TRUE(keys.add_retired_key("t1", version, key(static_cast<std::uint8_t>(version))));
    EXPECT_EQ(retired(), (Versions{5, 4, 3, 2}));
    // Refused in turn: the current version, the current key under another version, and a key that
    // is already in the list as version 4.
    EXPECT_FALSE(keys.add_retired_key("t1", 9, key(8)));
    EXPECT_FALSE(keys.add_retired_key("t1", 8, key(9)));
    EXPECT_FALSE(keys.add_retired_key("t1", 8, key(4)));
}

TEST_F(TeamKeys, AreProvenUntilAnotherOneComes) {
    keys.load_proven_team_key_for_owner(0, "t1", key(1), 1, "link", TeamRole::owner);
    // Loading the same key again by the plain way keeps the proof; loading different bytes under
    // the same version loses it, as line by line below.
    load(1);
    EXPECT_TRUE(keys.find("t1")->proven);
    load(1, key(2));
    EXPECT_FALSE(keys.find("t1")->proven);
    EXPECT_TRUE(keys.set_first_use("t1", true));
    // Rotation takes the version after the current one, 1 to 2, counts the new key as proven and
    // carries the first-use mark over. A key loaded from elsewhere clears that mark.
    EXPECT_EQ(keys.install_rotated_tek("t1", key(3), "next"), 2);
    EXPECT_TRUE(keys.find("t1")->proven);
    EXPECT_TRUE(keys.find("t1")->first_use);
    EXPECT_EQ(keys.find("t1")->key_link_hash, "next");

    constexpr auto last = std::numeric_limits<std::int32_t>::max();
    load(last, key(4));
    EXPECT_FALSE(keys.find("t1")->first_use);
    // At the largest int32 value the version stays where it is, since adding one would overflow.
    EXPECT_EQ(keys.install_rotated_tek("t1", key(5), "next"), last);
    EXPECT_EQ(keys.install_rotated_tek("t2", key(5), "next"), std::nullopt);
}

TEST_F(TeamKeys, GoWithTheirAccount) {
    load(1);
    keys.reset_for_owner(1);
    EXPECT_TRUE(keys.get_loaded_teams().empty());
    // The manager now belongs to account 1, so a late load on behalf of account 0 is turned away
    // and leaves no key behind.
    EXPECT_TRUE(keys.load_team_key_for_owner(0, "t1", key(1), 1, "link", TeamRole::owner));
    EXPECT_TRUE(keys.load_proven_team_key_for_owner(0, "t1", key(1), 1, "link", TeamRole::owner));
    EXPECT_EQ(keys.get_tek("t1"), nullptr);
    EXPECT_FALSE(keys.load_team_key_for_owner(1, "t1", key(1), 1, "link", TeamRole::owner));
    EXPECT_EQ(keys.get_loaded_teams(), std::vector<std::string>{"t1"});
}

TEST_F(TeamKeys, SealWhatIsBoundToTheirTeamAlone) {
    const auto seal = [&](std::string text) {
        return keys.encrypt_for_team("t1", as_bytes("payload"), text);
    };
    EXPECT_EQ(seal(aad).error(), CryptoError::KeyNotLoaded("Team key not loaded: t1"));
    load(1, TeamRole::viewer);
    EXPECT_EQ(seal(aad).error(), CryptoError::InvalidKey("Insufficient permissions to encrypt"));
    // The binding must name this team once and exactly: refused are a repeated team_id, t11 that
    // merely starts with t1, an entry without a team, and text with a byte that UTF-8 doesn't
    // allow.
    const auto unbound = CryptoError::EncryptionFailed("A team entry must be bound to its team");
    for (const std::string text :
         {"team_id:t1|team_id:t1", "team_id:t11|entry_id:e1", "entry_id:e1", "team_id:t1|x\xff"})
        EXPECT_EQ(seal(text).error(), unbound) << text;

    EXPECT_TRUE(keys.set_role("t1", TeamRole::maintainer));
    const auto sealed = seal(aad).value();
    const auto parts = vault::decode_record(sealed).value();
    EXPECT_EQ(as_text(keys.decrypt_for_team("t1", parts, aad).value()), "payload");
    // The bound text is authenticated with the entry, so one extra character makes it unreadable.
    EXPECT_FALSE(keys.decrypt_for_team("t1", parts, aad + "|"));
    // The load takes a key of 16 bytes; its length is checked when it is used, for sealing and for
    // opening.
    load(2, SecureBytes(16));
    EXPECT_EQ(seal(aad).error(), CryptoError::InvalidKeyLength(32, 16));
    EXPECT_EQ(keys.decrypt_for_team("t1", parts, aad).error(), CryptoError::InvalidKeyLength(32, 16));
    EXPECT_EQ(keys.decrypt_for_team("t2", parts, aad).error(),
              CryptoError::KeyNotLoaded("Team key not loaded: t2"));
}

TEST_F(TeamKeys, MoveEntryKeysToTheCurrentOne) {
    load(1);
    const auto cek = key(50);
    const auto old = crypto::wrap_cek(cek.as_array(), key(1).as_array()).value();
    // An entry key already wrapped under the current team key needs no new wrap. Once version 2 is
    // loaded, the same wrap is opened with the retired key and sealed again under the current one.
    EXPECT_EQ(keys.bind_team_write("t1", old)->rewrapped, std::nullopt);
    load(2);
    const auto bound = keys.bind_team_write("t1", old).value();
    EXPECT_EQ(bound.version, 2);
    EXPECT_EQ(crypto::unwrap_cek(bound.rewrapped->sealed, bound.rewrapped->nonce, key(2).as_array()), cek);

    const auto foreign = crypto::wrap_cek(cek.as_array(), key(9).as_array()).value();
    // Whoever left the team when it got its second key could have made the last of these.
    const std::vector all{*bound.rewrapped, foreign, old};
    // Results keep the order of the input, with an empty place for an entry key that wasn't under
    // the current team key. Here the first is moved to key 3, while the foreign one and the one
    // under retired key 1 stay empty.
    const auto next = keys.rewrap_ceks("t1", all, key(3).as_array()).value();
    ASSERT_EQ(next.size(), 3);
    EXPECT_EQ(crypto::unwrap_cek(next[0]->sealed, next[0]->nonce, key(3).as_array()), cek);
    EXPECT_FALSE(next[1] || next[2]);
    EXPECT_TRUE(keys.rewrap_ceks("t1", {}, key(3).as_array())->empty());

    // The optional version narrows what is accepted: the wrap under key 1 passes with 1 and fails
    // with 2, although the manager still holds key 1.
    EXPECT_TRUE(keys.bind_team_write("t1", old, 1));
    EXPECT_FALSE(keys.bind_team_write("t1", old, 2));

    // A viewer may bind a write that needs no new wrap, but may not have one made. Rotation is
    // refused before the list is looked at, so an empty list doesn't pass either.
    keys.set_role("t1", TeamRole::viewer);
    EXPECT_TRUE(keys.bind_team_write("t1", *bound.rewrapped));
    EXPECT_EQ(keys.bind_team_write("t1", old).error(),
              CryptoError::InvalidKey("Insufficient permissions to encrypt"));
    EXPECT_EQ(keys.rewrap_ceks("t1", {}, key(3).as_array()).error(),
              CryptoError::InvalidKey("Insufficient permissions to rotate the team key"));
    EXPECT_EQ(keys.bind_team_write("t1", foreign).error(),
              CryptoError::DecryptionFailed(
                  "The entry key is wrapped under a team key of team t1 this device does not hold"));
}

TEST(TeamEntry, IsNamedByPlainIdsAndAKnownType) {
    // The type is matched in its exact case, and a missing or unfamiliar one becomes "unknown"
    // instead of an error. Ids are stricter, since a colon in one could be read as a separator of
    // the bound text.
    EXPECT_EQ(team_entry_aad("t1", "e1", "identity"), aad);
    EXPECT_EQ(team_entry_aad("t1", "e1", "Identity"), "team_id:t1|entry_id:e1|type:unknown|version:1");
    EXPECT_EQ(team_entry_aad("t1", "e1", std::nullopt), "team_id:t1|entry_id:e1|type:unknown|version:1");
    EXPECT_EQ(team_entry_aad("", "e1", "identity").error(),
              CryptoError::EncryptionFailed("A team entry needs a plain team id"));
    EXPECT_EQ(team_entry_aad("t1", "e:1", "identity").error(),
              CryptoError::EncryptionFailed("A team entry needs a plain entry id"));
}

// The refusal repeats the role as it was given, which the command tests rely on too.
TEST(TeamRole, IsReadInAnyCase) {
    EXPECT_EQ(team_role("Maintainer"), TeamRole::maintainer);
    EXPECT_EQ(team_role("Boss").error(), "Invalid role: Boss");
}

} // namespace
} // namespace velith::teams
