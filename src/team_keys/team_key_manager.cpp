/*
 * Keeps one account's team keys in memory, by team id, and encrypts, decrypts and rewraps with
 * them. A load passes through insert_team_key and a rotation through install_rotated_tek; both put
 * an outgoing older version at the front of the team's retired list. decrypt_for_team uses the
 * current key, while bind_team_write also searches the retired ones. The owner epoch ties loads to
 * an account: reset_for_owner clears the keys and sets the epoch that later loads must match.
 * Nothing here takes a lock, so shared use goes through TeamKeyManagerState.
 */
#include "team_keys/team_key_manager.h"

#include "crypto/binding.h"
#include "crypto/peer_key.h"
#include "utils/log.h"
#include "utils/text.h"

#include <algorithm>
#include <fmt/core.h>
#include <limits>

namespace velith::teams {

namespace {

// Counts retired keys alone, so a team holds up to five keys with the current one. A write wrapped
// under a version that has dropped off the list can no longer be moved by bind_team_write.
constexpr std::size_t most_retired = 4;

// Cuts from the back, which drops the oldest keys as long as the list is kept newest first.
void shorten(std::vector<RetiredKey>& retired) {
    if (retired.size() > most_retired)
        retired.erase(retired.begin() + most_retired, retired.end());
}

// The key goes to the front unchecked, so it must be the version that was current until now. With
// v4, v3, v2, v1 in the list, retiring v5 leaves v5, v4, v3, v2.
void retire(std::vector<RetiredKey>& retired, RetiredKey key) {
    retired.insert(retired.begin(), std::move(key));
    shorten(retired);
}

// Compares the keys themselves and not their versions, so an old key offered under a new number is
// still recognised.
bool is_retired(const LoadedTeamKey& team, const crypto::SecureBytes& tek) {
    return std::ranges::find(team.retired, tek, &RetiredKey::tek) != team.retired.end();
}

CryptoError not_loaded(std::string_view team_id) {
    return CryptoError::KeyNotLoaded(fmt::format("Team key not loaded: {}", team_id));
}

CryptoError may_not(std::string_view deed) {
    return CryptoError::InvalidKey(fmt::format("Insufficient permissions to {}", deed));
}

} // namespace

// Only the input is lowered, so the words in the table must be lower case: "Admin" becomes "admin"
// and gives TeamRole::admin.
Result<TeamRole, std::string> team_role(std::string_view name) {
    const auto lower = text::lower(name);
    for (const auto& word : json::words<TeamRole>)
        if (word.text == lower)
            return word.value;
    return Fail(fmt::format("Invalid role: {}", name));
}

// The pointer leads into the map: it is null for a team that isn't loaded and dangles once the
// team is unloaded.
const LoadedTeamKey* TeamKeyManager::find(std::string_view team_id) const {
    const auto found = keys_.find(team_id);
    return found == keys_.end() ? nullptr : &found->second;
}

// The cast is sound because this method isn't const, so the map entry behind the pointer isn't
// either.
LoadedTeamKey* TeamKeyManager::find_own(std::string_view team_id) {
    return const_cast<LoadedTeamKey*>(find(team_id));
}

// Points at the live entry: after install_rotated_tek the same pointer shows the new key.
const crypto::SecureBytes* TeamKeyManager::get_tek(std::string_view team_id) const {
    const auto* team = find(team_id);
    return team ? &team->tek : nullptr;
}

std::vector<std::string> TeamKeyManager::get_loaded_teams() const {
    std::vector<std::string> ids;
    for (const auto& [id, key] : keys_)
        ids.push_back(id);
    return ids;
}

// A key may be unwrapped for one account and arrive after reset_for_owner has moved on to another;
// the epoch comparison keeps it out. False means that the key was in time, not that it is now
// current, since insert_team_key ignores a version older than the loaded one.
bool TeamKeyManager::load_team_key_for_owner(std::uint64_t epoch, const std::string& team_id,
                                             crypto::SecureBytes tek, std::int32_t version,
                                             std::string key_link_hash, TeamRole role) {
    if (epoch != owner_epoch_) {
        log::warn("[TeamKeyManager] load_team_key_for_owner: dropping the TEK of team {} unwrapped for a "
                  "previous account",
                  team_id);
        return true;
    }
    insert_team_key(team_id, {std::move(tek), version, std::move(key_link_hash), role});
    return false;
}

bool TeamKeyManager::load_proven_team_key_for_owner(std::uint64_t epoch, const std::string& team_id,
                                                    crypto::SecureBytes tek, std::int32_t version,
                                                    std::string key_link_hash, TeamRole role) {
    if (epoch != owner_epoch_) {
        log::warn(
            "[TeamKeyManager] load_proven_team_key_for_owner: dropping the TEK of team {} unwrapped for a "
            "previous account",
            team_id);
        return true;
    }
    // The last two values are first_use and proven. A load without them leaves both false.
    insert_team_key(team_id, {std::move(tek), version, std::move(key_link_hash), role, false, true});
    return false;
}

void TeamKeyManager::insert_team_key(const std::string& team_id, LoadedTeamKey key) {
    log::info("[TeamKeyManager] load_team_key: Loading TEK for team {}", team_id);
    if (auto* old = find_own(team_id)) {
        if (old->version > key.version) {
            log::warn("[TeamKeyManager] load_team_key: ignoring TEK v{} of team {}, v{} is loaded",
                      key.version, team_id, old->version);
            return;
        }
        // Proof carries over only to the very same key under the same version. This has to come
        // before the old key is moved out below, or the comparison would see an emptied value.
        key.proven |= old->proven && old->version == key.version && old->tek == key.tek;
        key.retired = std::move(old->retired);
        // Loading the same version again retires nothing. If v3 is loaded with v2 retired and v5
        // arrives, the list becomes v3, v2. The history is taken over first so that v3 lands in
        // front of it.
        if (old->version < key.version)
            retire(key.retired, {old->version, std::move(old->tek)});
    }
    // Replaces the whole entry, so role, link hash and first_use come from the new load.
    keys_.insert_or_assign(team_id, std::move(key));
}

// Changes nothing, and accepts any key for a team that isn't loaded. Callers ask before they load,
// because insert_team_key itself turns away only older versions, not another key under the same
// version or a retired key under a higher one.
Result<void, std::string> TeamKeyManager::refuse_stale_key(std::string_view team_id, std::int32_t version,
                                                           const crypto::SecureBytes& tek) const {
    const auto* team = find(team_id);
    if (!team)
        return {};
    std::string_view reason;
    if (version < team->version)
        reason = "older than the loaded key";
    else if (version == team->version && tek != team->tek)
        reason = "another key under the loaded version";
    else if (is_retired(*team, tek))
        reason = "a key this team already retired";
    else
        return {};
    log::warn("[TeamKeyManager] team {} offered TEK v{} ({}), v{} is loaded - refusing", team_id, version,
              reason, team->version);
    return Fail(fmt::format("Team key v{} refused: {}", version, reason));
}

std::optional<std::int32_t> TeamKeyManager::install_rotated_tek(std::string_view team_id,
                                                                crypto::SecureBytes tek,
                                                                std::string key_link_hash) {
    auto* team = find_own(team_id);
    if (!team)
        return std::nullopt;
    const auto old_version = team->version;
    // Incrementing the largest int32 would be undefined behaviour, so the version stops there.
    if (old_version < std::numeric_limits<std::int32_t>::max())
        ++team->version;
    // The exchange stores the new key and hands out the old one in one step. The old key is filed
    // under the version saved before the increment: rotating v3 gives v4 and puts v3 in front of
    // the retired keys.
    retire(team->retired, {old_version, std::exchange(team->tek, std::move(tek))});
    team->key_link_hash = std::move(key_link_hash);
    team->proven = true;
    log::info("[TeamKeyManager] install_rotated_tek: Team {} TEK v{} -> v{}", team_id, old_version,
              team->version);
    return team->version;
}

// Gives false and changes nothing when the team isn't loaded, the version isn't below the current
// one, or the key is already held as current or retired.
bool TeamKeyManager::add_retired_key(std::string_view team_id, std::int32_t version,
                                     crypto::SecureBytes tek) {
    auto* team = find_own(team_id);
    if (!team || version >= team->version || tek == team->tek || is_retired(*team, tek))
        return false;
    // Finding the first smaller version keeps the list newest first: v4 offered to v5, v3 goes in
    // before v3. With no smaller version it goes to the end.
    const auto older =
        std::ranges::find_if(team->retired, [&](const RetiredKey& key) { return key.version < version; });
    team->retired.insert(older, {version, std::move(tek)});
    shorten(team->retired);
    return true;
}

// The result tells whether the team is loaded, from the pointer's conversion to bool.
bool TeamKeyManager::set_first_use(std::string_view team_id, bool first_use) {
    auto* team = find_own(team_id);
    if (team)
        team->first_use = first_use;
    return team;
}

// True means that the team is loaded, even if it had this role already.
bool TeamKeyManager::set_role(std::string_view team_id, TeamRole role) {
    auto* team = find_own(team_id);
    if (team && team->role != role) {
        log::info("[TeamKeyManager] set_role: Team {} role {} -> {}", team_id, json::word_of(team->role),
                  json::word_of(role));
        team->role = role;
    }
    return team;
}

// The team's retired keys go with its entry. Unloading a team that isn't loaded does nothing.
void TeamKeyManager::unload_team_key(std::string_view team_id) {
    log::info("[TeamKeyManager] unload_team_key: Unloading TEK for team {}", team_id);
    if (const auto found = keys_.find(team_id); found != keys_.end())
        keys_.erase(found);
}

void TeamKeyManager::unload_all() {
    log::info("[TeamKeyManager] unload_all: Unloading {} team keys", keys_.size());
    keys_.clear();
}

// From here on, a load that carries the former epoch is dropped.
void TeamKeyManager::reset_for_owner(std::uint64_t epoch) {
    unload_all();
    owner_epoch_ = epoch;
}

// Turns the null of find into an error that TRY can pass on, so a successful result is a usable
// pointer.
Result<const LoadedTeamKey*, CryptoError> TeamKeyManager::loaded(std::string_view team_id) const {
    const auto* team = find(team_id);
    if (!team)
        return Fail(not_loaded(team_id));
    return team;
}

// The binding is checked before the key is even looked up, so nothing is sealed with data that
// names another team. The payload gets a content key of its own, which is why a key rotation
// rewraps content keys and leaves payloads alone.
Result<vault::SealedFields, CryptoError>
TeamKeyManager::encrypt_for_team(std::string_view team_id, ByteView payload, std::string aad) const {
    if (!aad_binds_team(aad, team_id)) {
        log::warn("[TeamKeyManager] encrypt_for_team: AAD does not name team {} - refusing", team_id);
        return Fail(CryptoError::EncryptionFailed("A team entry must be bound to its team"));
    }
    const auto* team = TRY(loaded(team_id));
    if (team->role == TeamRole::viewer)
        return Fail(may_not("encrypt"));
    const auto key = TRY(vault::new_content_key({TRY(crypto::checked_key(team->tek))}));
    return vault::seal_record(payload, std::move(aad), key);
}

// Has no role check, so viewers can read. Only the current key is tried.
Result<crypto::SecureBytes, CryptoError> TeamKeyManager::decrypt_for_team(std::string_view team_id,
                                                                          vault::SealedParts parts,
                                                                          std::string_view aad) const {
    const auto tek = TRY(crypto::checked_key(TRY(loaded(team_id))->tek));
    return vault::open_payload(parts, TRY(vault::open_content_key(std::move(parts.cek), {tek})).key, aad);
}

Result<BoundWrite, CryptoError>
TeamKeyManager::bind_team_write(std::string_view team_id, const crypto::CekWrapResult& cek,
                                std::optional<std::int32_t> from_version) const {
    const auto* team = TRY(loaded(team_id));
    const auto tek = TRY(crypto::checked_key(team->tek));
    // Unwrapping serves as the test of which key wrapped the record; the opened key is thrown
    // away. An empty second value tells the caller to keep the wrap it has.
    if (crypto::unwrap_cek(cek.sealed, cek.nonce, tek))
        return BoundWrite{team->version, std::nullopt};
    for (const auto& retired : team->retired) {
        // With from_version 3 and v5, v4, v3 retired, only v3 is tried. Without from_version, each
        // retired key gets its turn, newest first.
        if (from_version && retired.version != *from_version)
            continue;
        // A retired key that can't be used or doesn't fit is passed over, so that an older one may
        // still match.
        const auto old_tek = crypto::checked_key(retired.tek);
        if (!old_tek || !crypto::unwrap_cek(cek.sealed, cek.nonce, *old_tek))
            continue;
        if (team->role == TeamRole::viewer)
            return Fail(may_not("encrypt"));
        auto rewrapped = TRY(rewrap_cek(cek, *old_tek, tek));
        log::info("[TeamKeyManager] bind_team_write: Re-wrapped a write of team {} from TEK v{} to v{}",
                  team_id, retired.version, team->version);
        return BoundWrite{team->version, std::move(rewrapped)};
    }
    // Also reached when a retired key would fit but from_version ruled it out.
    return Fail(CryptoError::DecryptionFailed(fmt::format(
        "The entry key is wrapped under a team key of team {} this device does not hold", team_id)));
}

// Unwraps with the loaded key and doesn't install the new one, so it has to run before
// install_rotated_tek makes that key current.
Result<std::vector<std::optional<crypto::CekWrapResult>>, CryptoError>
TeamKeyManager::rewrap_ceks(std::string_view team_id, std::span<const crypto::CekWrapResult> ceks,
                            crypto::KeyView new_tek) const {
    const auto* team = TRY(loaded(team_id));
    if (team->role == TeamRole::viewer)
        return Fail(may_not("rotate the team key"));
    const auto tek = TRY(crypto::checked_key(team->tek));
    std::vector<std::optional<crypto::CekWrapResult>> rewrapped;
    for (const auto& cek : ceks) {
        // The error isn't passed on, so one unreadable entry doesn't stop the rest. It leaves an
        // empty slot to keep results in step with the input: if the second of three fails, the
        // result is key, nothing, key.
        auto next = rewrap_cek(cek, tek, new_tek);
        if (!next)
            log::warn("[TeamKeyManager] rewrap_ceks: entry {} of {} doesn't open with the key of team {}: {}",
                      rewrapped.size() + 1, ceks.size(), team_id, next.error().display());
        rewrapped.push_back(next ? std::optional(std::move(*next)) : std::nullopt);
    }
    log::info("[TeamKeyManager] rewrap_ceks: Re-wrapped {} CEKs for team {}", rewrapped.size(), team_id);
    return rewrapped;
}

// Only the wrap changes; the record's payload isn't needed. Fails if old_key doesn't open the
// wrap.
Result<crypto::CekWrapResult, CryptoError> rewrap_cek(const crypto::CekWrapResult& cek,
                                                      crypto::KeyView old_key, crypto::KeyView new_key) {
    return crypto::wrap_cek(TRY(crypto::unwrap_cek(cek.sealed, cek.nonce, old_key)).as_array(), new_key);
}

// aad_binds_team later splits this text at each '|', so an id containing one would shift the
// segments; hence the checks on both ids. Team t1 and entry e9 give
// "team_id:t1|entry_id:e9|type:", then the type word and "|version:1".
Result<std::string, CryptoError> team_entry_aad(std::string_view team_id, std::string_view entry_id,
                                                std::optional<std::string_view> type) {
    if (!crypto::is_plain_id(team_id))
        return Fail(CryptoError::EncryptionFailed("A team entry needs a plain team id"));
    if (!crypto::is_plain_id(entry_id))
        return Fail(CryptoError::EncryptionFailed("A team entry needs a plain entry id"));
    return fmt::format("team_id:{}|entry_id:{}|type:{}|version:1", team_id, entry_id,
                       vault::type_word(type.value_or("")));
}

// Demands exactly one team segment that equals the id as a whole. "team_id:a|team_id:b" binds
// neither team, and "team_id:t12" doesn't bind t1.
bool aad_binds_team(std::string_view aad, std::string_view team_id) {
    constexpr std::string_view field = "team_id:";
    auto segments = text::split(aad, '|');
    std::erase_if(segments, [&](std::string_view segment) { return !segment.starts_with(field); });
    // The size is tested before segments[0] is read, since no segment may be left.
    return text::is_utf8(aad) && segments.size() == 1 && segments[0].substr(field.size()) == team_id;
}

} // namespace velith::teams
