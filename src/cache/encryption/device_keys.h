#pragma once

#include "crypto/types.h"
#include "error/cache_error.h"
#include "utils/guarded.h"
#include "utils/result.h"

#include <array>
#include <functional>
#include <memory>
#include <string>
#include <variant>

namespace velith::cache::encryption {

using CacheKey = crypto::SecureBytes;

// The keys of everything that is kept on this device and bound to no password, 32 bytes each.
struct DeviceRootKeys {
    CacheKey cache_key;                             // of the cache database
    crypto::SecureBytes device_state_mac_key;       // of the device-state row
    crypto::SecureBytes text_key;                   // of sealed texts inside account rows
    crypto::SecureBytes offline_session_mac_key;    // of offline-session rows
    crypto::SecureBytes remembered_session_mac_key; // of remembered-session rows
    crypto::SecureBytes account_mac_key;            // of the rows of accounts and local vaults
    crypto::SecureBytes local_vault_key;            // wraps a local vault's data key
    crypto::SecureBytes known_hosts_root;           // a root of keys for sealed files, as are the next two
    crypto::SecureBytes agent_access_root;
    crypto::SecureBytes session_log_folder_root;
};

struct CachedDeviceKeys : DeviceRootKeys {
    std::array<std::uint8_t, 16> device_id{};

    std::string device_id_text() const; // 32 hexadecimal digits
};

// The same seed gives the same keys, in every run and for good.
CachedDeviceKeys derive_device_keys(crypto::KeyView seed);

// Holds the keys for the whole run. They are derived when they are first asked for: `load_seed` gets the
// device seed from the keyring, and may ask the user.
class DeviceKeySlot {
  public:
    using LoadSeed = std::function<Result<crypto::SecureBytes, std::string>()>;

    explicit DeviceKeySlot(LoadSeed load_seed) : load_seed_(std::move(load_seed)) {}

  private:
    friend Result<std::shared_ptr<const CachedDeviceKeys>, CacheError> get_device_keys(DeviceKeySlot& slot);

    using Keys = std::shared_ptr<const CachedDeviceKeys>;

    LoadSeed load_seed_;
    Guarded<std::monostate> derivation_{Rank::device_keys_derivation};
    Guarded<Keys> keys_{Rank::device_keys};
};

// Must not be called under the cache connection's lock: the first call may wait for the user.
Result<std::shared_ptr<const CachedDeviceKeys>, CacheError> get_device_keys(DeviceKeySlot& slot);

} // namespace velith::cache::encryption
