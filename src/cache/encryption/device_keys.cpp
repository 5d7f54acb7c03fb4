/*
 * Turns one device seed into ten root keys and a device ID, and keeps them in a slot that callers
 * share. The seed is mixed with a built-in value into one pseudo-random key, and each subkey is an
 * expansion of that key under its own label. A lookup tries the slot first; on a miss it takes a
 * second lock, loads the seed, derives and stores.
 */
#include "cache/encryption/device_keys.h"

#include "cache/encryption/labels.h"
#include "crypto/primitives.h"
#include "utils/log.h"

#include <algorithm>

namespace velith::cache::encryption {

namespace {

// A new key field needs a row here, or derive_device_keys leaves it empty. The order of rows is
// free, since each key depends on the root and its own label alone.
constexpr std::pair<crypto::SecureBytes DeviceRootKeys::*, std::string_view> subkeys[] = {
    {&DeviceRootKeys::cache_key, labels::cache_key},
    {&DeviceRootKeys::device_state_mac_key, labels::device_state_mac_key},
    {&DeviceRootKeys::text_key, labels::text_key},
    {&DeviceRootKeys::offline_session_mac_key, labels::offline_session_mac_key},
    {&DeviceRootKeys::remembered_session_mac_key, labels::remembered_session_mac_key},
    {&DeviceRootKeys::account_mac_key, labels::account_mac_key},
    {&DeviceRootKeys::local_vault_key, labels::local_vault_key},
    {&DeviceRootKeys::known_hosts_root, labels::known_hosts_root},
    {&DeviceRootKeys::agent_access_root, labels::agent_access_root},
    {&DeviceRootKeys::session_log_folder_root, labels::session_log_folder_root},
};

crypto::SecureBytes device_pseudo_random_key(crypto::KeyView seed) {
    const auto built_in = crypto::hkdf_expand(
        crypto::hkdf_extract(as_bytes(labels::built_in_salt), as_bytes(labels::built_in_key_material)),
        labels::built_in_info);
    // Seed first, built-in part second: the other order would give different keys.
    crypto::SecureBytes material(seed);
    material.append(built_in.data(), built_in.size());
    return crypto::hkdf_extract(as_bytes(labels::extraction_salt), material);
}

} // namespace

std::string CachedDeviceKeys::device_id_text() const {
    return to_hex(device_id);
}

CachedDeviceKeys derive_device_keys(crypto::KeyView seed) {
    const auto root = device_pseudo_random_key(seed);
    CachedDeviceKeys keys;
    log::trace("[Encryption] Deriving device root keys (HKDF-SHA256, 10 subkeys)");
    for (const auto& [key, label] : subkeys)
        keys.*key = crypto::hkdf_expand(root, label);
    log::trace("[Encryption] Device root keys derived successfully (10 subkeys expanded)");
    log::trace("[Encryption] Deriving stable device ID");
    // The ID has a label of its own and takes the first 16 bytes of the expansion.
    const auto id = crypto::hkdf_expand(root, labels::device_id);
    std::copy_n(id.begin(), keys.device_id.size(), keys.device_id.begin());
    return keys;
}

Result<std::shared_ptr<const CachedDeviceKeys>, CacheError> get_device_keys(DeviceKeySlot& slot) {
    if (auto keys = *slot.keys_.lock())
        return keys;
    // Held until the return, so that two first callers don't both load the seed: the second waits
    // here, then finds the keys at the next look.
    const auto derivation = slot.derivation_.lock();
    if (auto keys = *slot.keys_.lock())
        return keys;
    log::info("[Encryption] Deriving device keys (first access)");
    const auto seed = slot.load_seed_();
    // A failure leaves the slot empty, so the next call loads the seed again.
    if (!seed) {
        const std::string text = "Failed to load/generate device seed: " + seed.error();
        log::error("[Encryption] {}", text);
        return Fail(CacheError::Encryption(text));
    }
    auto keys = std::make_shared<const CachedDeviceKeys>(derive_device_keys(seed->as_array()));
    *slot.keys_.lock() = keys;
    log::info("[Encryption] Device keys cached successfully");
    return keys;
}

} // namespace velith::cache::encryption
