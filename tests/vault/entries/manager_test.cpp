/*
 * Checks the vault manager directly, without sealed records, locks or an account. The tests hand
 * it entries and parsed keys with an owner epoch, and look at which of them it then gives out.
 * They cover when a parsed key still fits its entry, what a change of owner discards, which vault
 * a credential may come from, and how waiting for a parse ends.
 */
#include "keyrings.h"
#include "vault/entries/manager.h"

#include <thread>

namespace velith::vault {
namespace {

using ssh::keys::ParsedKey;

ParsedKey parsed(const ssh::keys::SshKeyPair& pair) {
    return KeyParsing::usual().parse(pair.privateKey.view(), std::nullopt).value();
}

// The private key can be any text, since the manager compares it but does not parse it.
DecryptedVaultEntry key_entry(std::string_view private_key,
                              const std::optional<std::string>& passphrase = {}) {
    return parse_vault_payload(key_payload(private_key, "P", passphrase)).value();
}

TEST(VaultManager, KeepsAParsedKeyForAsLongAsTheEntryHasIt) {
    VaultManager vault;
    // Every load here is for epoch 0 and outside a team, so only the entry's content decides what
    // happens to the parsed key.
    const auto load = [&](DecryptedVaultEntry entry) {
        EXPECT_TRUE(vault.load_entry_for_owner(0, {}, "k", std::move(entry)));
    };
    const auto store = [&] { EXPECT_TRUE(vault.store_parsed_key_for_owner(0, "k", parsed(some_key()))); };

    // The same private key and passphrase keep the parsed key; a change of either drops it.
    load(key_entry("one", "pw"));
    store();
    load(key_entry("one", "pw"));
    EXPECT_TRUE(vault.get_parsed_key("k"));
    load(key_entry("one", "changed"));
    EXPECT_FALSE(vault.get_parsed_key("k"));
    store();
    load(key_entry("two", "changed"));
    EXPECT_FALSE(vault.get_parsed_key("k"));

    // Connections hand in the keys that they parsed, and may come too late.
    vault.invalidate_entry("k");
    // No entry stands under "k" now, so the key is accepted, but the next load cannot tell that it
    // belongs to the entry and drops it.
    store();
    load(key_entry("three"));
    EXPECT_FALSE(vault.get_parsed_key("k"));
    const auto other = ssh::keys::generate_keypair("ed25519", {}, {}).value();
    load(parse_vault_payload(key_payload(other.privateKey.view(), other.publicKey)).value());
    // The entry now has a readable public key that is not the one of some_key(), so the call
    // succeeds but keeps nothing.
    store();
    EXPECT_FALSE(vault.get_parsed_key("k"));
    EXPECT_TRUE(vault.store_parsed_key_for_owner(0, "k", parsed(other)));
    EXPECT_TRUE(vault.get_parsed_key("k"));

    // A key that is still encrypted is accepted in the same way, yet is not given out as parsed.
    EXPECT_TRUE(
        vault.store_parsed_key_for_owner(0, "k2", ParsedKey::still_encrypted(parsed(other).public_key())));
    EXPECT_FALSE(vault.get_parsed_key("k2"));
}

TEST(VaultManager, BelongsToOneAccountAtATime) {
    VaultManager vault;
    ASSERT_TRUE(vault.load_entry_for_owner(0, {}, "k", key_entry("one")));
    // After the move to epoch 1, late results for epoch 0 are refused and leave no trace.
    vault.reset_for_owner(1);
    EXPECT_FALSE(vault.find("k"));
    EXPECT_FALSE(vault.load_entry_for_owner(0, {}, "k", key_entry("one")));
    EXPECT_FALSE(vault.store_parsed_key_for_owner(0, "k", parsed(some_key())));
    EXPECT_FALSE(vault.find("k") || vault.get_parsed_key("k"));
    EXPECT_TRUE(vault.load_entry_for_owner(1, {}, "k", key_entry("one")));
    EXPECT_TRUE(vault.unload_entry("k"));
    EXPECT_FALSE(vault.unload_entry("k"));
}

TEST(VaultManager, GivesATeamsHostNothingFromElsewhere) {
    VaultManager vault;
    ASSERT_TRUE(vault.load_entry_for_owner(0, {}, "own", key_entry("one")));
    ASSERT_TRUE(vault.load_entry_for_owner(0, "t1", "team", key_entry("two")));

    // A request without a team takes an entry from any vault, while one for a team needs that very
    // team. An empty miss means that the credential is given.
    const struct {
        std::string id;
        std::optional<std::string> team_id;
        std::optional<CredentialMiss> miss;
    } rows[] = {
        {"own", {}, {}},
        {"team", {}, {}},
        {"team", "t1", {}},
        {"team", "t2", CredentialMiss::other_vault},
        {"own", "t1", CredentialMiss::other_vault},
        {"none", {}, CredentialMiss::not_cached},
    };

    for (const auto& [id, team_id, miss] : rows) {
        const auto credential = vault.host_credential(id, team_id);
        EXPECT_EQ(credential ? std::nullopt : std::optional(credential.error()), miss) << id;
    }
}

TEST(VaultManager, WakesWhoeverWaitsForAParse) {
    VaultManager vault;
    const std::vector<std::string> ids{"a", "b"};
    // The answer lists the ids that this caller is now to parse. The second call below gets none,
    // because both are already under way.
    EXPECT_EQ(vault.register_parsing(ids), ids);
    const auto first = vault.subscribe_parsing("a");
    const auto second = vault.subscribe_parsing("b");
    EXPECT_TRUE(vault.register_parsing(ids).empty());
    vault.complete_parsing("a");
    EXPECT_TRUE(first->is_set());
    EXPECT_FALSE(second->is_set());
    EXPECT_FALSE(vault.subscribe_parsing("a"));
    // Clearing the vault wakes those who still wait, as the parse of "b" is never completed here.
    vault.clear_all();
    EXPECT_TRUE(second->is_set());
}

} // namespace
} // namespace velith::vault
