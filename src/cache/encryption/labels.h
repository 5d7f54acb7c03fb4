/*
 * Fixed strings that keep the device's key derivations apart. Four of them go into the one root
 * that the others are expanded from, and each of the others yields a subkey or the device ID.
 * Those must differ from one another, because equal labels under the same root give equal output.
 */
#pragma once

#include <string_view>

// The labels of the device's key derivations. If one changes, no existing vault, cache or sealed file opens
// again.
namespace velith::cache::encryption::labels {

// Salt and key material are extracted into a key, which is then expanded with the info; the result
// is appended to the seed.
inline constexpr std::string_view built_in_salt = "velith.device-root.v1";
inline constexpr std::string_view built_in_key_material = "velith-device-root";
inline constexpr std::string_view built_in_info = "velith-built-in-v1";
inline constexpr std::string_view extraction_salt = "velith-device-prk-1";

inline constexpr std::string_view cache_key = "velith-cache-v1";
inline constexpr std::string_view device_state_mac_key = "velith-device-state-v1";
inline constexpr std::string_view text_key = "velith-text-v1";
inline constexpr std::string_view offline_session_mac_key = "velith-offline-session-v1";
inline constexpr std::string_view remembered_session_mac_key = "velith-remembered-v1";
inline constexpr std::string_view account_mac_key = "velith-account-v1";
inline constexpr std::string_view local_vault_key = "velith-local-vault-v1";
inline constexpr std::string_view known_hosts_root = "velith-known-hosts-v1";
inline constexpr std::string_view agent_access_root = "velith-agent-access-v1";
inline constexpr std::string_view session_log_folder_root = "velith-session-log-v1";

inline constexpr std::string_view device_id = "device-id-v1";

} // namespace velith::cache::encryption::labels
