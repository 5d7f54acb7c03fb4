/*
 * Shared ground for the tests of loading and of the manager: payload texts for keys and
 * identities, and a fixture that wires the account, team keys and vault together. A change of
 * account reaches the vault and the team keys through the resets of one scope, and each sign_in
 * then files the team key again under the new owner epoch.
 */
#pragma once

#include "ssh_keys/key_pair.h"
#include "support/records.h"
#include "vault/entries/loading.h"

#include <gtest/gtest.h>

namespace velith::vault {

// A key that is made once and stands for all that need nothing of their own.
inline const ssh::keys::SshKeyPair& some_key() {
    // Made on the first call and kept for the whole run, since a static local is initialized once
    // even when threads race for it.
    static const auto pair = ssh::keys::generate_keypair("ed25519", {}, {}).value();
    return pair;
}

inline std::string key_payload(std::string_view private_key, std::string_view public_key = "P",
                               const std::optional<std::string>& passphrase = {}) {
    json::Object payload{{"type", "ssh-key"}, {"keyType", "ssh-ed25519"}, {"label", "L"}, {"createdAt", 1}};
    payload["privateKey"] = private_key;
    payload["publicKey"] = public_key;
    // Left out altogether when there is none, so that the payload has no passphrase member.
    if (passphrase)
        payload["passphrase"] = *passphrase;
    return json::write(payload);
}

inline std::string key_payload() {
    return key_payload(some_key().privateKey.view(), some_key().publicKey);
}

inline const std::string identity_payload =
    R"({"type":"identity","label":"L","username":"root","createdAt":1})";

// "u1" is signed in and has loaded the key of the team "t1", both with test::data_key().
class KeyringsTest : public testing::Test {
  protected:
    KeyringsTest() {
        // The resets are registered before the first sign_in, so that both states hear of that
        // change of account too.
        const auto follow = [&](key_manager::ResetStep step, auto& state) {
            scope_.on_reset(step,
                            [&state](const auto& change) { state.lock()->reset_for_owner(change.epoch); });
        };
        follow(key_manager::ResetStep::vault, vault_);
        follow(key_manager::ResetStep::team_keys, teams_);
        sign_in("u1");
    }

    void sign_in(const std::string& user_id) {
        // The account stays locked until the team key is filed, so the epoch that it is filed
        // under cannot change in between.
        const auto account = account_.lock();
        account->set_session(test::data_key(), user_id, 1);
        teams_.lock()->load_team_key_for_owner(account->owner_epoch(), "t1", test::data_key(), 1, "link",
                                               teams::TeamRole::owner);
    }

    // The order matters: account_ is built from scope_, and keyrings_ from the three states above
    // it.
    key_manager::AccountScope scope_;
    key_manager::KeyManagerState account_{scope_};
    teams::TeamKeyManagerState teams_;
    VaultManagerState vault_;
    Keyrings keyrings_{vault_, account_, teams_};
};

} // namespace velith::vault
