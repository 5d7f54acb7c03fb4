#pragma once

#include "cache/row_mac/authenticated_rows.h"
#include "keychain/account_slot.h"
#include "utils/json_text.h"

#include <boost/describe/class.hpp>
#include <map>
#include <optional>
#include <string>

// The accounts that have signed in on this device, each with its server and its profile. A row that was
// tampered with counts as none.
namespace velith::cache {

struct ServerConfig {
    std::string authOrigin;                   // of the server that the account signs in with
    std::string serverMode;                   // "cloud" or "standalone"
    std::optional<std::string> selfHostedUrl; // as the user gave it, for a standalone account
};

// Fails with a text for the page.
Result<ServerConfig, std::string> validate_server_config(const std::string& auth_url,
                                                         const std::string& server_mode,
                                                         const std::optional<std::string>& self_hosted_url);

struct AccountProfile {
    std::string email;
    std::optional<std::string> name;
    std::optional<std::string> image;
    json::Omitted<std::string> signInMethod;
};
BOOST_DESCRIBE_STRUCT(AccountProfile, (), (email, name, image, signInMethod))

struct RegistryRow {
    ServerConfig server;
    std::optional<AccountProfile> profile; // nothing when it can't be opened
    std::int64_t updatedAt = 0;
};

using Registry = std::map<std::string, RegistryRow>; // by user id

Result<Registry, CacheError> load_registry(Database& database, const CachedDeviceKeys& keys);

// Replaces the account's record. The old sign-in method is kept if the new profile names none.
Result<void, CacheError> record_account(Database& database, const CachedDeviceKeys& keys,
                                        const std::string& user_id, const ServerConfig& server,
                                        AccountProfile profile, std::int64_t now);

Result<std::optional<std::string>, CacheError>
recorded_auth_origin(Database& database, const CachedDeviceKeys& keys, const std::string& user_id);

// Where the keyring has the account's secrets: under its server or with the local vaults. Nothing for an
// account that this device doesn't know.
Result<keychain::AccountServer, CacheError> account_server(Database& database, const CachedDeviceKeys& keys,
                                                           const std::string& user_id);

struct RecordedServer {
    enum class Kind : std::uint8_t { self_hosted, cloud, local_vault, unrecorded };
    Kind kind;
    std::string self_hosted_url = {};

    bool operator==(const RecordedServer&) const = default;
};

Result<RecordedServer, CacheError> recorded_server(Database& database, const CachedDeviceKeys& keys,
                                                   const std::string& user_id);

// True for every account of which the device has a server record, an offline session or a vault.
Result<bool, CacheError> is_known_account(Database& database, const CachedDeviceKeys& keys,
                                          const std::string& user_id);

} // namespace velith::cache
