#pragma once

#include "error/vault_error.h"
#include "hosts/types.h"
#include "key_manager/stale_owner.h"
#include "utils/guarded.h"
#include "utils/result.h"

#include <functional>
#include <unordered_map>

namespace velith::hosts {

// The decrypted hosts of the signed-in account, by id. Their addresses and passwords are taken from here.
class HostManager {
  public:
    // The epoch of the account whose hosts it accepts: see key_manager::StaleOwner.
    std::uint64_t owner_epoch() const { return owner_epoch_; }

    const std::unordered_map<std::string, DecryptedSshHost>& hosts() const { return hosts_; }

    DecryptedSshHost* find(const std::string& host_id);

    // Replaces a loaded host with the same id.
    Result<void, key_manager::StaleOwner> load_host_for_owner(std::uint64_t epoch, std::string host_id,
                                                              DecryptedSshHost host);
    void reset_for_owner(std::uint64_t epoch);
    void clear_all();
    // False when there is none.
    bool unload_host(const std::string& host_id);

    std::optional<SshHostData> get_host_data(const std::string& host_id, bool include_password);
    std::vector<SshHostMetadata> list_hosts() const;

    // In memory only. The host's record changes when a page has it sealed and stores it.
    Result<void, VaultError> update_host_fingerprint(const std::string& host_id, std::string fingerprint);

  private:
    std::unordered_map<std::string, DecryptedSshHost> hosts_;
    std::uint64_t owner_epoch_ = 0;
};

class HostManagerState : public Guarded<HostManager> {
  public:
    HostManagerState() : Guarded(Rank::hosts) {}

    // Called whenever a host was loaded, with the team that it belongs to now: the host may have moved from
    // another vault.
    std::function<void(const std::string& host_id, const std::optional<std::string>& team_id)> on_loaded;
};

} // namespace velith::hosts
