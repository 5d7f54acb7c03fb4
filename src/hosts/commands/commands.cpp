/*
 * Serves the commands for hosts: loading sealed hosts into the host manager, reading rows from the
 * device's cache, showing or dropping what is loaded, and sealing a host again. Loading decrypts
 * with the team's or the account's key and hands the host to the manager together with the epoch
 * of the key's owner. The key lock is released before the host manager is locked. Updating and
 * sealing start from a host in the manager, so it has to be loaded first.
 */
#include "hosts/commands/commands.h"

#include "cache/files/device_cache.h"
#include "error/app_error.h"
#include "hosts/sealing.h"
#include "hosts/updates.h"
#include "utils/log.h"

namespace velith::hosts {

namespace {

using key_manager::KeyManagerState;
using teams::TeamKeyManagerState;
using Text = std::string;
using OptionalText = std::optional<std::string>;

// A host as the cache and the host manager have it. `metadata` is missing while it isn't open, and `error`
// says why it can't be opened.
struct HostRow {
    Text id;
    OptionalText teamId;
    OptionalText folderId;
    bool favorite = false;
    std::int64_t sortOrder = 0;
    std::optional<std::int64_t> lastUsedAt;
    json::Omitted<SshHostMetadata> metadata;
    json::Omitted<Text> error;
};
BOOST_DESCRIBE_STRUCT(HostRow, (), (id, teamId, folderId, favorite, sortOrder, lastUsedAt, metadata, error))

struct OpenedHost {
    DecryptedSshHost host;
    std::uint64_t epoch; // of the account whose key opened it
};

// The epoch is read under the same lock as the key, so the two belong together. Read after the
// lock was released, it could be that of a later account.
Result<OpenedHost, Refusal> open(KeyManagerState& account, TeamKeyManagerState& teams,
                                 const EncryptedHostEntry& entry) {
    if (entry.teamId) {
        const auto keys = teams.lock();
        return OpenedHost{TRY(decrypt_team_host_entry(entry, *keys, *entry.teamId)), keys->owner_epoch()};
    }
    const auto keys = account.lock();
    if (!keys->session()) {
        log::error("[HostManager] host_load: Not logged in");
        return Fail(AppError::NotLoggedIn());
    }
    return OpenedHost{TRY(decrypt_host_entry(entry, keys->session()->dek, keys->session()->user_id)),
                      keys->owner_epoch()};
}

Result<SshHostMetadata, Refusal> open_and_keep(HostManagerState& hosts, KeyManagerState& account,
                                               TeamKeyManagerState& teams, const EncryptedHostEntry& entry) {
    auto opened = TRY(open(account, teams, entry));
    // The metadata must be taken first, as the next statement moves the host away.
    auto metadata = opened.host.to_metadata(entry.id);
    // If the manager refuses the host, this returns the error and `on_loaded` isn't called. The
    // lock ends with this statement, so the callback runs without it and may lock the manager
    // itself.
    TRY(hosts.lock()->load_host_for_owner(opened.epoch, entry.id, std::move(opened.host)));
    if (hosts.on_loaded)
        hosts.on_loaded(entry.id, entry.teamId);
    return metadata;
}

Result<SshHostMetadata, Refusal> host_load(HostManagerState& hosts, KeyManagerState& account,
                                           TeamKeyManagerState& teams, const EncryptedHostEntry& entry) {
    log::info("[HostManager] host_load: Loading host {} (team: {})", entry.id, log::shown(entry.teamId));
    auto metadata = TRY(open_and_keep(hosts, account, teams, entry));
    log::info("[HostManager] host_load: Host {} loaded successfully", entry.id);
    return metadata;
}

// One cache row in two parts: what the caller gets, and the sealed record, which host_read_rows
// opens on request and otherwise drops.
struct StoredHost {
    HostRow row;
    EncryptedHostEntry record;
};

Result<std::vector<StoredHost>, CacheError> read_stored(cache::Database& database, const Text& owner,
                                                        const std::vector<Text>& host_ids) {
    // The column numbers read below follow this order, from 0 for `teamId` over 4 for `lastUsedAt`
    // to 10 for `personalWorkspaceId`. A column put in the middle shifts all after it. The owner's
    // id in the condition keeps out rows cached for other accounts.
    auto query = TRY(database.prepare(
        "SELECT teamId, folderId, favorite, sortOrder, lastUsedAt, encryptedCek, cekNonce, encryptedPayload, "
        "payloadNonce, payloadAad, personalWorkspaceId FROM cache_encrypted_host "
        "WHERE cacheOwnerUserId = ?1 AND id = ?2"));
    std::vector<StoredHost> hosts;
    for (const auto& id : host_ids) {
        // The statement is prepared once and bound anew for each id.
        TRY(query.bind(std::array{cache::Parameter(owner), cache::Parameter(id)}));
        // An id without a row is skipped and is no error. Asking for a, b and c when b is gone
        // gives a and c, in that order, so callers must match rows by id and not by position.
        if (!TRY(query.step()))
            continue;
        // Read once, as both the row and the record need it.
        const auto team_id = TRY(query.read<OptionalText>(0));
        hosts.push_back({{.id = id,
                          .teamId = team_id,
                          .folderId = TRY(query.read<OptionalText>(1)),
                          .favorite = TRY(query.read<std::int64_t>(2)) != 0,
                          .sortOrder = TRY(query.read<std::int64_t>(3)),
                          .lastUsedAt = TRY(query.read<std::optional<std::int64_t>>(4))},
                         {.id = id,
                          .encryptedCek = TRY(query.read<Text>(5)),
                          .cekNonce = TRY(query.read<Text>(6)),
                          .encryptedPayload = TRY(query.read<Text>(7)),
                          .payloadNonce = TRY(query.read<Text>(8)),
                          .payloadAad = TRY(query.read<Text>(9)),
                          .teamId = team_id,
                          .personalWorkspaceId = TRY(query.read<OptionalText>(10))}});
    }
    return hosts;
}

// The hosts of these ids that the cache still has. With `opens` their records are opened anew. Large teams
// are read by this, as it spares pages the sealed records.
Result<std::vector<HostRow>, Refusal> host_read_rows(HostManagerState& hosts, KeyManagerState& account,
                                                     TeamKeyManagerState& teams, cache::DeviceCache& device,
                                                     const std::vector<Text>& host_ids, bool opens) {
    log::info("[HostManager] host_read_rows: Reading {} hosts", host_ids.size());
    // The user id is copied out so that the account's lock ends with this lambda. `open_and_keep`
    // locks the same state for each personal host, and a lock still held here could block it.
    const auto owner = [&]() -> OptionalText {
        const auto keys = account.lock();
        return keys->session() ? OptionalText(keys->session()->user_id) : std::nullopt;
    }();
    if (!owner)
        return Fail(AppError::NotLoggedIn());
    // All rows are read before the first is opened, so no decryption happens inside the cache
    // callback.
    auto stored = TRY(cache::with_cache(
        device.slot, [&](cache::Database& database) { return read_stored(database, *owner, host_ids); }));
    std::vector<HostRow> rows;
    rows.reserve(stored.size());
    for (auto& [row, record] : stored) {
        // A host that can't be opened doesn't fail the others. Its row carries the message in
        // `error`, unlike in folder_decrypt_batch, where one failure ends the whole batch.
        if (opens) {
            auto metadata = open_and_keep(hosts, account, teams, record);
            if (metadata)
                row.metadata = std::move(*metadata);
            else
                row.error = metadata.error().user_message();
        } else if (const auto manager = hosts.lock(); const auto* host = manager->find(row.id)) {
            // `host` points into the manager, which stays locked through this branch because the
            // lock is declared in the condition. A host that isn't loaded gets neither metadata
            // nor an error.
            row.metadata = host->to_metadata(row.id);
        }
        rows.push_back(std::move(row));
    }
    return rows;
}

// Looks only in the host manager and doesn't fall back to the device's cache, so a host that is
// merely stored there counts as not loaded.
Result<SshHostData, Text> host_get_data(HostManagerState& hosts, const Text& host_id, bool include_password) {
    log::info("[HostManager] host_get_data: Getting host data for {} (include_password: {})", host_id,
              include_password);
    if (auto data = hosts.lock()->get_host_data(host_id, include_password))
        return std::move(*data);
    log::error("[HostManager] host_get_data: Host not found: {}", host_id);
    return Fail("Host not loaded: " + host_id);
}

// Cached here means held by the host manager. The rows of the device's database aren't read.
Result<std::vector<SshHostMetadata>, Text> host_list_cached(HostManagerState& hosts) {
    log::info("[HostManager] host_list_cached: Listing all cached hosts");
    return hosts.lock()->list_hosts();
}

// The manager's answer is returned as a value, so false is still a successful command.
Result<bool, Text> host_unload(HostManagerState& hosts, const Text& host_id) {
    log::info("[HostManager] host_unload: Unloading host {}", host_id);
    return hosts.lock()->unload_host(host_id);
}

// Empties the host manager alone. The rows in the device's cache stay, and host_read_rows can open
// them again.
Result<void, Text> host_clear_all(HostManagerState& hosts) {
    log::info("[HostManager] host_clear_all: Clearing all hosts from cache");
    hosts.lock()->clear_all();
    return {};
}

// An empty team id counts as none, so "" leads to the personal key while "t1" stays a team. The
// workspace id isn't treated this way and passes unchanged.
SealRequest seal_request(const Text& host_id, const OptionalText& team_id, const OptionalText& workspace_id,
                         const std::optional<KeptCekWrap>& keep_wrap) {
    return {host_id, team_id && team_id->empty() ? std::nullopt : team_id, workspace_id, keep_wrap};
}

Result<EncryptedHostEntry, Text>
host_update_and_encrypt(HostManagerState& hosts, KeyManagerState& account, TeamKeyManagerState& teams,
                        const Text& host_id, const SecureString& updates_json, const OptionalText& team_id,
                        const OptionalText& workspace_id, const std::optional<KeptCekWrap>& keep_wrap) {
    constexpr SealWords words{
        .caller = "[HostManager] host_update_and_encrypt",
        .with_team_key = "Encrypting with TEK for team",
        .with_data_key = "Encrypting with DEK (personal)",
        .not_found_advice = ". Please load it first.",
    };
    const auto request = seal_request(host_id, team_id, workspace_id, keep_wrap);
    log::info("{}: Updating host: {} (team: {})", words.caller, host_id, log::shown(request.team_id));
    // Parsed before the host is touched, so bad JSON returns an error and changes nothing.
    const auto updates = json::parse(updates_json.view());
    if (!updates)
        return Fail("Failed to parse updates JSON: " + updates.error());
    // The lambda carries the changes to the host. host_get_encrypted takes the same path with one
    // that does nothing.
    auto entry = TRY(seal_host(hosts, {account, teams}, request, words, [&](DecryptedSshHost& host) {
        apply_host_updates(host, *updates);
        // A host can't be reached through itself. This comes after the updates because they may
        // set the list: for host "a", the jump hosts "b" and "a" become just "b".
        std::erase(host.jumpHostIds, host_id);
        log::debug("{}: Applied updates to host {}", words.caller, host_id);
    }));
    log::info("{}: Successfully updated and encrypted host: {}", words.caller, host_id);
    return entry;
}

Result<EncryptedHostEntry, Text> host_get_encrypted(HostManagerState& hosts, KeyManagerState& account,
                                                    TeamKeyManagerState& teams, const Text& host_id,
                                                    const OptionalText& team_id,
                                                    const OptionalText& workspace_id,
                                                    const std::optional<KeptCekWrap>& keep_wrap) {
    // These texts only word the log and the errors. Here the advice is empty, while
    // host_update_and_encrypt tells the user to load the host first.
    constexpr SealWords words{
        .caller = "[HostManager] host_get_encrypted",
        .with_team_key = "Using TEK for team",
        .with_data_key = "Using DEK for personal host",
        .not_found_advice = "",
    };
    const auto request = seal_request(host_id, team_id, workspace_id, keep_wrap);
    const auto team = log::shown(request.team_id);
    log::info("{}: Getting encrypted entry for host: {}, team_id: {}", words.caller, host_id, team);
    // The empty lambda leaves the host as it is loaded, so this only seals it.
    auto entry = TRY(seal_host(hosts, {account, teams}, request, words, [](DecryptedSshHost&) {}));
    log::info("{}: Successfully encrypted host: {} (team: {})", words.caller, host_id, team);
    return entry;
}

} // namespace

// Callers use these names, so they must change together with them.
void register_commands(shell::Commands& commands) {
    commands.add("host_load", host_load);
    commands.add("host_read_rows", host_read_rows);
    commands.add("host_get_data", host_get_data);
    commands.add("host_list_cached", host_list_cached);
    commands.add("host_unload", host_unload);
    commands.add("host_clear_all", host_clear_all);
    commands.add("host_update_and_encrypt", host_update_and_encrypt);
    commands.add("host_get_encrypted", host_get_encrypted);
}

} // namespace velith::hosts
