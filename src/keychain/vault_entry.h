#pragma once

#include "crypto/types.h"
#include "utils/json_text.h"
#include "utils/result.h"
#include "utils/secret.h"

#include <boost/describe/class.hpp>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

// The JSON document in velith's one item of the desktop's keyring, whose account name is "vault". It holds no
// hosts or SSH keys, and is unrelated to key_manager/vault_entry.h.
namespace velith::keychain {

// What one account has at one server: its slot.
struct UserVault {
    json::Omitted<SecureString> token;
    json::Omitted<SecureString> sek; // the session key for auto-unlock, in Base64
    json::Omitted<SecureString> cache;
    json::Omitted<std::string> permit_key; // verifies the server's permits to open the account offline

    bool holds_session() const { return token || sek; }

    // A slot with nothing but a permit key counts as empty.
    bool is_empty() const { return !token && !sek && !cache; }
};
BOOST_DESCRIBE_STRUCT(UserVault, (), (token, sek, cache, permit_key))

using UserVaults = std::map<std::string, UserVault>; // by user id

// Where a slot lies: under its server's origin, or with the vaults that have no server.
struct SlotOwner {
    static SlotOwner Server(std::string origin) { return {std::move(origin)}; }

    static SlotOwner Local() { return {}; }

    std::optional<std::string> origin;

    bool operator==(const SlotOwner&) const = default;
};

// The one document that this installation keeps in the desktop's keyring.
struct Vault {
    static constexpr std::uint32_t current_version = 3;

    json::Omitted<SecureString> device_seed; // 32 bytes in Base64; all keys of this device come from it
    json::OmittedWhenEmpty<std::map<std::string, UserVaults>> servers; // by origin
    json::OmittedWhenEmpty<UserVaults> local;
    std::uint32_t version = current_version;
    // The latest revision of the device's state. A cache with a lower one is an old copy.
    json::Omitted<std::int64_t> device_state_revision;

    // Sessions in an earlier format of the document are dropped.
    static Result<Vault, std::string> parse(ByteView document);
    WipedString text() const;

    const UserVault* slot(const SlotOwner& owner, const std::string& user_id) const;
    // Makes the slot when it's missing: if nothing is put in, it goes again with the next clean-up.
    UserVault& slot_mut(const SlotOwner& owner, const std::string& user_id);
    // The servers at which the account has a session, sorted.
    std::vector<std::string> session_issuers(const std::string& user_id) const;

    void cleanup_empty_users();
    bool is_empty() const;
};
BOOST_DESCRIBE_STRUCT(Vault, (), (device_seed, servers, local, version, device_state_revision))

} // namespace velith::keychain
