#pragma once

#include "keychain/vault_entry.h"

#include <optional>
#include <string>
#include <vector>

namespace velith::keychain {

// The servers that this build is configured to use now.
struct CurrentServers {
    CurrentServers(std::string application_identifier, const std::optional<std::string>& selfhosted_url);

    bool contains(const std::string& origin) const;

    std::string app_identifier;
    std::optional<std::string> selfhosted_origin;
};

// Where an account's secrets are kept, according to this device's records. Nothing for an account without a
// record.
using AccountServer = std::optional<SlotOwner>;

// What decides where an account's secrets are, at the time of one request.
struct SlotScope {
    CurrentServers current;
    AccountServer account;
};

// The slots that hold the account's secrets. If this device has a record of the account, that is the recorded
// slot alone, even if the keyring doesn't have it yet. Otherwise it is each of the account's slots with a
// session at a current server.
std::vector<SlotOwner> account_slots(const Vault& vault, const std::string& user_id, const SlotScope& scope);

} // namespace velith::keychain
