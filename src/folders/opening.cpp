/*
 * Decrypts a folder's sealed record and reads its JSON into a FolderPayload. The two public
 * functions differ in the vault they build, from the data key and user id or from the team's key
 * and id, and the shared template `open` does the rest. `to_metadata` then makes the form that
 * pages see.
 */
#include "folders/opening.h"

#include "utils/entry_icon.h"
#include "utils/json_forgiving.h"
#include "utils/log.h"

namespace velith::folders {

template <class Vault>
static Result<FolderPayload, VaultError> open(std::string_view caller, const EncryptedFolderEntry& entry,
                                              const Vault& vault) {
    const auto payload = TRY(vault::open_record(caller, vault::RecordKind::folder, entry, vault));
    log::debug("{}: Successfully decrypted payload ({} bytes)", caller, payload.size());
    // A failed decryption has already returned with its own error. Text that decrypts but can't be
    // read becomes InvalidPayload.
    auto folder = json::read_forgiving<FolderPayload>(as_text(payload));
    if (!folder)
        return Fail(VaultError::InvalidPayload("Invalid JSON payload: " + folder.error()));
    return std::move(*folder);
}

Result<FolderPayload, VaultError> decrypt_folder_entry(const EncryptedFolderEntry& entry,
                                                       const crypto::SecureBytes& dek,
                                                       std::string_view user_id) {
    constexpr std::string_view me = "[FolderManager] decrypt_folder_entry";
    log::info("{}: Decrypting folder entry: {}", me, entry.id);
    return open(me, entry, vault::PersonalVault{dek, user_id});
}

Result<FolderPayload, VaultError> decrypt_team_folder_entry(const EncryptedFolderEntry& entry,
                                                            const teams::TeamKeyManager& team_keys,
                                                            const std::string& team_id) {
    constexpr std::string_view me = "[FolderManager] decrypt_team_folder_entry";
    log::info("{}: Decrypting team folder entry: {} (team: {})", me, entry.id, team_id);
    return open(me, entry, vault::TeamVault{team_keys.get_tek(team_id), team_id});
}

// `icon` can hold any JSON value, so `icon_id` decides what is passed on. The schema version is
// left out.
FolderMetadata FolderPayload::to_metadata(std::string id) const {
    return {std::move(id), name, createdAt, vault::icon_id(icon)};
}

} // namespace velith::folders
