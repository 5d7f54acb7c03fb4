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

// The one slot that belongs to an account, as far as this device has it on record.
using AccountServer = std::optional<SlotOwner>;

// What decides where an account's secrets are, at the time of one request.
struct SlotScope {
    CurrentServers current;
    AccountServer account;
};

// The recorded slot, whether or not it exists. For an account without a record: all its slots with a session
// at current servers.
std::vector<SlotOwner> account_slots(const Vault& vault, const std::string& user_id, const SlotScope& scope);

} // namespace velith::keychain
