/*
 * Keeps opened entries and parsed private keys in memory under their entry IDs, and refuses either
 * if it comes with the epoch of another owner. Replacing an entry's private key or dropping the
 * entry also removes its parsed key. Running parses are registered here, so that a connection can
 * wait for one instead of repeating it. The methods take no lock themselves: callers hold the one
 * of VaultManagerState, except for wait_for_parsed_key, which takes it and releases it while it
 * waits.
 */
#include "vault/entries/manager.h"

#include "utils/log.h"

#include <fmt/core.h>

namespace velith::vault {

namespace {

using key_manager::StaleOwner;

std::string shown(const EntryScope& scope) {
    return scope ? fmt::format("Team({:?})", *scope) : "Personal";
}

template <class Map>
bool take_out(Map& map, std::string_view id) {
    const auto found = map.find(id);
    if (found == map.end())
        return false;
    map.erase(found);
    return true;
}

// Two keys without private parts and passphrases count as equal, since empty optionals do. An
// identity on either side gives false.
bool has_same_private_key(const DecryptedVaultEntry& a, const DecryptedVaultEntry& b) {
    const auto* one = std::get_if<SshKey>(&a);
    const auto* other = std::get_if<SshKey>(&b);
    return one && other && one->private_key == other->private_key && one->passphrase == other->passphrase;
}

// False when the entry has got another key while this one was parsed or a connection was made with it.
bool is_key_of(const DecryptedVaultEntry& entry, const ssh::keys::ParsedKey& key) {
    const auto* owner = std::get_if<SshKey>(&entry);
    // A public key line that can't be read leaves nothing to compare, and the parsed key is then
    // accepted. An identity accepts none.
    const auto expected = owner ? ssh::keys::PublicKey::from_line(owner->public_key) : Fail(std::string());
    return owner && (!expected || expected->is_same_key(key.public_key()));
}

} // namespace

// Removing a parse from the map is what wakes those who wait for it. They share ownership of the
// event, so it outlives this object.
VaultManager::Parse::~Parse() {
    if (done)
        done->set();
}

VaultManager::~VaultManager() {
    clear_all();
}

// Points into the map, so use it only under the lock and before the entry is dropped.
const CachedEntry* VaultManager::find(std::string_view entry_id) const {
    const auto found = entries_.find(entry_id);
    return found == entries_.end() ? nullptr : &found->second;
}

Result<const DecryptedVaultEntry*, CredentialMiss>
VaultManager::host_credential(std::string_view entry_id, const std::optional<std::string>& team_id) const {
    const auto* cached = find(entry_id);
    if (!cached)
        return Fail(CredentialMiss::not_cached);
    if (team_id && cached->scope != team_id) {
        log::warn("[VaultManager] host_credential: refusing {} ({}) for a host of another vault", entry_id,
                  shown(cached->scope));
        return Fail(CredentialMiss::other_vault);
    }
    return &cached->entry;
}

// Gives a copy, which stays usable after the lock is released.
std::optional<ssh::keys::ParsedKey> VaultManager::get_parsed_key(std::string_view entry_id) const {
    const auto found = parsed_keys_.find(entry_id);
    return found == parsed_keys_.end() ? std::nullopt : std::optional(found->second);
}

std::uint64_t VaultManager::drops_of(std::string_view entry_id) const {
    const auto found = drops_.find(entry_id);
    return found == drops_.end() ? 0 : found->second;
}

Result<void, StaleOwner> VaultManager::load_entry_for_owner(std::uint64_t epoch, EntryScope scope,
                                                            const std::string& entry_id,
                                                            DecryptedVaultEntry entry) {
    if (epoch != owner_) {
        log::warn("[VaultManager] load_entry_for_owner: dropping {} decrypted for a previous account",
                  entry_id);
        return Fail(StaleOwner());
    }
    log::info("[VaultManager] load_entry: Loading entry into cache: {} ({})", entry_id, shown(scope));
    // Compared before the old entry is overwritten. A new label alone keeps the parsed key, while
    // another private key or passphrase removes it.
    if (const auto* old = find(entry_id); !old || !has_same_private_key(old->entry, entry))
        take_out(parsed_keys_, entry_id);
    entries_.insert_or_assign(entry_id, CachedEntry{std::move(scope), std::move(entry)});
    return {};
}

Result<void, StaleOwner> VaultManager::store_parsed_key_for_owner(std::uint64_t epoch,
                                                                  const std::string& entry_id,
                                                                  ssh::keys::ParsedKey key) {
    if (epoch != owner_)
        return Fail(StaleOwner());
    const auto* cached = find(entry_id);
    // A key that is still encrypted or doesn't belong to the entry is left out of the cache, yet
    // the call succeeds, so success doesn't prove that a parsed key is there.
    if (key.is_encrypted() || (cached && !is_key_of(cached->entry, key)))
        return {};
    log::info("[VaultManager] store_parsed_key: Caching pre-parsed key for {}", entry_id);
    parsed_keys_.insert_or_assign(entry_id, std::move(key));
    return {};
}

bool VaultManager::unload_entry(std::string_view entry_id) {
    // Counted even if nothing is cached: a bulk load may have opened the entry without having
    // stored it yet, and learns of the change only from this number.
    ++drops_[std::string(entry_id)];
    const bool had_key = take_out(parsed_keys_, entry_id);
    const bool had_entry = take_out(entries_, entry_id);
    if (had_entry)
        log::info("[VaultManager] unload_entry: Entry {} unloaded from cache (auto-zeroized, parsed_key={})",
                  entry_id, had_key);
    else
        log::warn("[VaultManager] unload_entry: Entry not found in cache: {}", entry_id);
    return had_entry;
}

// Does the same as unload_entry, but finding nothing is normal here and isn't logged.
void VaultManager::invalidate_entry(std::string_view entry_id) {
    ++drops_[std::string(entry_id)];
    const bool had_key = take_out(parsed_keys_, entry_id);
    const bool had_entry = take_out(entries_, entry_id);
    if (had_key || had_entry)
        log::info("[VaultManager] invalidate_entry: Invalidated {} (entry={}, parsed_key={})", entry_id,
                  had_entry, had_key);
}

void VaultManager::clear_all() {
    const auto entries = entries_.size();
    const auto parsed_keys = parsed_keys_.size();
    entries_.clear();
    parsed_keys_.clear();
    // Wakes everyone who waits for a parse. They look again and find no key. The drop counts
    // aren't reset here, so a load that is still running can go on comparing them.
    parsing_.clear();
    typed_logins_.clear();
    spent_on_own_keys = 0;
    log::info("[VaultManager] clear_all: Cleared {} entries and {} parsed keys from cache (auto-zeroized)",
              entries, parsed_keys);
}

void VaultManager::reset_for_owner(std::uint64_t epoch) {
    clear_all();
    // From here on, entries decrypted under the earlier epoch are refused, however late they
    // arrive.
    owner_ = epoch;
}

// Returns only the IDs that weren't registered before, so that the caller knows which parses are
// its own to complete.
std::vector<std::string> VaultManager::register_parsing(std::span<const std::string> entry_ids) {
    std::vector<std::string> registered;
    for (const auto& id : entry_ids)
        if (parsing_.try_emplace(id).second)
            registered.push_back(id);
        else
            log::debug("[VaultManager] register_parsing: Skipping {} (already registered)", id);
    return registered;
}

std::shared_ptr<const tasks::Event> VaultManager::subscribe_parsing(std::string_view entry_id) const {
    const auto found = parsing_.find(entry_id);
    return found == parsing_.end() ? nullptr : found->second.done;
}

void VaultManager::complete_parsing(std::string_view entry_id) {
    take_out(parsing_, entry_id);
}

void VaultManager::end_all_parsing() {
    parsing_.clear();
}

std::optional<ssh::keys::ParsedKey> wait_for_parsed_key(VaultManagerState& vault, std::string_view entry_id,
                                                        const std::stop_token& stop) {
    constexpr std::chrono::seconds timeout{15};
    std::shared_ptr<const tasks::Event> parse;
    {
        // The lookup and the subscription share one lock. Otherwise a parse could finish between
        // them, and its key would be missed. The lock is released before the wait, because storing
        // the key needs it.
        const auto manager = vault.lock();
        if (auto key = manager->get_parsed_key(entry_id))
            return key;
        parse = manager->subscribe_parsing(entry_id);
    }
    if (!parse || !parse->wait(stop, std::chrono::steady_clock::now() + timeout))
        return std::nullopt;
    // Looks again, since the event also fires when the parse failed or the cache was cleared. The
    // result may then still be empty.
    return vault.lock()->get_parsed_key(entry_id);
}

} // namespace velith::vault
