/*
 * Holds the decrypted hosts of one account at a time, in a map by host id. The owner epoch ties
 * the map to its account: a reset empties it and sets the new epoch, and a load that carries
 * another epoch is refused. Readers get copies made for them, or a pointer into the map through
 * find.
 */
#include "hosts/manager.h"

#include "utils/log.h"

#include <algorithm>

namespace velith::hosts {

// The pointer stays valid while other hosts are loaded, but not after this one is unloaded or the
// map is cleared. Loading the same id again overwrites the object it points to.
DecryptedSshHost* HostManager::find(const std::string& host_id) {
    const auto found = hosts_.find(host_id);
    return found == hosts_.end() ? nullptr : &found->second;
}

Result<void, key_manager::StaleOwner>
HostManager::load_host_for_owner(std::uint64_t epoch, std::string host_id, DecryptedSshHost host) {
    // Decryption can outlast a change of account: a host that was begun under epoch 3 and arrives
    // after the reset to 4 must not land among the new account's hosts.
    if (epoch != owner_epoch_) {
        log::warn("[HostManager] load_host_for_owner: dropping {} decrypted for a previous account", host_id);
        return Fail(key_manager::StaleOwner{});
    }
    log::info("[HostManager] load_host: Loading host into cache: {}", host_id);
    hosts_.insert_or_assign(std::move(host_id), std::move(host));
    return {};
}

// Hosts and epoch must change together. clear_all alone keeps the epoch, so the same account can
// load its hosts again.
void HostManager::reset_for_owner(std::uint64_t epoch) {
    clear_all();
    owner_epoch_ = epoch;
}

void HostManager::clear_all() {
    const auto count = hosts_.size();
    hosts_.clear();
    log::info("[HostManager] clear_all: Cleared all {} hosts from cache (auto-zeroized)", count);
}

bool HostManager::unload_host(const std::string& host_id) {
    const bool removed = hosts_.erase(host_id) > 0;
    if (removed)
        log::info("[HostManager] unload_host: Host {} unloaded from cache (auto-zeroized)", host_id);
    else
        log::warn("[HostManager] unload_host: Host not found in cache: {}", host_id);
    return removed;
}

std::optional<SshHostData> HostManager::get_host_data(const std::string& host_id, bool include_password) {
    const auto* host = find(host_id);
    if (!host)
        return std::nullopt;
    // Without include_password the result looks the same as for a host that has no password. The
    // notes are passed on either way.
    return SshHostData{host->to_metadata(host_id), include_password ? host->password : std::nullopt,
                       host->notes};
}

std::vector<SshHostMetadata> HostManager::list_hosts() const {
    std::vector<SshHostMetadata> list;
    list.reserve(hosts_.size());
    for (const auto& [id, host] : hosts_)
        list.push_back(host.to_metadata(id));
    return list;
}

Result<void, VaultError> HostManager::update_host_fingerprint(const std::string& host_id,
                                                              std::string fingerprint) {
    constexpr std::string_view me = "[HostManager] update_host_fingerprint";
    log::info("{}: Updating fingerprint for host {}: {}", me, host_id, fingerprint);
    auto* host = find(host_id);
    if (!host) {
        log::error("{}: Host not found in cache: {}", me, host_id);
        return Fail(VaultError::EntryNotFound("Host not found: " + host_id));
    }
    // Logged before the assignment, which overwrites the old fingerprint and moves the new one
    // away.
    log::info("{}: Fingerprint updated successfully for host {}: {} -> {}", me, host_id,
              host->serverFingerprint.value_or("None"), fingerprint);
    host->serverFingerprint = std::move(fingerprint);
    return {};
}

} // namespace velith::hosts
