/*
 * Keeps a row for each account that signed in at a server, and tells from these rows and the local
 * vaults where an account belongs. Lookups of a single row go through registry_row, which loads
 * and verifies the whole table, so to its callers a row with a wrong MAC looks the same as no row.
 * The profile is sealed apart from the server data and may fail to open while the rest of the row
 * stays usable. record_account stores the server it is given without checking it, so that is the
 * task of validate_server_config beforehand.
 */
#include "cache/account_registry/registry.h"

#include "cache/local_vault/local_vault.h"
#include "cache/row_mac/row_kinds.h"
#include "cache/secure_state/local_accounts.h"
#include "keychain/origins.h"
#include "utils/json.h"
#include "utils/log.h"
#include "utils/text.h"

#include <algorithm>

namespace velith::cache {

namespace {

// Ties a sealed profile to its account. record_account seals with this text and open_profile opens
// with it, so both must build it alike: with another label or user id, the profiles already stored
// no longer open.
std::string profile_binding(const std::string& user_id) {
    return std::string(labels::account_profile) + user_id;
}

std::optional<AccountProfile> open_profile(const AccountRegistryRow& row, const CachedDeviceKeys& keys) {
    // A row without a ciphertext simply has no profile, and nothing is logged. A missing nonce, a
    // failed opening and JSON that doesn't parse all end at the warning below.
    if (!row.profileCiphertext)
        return std::nullopt;
    if (row.profileNonce)
        if (const auto text = open_text(keys.text_key.as_array(), profile_binding(row.userId),
                                        {*row.profileCiphertext, *row.profileNonce}))
            if (auto profile = json::read<AccountProfile>(*text))
                return std::move(*profile);
    log::warn("[AccountRegistry] Could not open profile for user_id={}", row.userId);
    return std::nullopt;
}

Result<std::optional<RegistryRow>, CacheError> registry_row(Database& database, const CachedDeviceKeys& keys,
                                                            const std::string& user_id) {
    // Loads the whole registry for one account. That checks and opens the other rows too, but
    // keeps the rule for refused rows in one place.
    auto registry = TRY(load_registry(database, keys));
    const auto found = registry.find(user_id);
    if (found == registry.end())
        return std::nullopt;
    return std::move(found->second);
}

template <class Account>
bool holds(const std::vector<Account>& accounts, const std::string& user_id) {
    return std::ranges::find(accounts, user_id, &Account::userId) != accounts.end();
}

} // namespace

Result<ServerConfig, std::string> validate_server_config(const std::string& auth_url,
                                                         const std::string& server_mode,
                                                         const std::optional<std::string>& self_hosted_url) {
    const bool is_standalone = server_mode == "standalone";
    if (!is_standalone && server_mode != "cloud")
        return Fail("Unknown server mode: " + server_mode);
    ServerConfig server{TRY(keychain::session_origin(auth_url)), server_mode, {}};
    // A URL of nothing but blanks counts as none: with it a cloud account passes, and a standalone
    // one fails at the next check. Any other URL is kept untrimmed.
    if (self_hosted_url && !text::trim(*self_hosted_url).empty())
        server.selfHostedUrl = self_hosted_url;
    if (is_standalone && !server.selfHostedUrl)
        return Fail(std::string("A standalone account needs its self-hosted URL"));
    if (!is_standalone && server.selfHostedUrl)
        return Fail(std::string("A cloud account has no self-hosted URL"));
    if (is_standalone) {
        // Both sides of the comparison went through session_origin and so have the same form. The
        // raw texts could differ for the same server.
        const auto own_origin = TRY(keychain::session_origin(*server.selfHostedUrl));
        if (own_origin != server.authOrigin)
            return Fail(fmt::format("Auth origin {} does not fit a standalone account on {}",
                                    server.authOrigin, own_origin));
    }
    return server;
}

Result<Registry, CacheError> load_registry(Database& database, const CachedDeviceKeys& keys) {
    Registry registry;
    for (auto& row : TRY(explain("Failed to query account registry: {}",
                                 read_authenticated_rows<AccountRegistryRow>(database, "")))) {
        auto& account = row.record;
        // A refused row is left out and doesn't fail the load, so one bad row can't shut out the
        // other accounts. A failed query does end the load.
        if (!verify(row, keys)) {
            log::warn("[AccountRegistry] MAC verification failed for user_id={} — skipping", account.userId);
            continue;
        }
        // Has to come before the moves below, since open_profile needs the user id for the binding
        // and for its warning.
        auto profile = open_profile(account, keys);
        registry.emplace(std::move(account.userId),
                         RegistryRow{{std::move(account.authOrigin), std::move(account.serverMode),
                                      std::move(account.selfHostedUrl)},
                                     std::move(profile),
                                     account.updatedAt});
    }
    return registry;
}

Result<void, CacheError> record_account(Database& database, const CachedDeviceKeys& keys,
                                        const std::string& user_id, const ServerConfig& server,
                                        AccountProfile profile, std::int64_t now) {
    // The write replaces the whole profile, so the old sign-in method must be fetched first. If
    // the old row is missing, fails its MAC or has a profile that doesn't open, there is nothing
    // to carry over and the field stays empty. A failed query returns before anything is written.
    if (!profile.signInMethod)
        if (auto known = TRY(registry_row(database, keys, user_id)); known && known->profile)
            profile.signInMethod = std::move(known->profile->signInMethod);
    auto sealed = TRY(seal_text(keys.text_key.as_array(), profile_binding(user_id), json::to_text(profile)));
    const AccountRegistryRow row{user_id,
                                 server.authOrigin,
                                 server.serverMode,
                                 server.selfHostedUrl,
                                 std::move(sealed.ciphertext),
                                 std::move(sealed.nonce),
                                 now};
    TRY(explain("Failed to write account registry: {}",
                write_authenticated_row(database, row_sql<AccountRegistryRow>().upsert, row, keys)));
    return {};
}

Result<std::optional<std::string>, CacheError>
recorded_auth_origin(Database& database, const CachedDeviceKeys& keys, const std::string& user_id) {
    auto row = TRY(registry_row(database, keys, user_id));
    if (!row)
        return std::nullopt;
    return std::move(row->server.authOrigin);
}

Result<keychain::AccountServer, CacheError> account_server(Database& database, const CachedDeviceKeys& keys,
                                                           const std::string& user_id) {
    // The registry is asked first, so an account with both a server record and a leftover vault
    // belongs to its server.
    if (auto origin = TRY(recorded_auth_origin(database, keys, user_id)))
        return keychain::SlotOwner::Server(*std::move(origin));
    if (TRY(local_vault::load(database, keys, user_id)))
        return keychain::SlotOwner::Local();
    return std::nullopt;
}

Result<RecordedServer, CacheError> recorded_server(Database& database, const CachedDeviceKeys& keys,
                                                   const std::string& user_id) {
    using enum RecordedServer::Kind;
    if (auto row = TRY(registry_row(database, keys, user_id))) {
        auto& [server, profile, updated_at] = *row;
        // validate_server_config lets no standalone account through without a URL. The second test
        // still guards the dereference in the next line.
        if (server.serverMode == "standalone" && server.selfHostedUrl)
            return RecordedServer{self_hosted, *std::move(server.selfHostedUrl)};
        return RecordedServer{cloud};
    }
    return RecordedServer{holds(TRY(local_vault::list_with_keys(database, keys)), user_id) ? local_vault
                                                                                           : unrecorded};
}

Result<bool, CacheError> is_known_account(Database& database, const CachedDeviceKeys& keys,
                                          const std::string& user_id) {
    // Stops at the first source that knows the account, so the registry is loaded only if the
    // other two don't. An error in one source ends the search, even if a later source would have
    // known the account.
    return holds(TRY(load_local_accounts(database, keys)), user_id) ||
           holds(TRY(local_vault::list_with_keys(database, keys)), user_id) ||
           TRY(registry_row(database, keys, user_id));
}

} // namespace velith::cache
