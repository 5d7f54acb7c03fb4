#pragma once

#include "cache/encryption/device_keys.h"
#include "hosts/known_hosts/file.h"
#include "key_manager/key_manager.h"

#include <functional>

namespace velith::ssh::known_hosts {

struct UpdateError {
    bool account_changed; // if not, the file couldn't be read or written
    std::string text;
};

// The trusted host keys of one account, for work that began while that account was signed in.
class KnownHostsAccess {
  public:
    // Fails when the account of `owner_epoch` is no longer signed in. Without the device's keys there is no
    // file, and only the fingerprints of synced host records count.
    static Result<KnownHostsAccess, std::string> for_connection(key_manager::KeyManagerState& keys,
                                                                cache::encryption::DeviceKeySlot& device_keys,
                                                                const std::filesystem::path& data_folder,
                                                                std::uint64_t owner_epoch,
                                                                const Clock& clock = system_time());

    Result<void, std::string> ensure_owner() const;

    // A file that can't be read or decrypted counts as empty. Fails when the account has changed.
    Result<KnownHosts, std::string> current() const;

    // Writes nothing if nothing was changed.
    Result<void, UpdateError> update(const std::function<void(KnownHosts&)>& change) const;

  private:
    KnownHostsAccess(key_manager::KeyManagerState& keys, std::uint64_t owner_epoch, const Clock& clock)
        : keys_(&keys), owner_epoch_(owner_epoch), clock_(&clock) {}

    key_manager::KeyManagerState* keys_;
    std::uint64_t owner_epoch_;
    const Clock* clock_;
    std::optional<KnownHostsFile> file_;
};

} // namespace velith::ssh::known_hosts
