#pragma once

#include <string_view>

// The fixed texts in backup files, and in the key derivations and associated data that seal them. Files on
// people's disks depend on every letter: nothing here may ever change.
namespace velith::vault::backup_texts {

inline constexpr std::string_view format = "velith-vault-backup";
inline constexpr std::string_view kdf_name = "argon2id";
inline constexpr std::string_view cipher_name = "chacha20-poly1305";
inline constexpr std::string_view password_mode = "password";
inline constexpr std::string_view recipient_mode = "recipient";

// Patterns of associated data and of HKDF labels. Where "{}" stands twice in a row, the second one takes the
// filled-in kdf_part.
inline constexpr std::string_view kdf_part = "|kdf:{}|memoryKiB:{}|iterations:{}|parallelism:{}|salt:{}";
inline constexpr std::string_view header = "format:{}|version:{}|mode:{}{}|cipher:{}|nonce:{}";
inline constexpr std::string_view header_of_version_1 = "format:{}|version:{}{}|cipher:{}|nonce:{}";
inline constexpr std::string_view recipient_part = "|recipient:{}|ephemeral:{}|sealedNonce:{}|sealedKey:{}";
inline constexpr std::string_view sealed_key = "velith-vault-backup|recipient:{}{}";
inline constexpr std::string_view file_key = "velith-backup-recipient-v1|ephemeral:{}|recipient:{}";
inline constexpr std::string_view stored_secret = "velith-backup-auth-v1|account:{}|recipient:{}";

} // namespace velith::vault::backup_texts
