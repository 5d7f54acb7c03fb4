/*
 * Opens sealed folders for pages, one at a time or as a batch. An entry's `teamId` chooses the
 * key: the team's if it is set, otherwise the data key of the signed-in account. The opened
 * payload is then reduced to metadata, which is what the caller gets.
 */
#include "folders/commands/commands.h"

#include "error/app_error.h"
#include "folders/opening.h"
#include "key_manager/key_manager.h"
#include "utils/log.h"

namespace velith::folders {

namespace {

using key_manager::KeyManager;
using key_manager::KeyManagerState;
using teams::TeamKeyManagerState;

// Only this personal path looks for a session. The caller must keep `keys` locked until it
// returns, as the session's key is passed on by reference.
Result<FolderPayload, Refusal> open_own(std::string_view caller, const KeyManager& keys,
                                        const EncryptedFolderEntry& entry) {
    if (!keys.session()) {
        log::error("{}: Not logged in", caller);
        return Fail(AppError::NotLoggedIn());
    }
    return decrypt_folder_entry(entry, keys.session()->dek, keys.session()->user_id);
}

Result<FolderMetadata, Refusal> folder_decrypt(KeyManagerState& account, TeamKeyManagerState& teams,
                                               const EncryptedFolderEntry& entry) {
    constexpr std::string_view me = "[FolderManager] folder_decrypt";
    log::info("{}: Decrypting folder {} (team: {})", me, entry.id, log::shown(entry.teamId));
    const auto open = [&]() -> Result<FolderPayload, Refusal> {
        if (entry.teamId) {
            log::debug("{}: Using TEK for team folder (team: {})", me, *entry.teamId);
            // The temporary lock lives until the whole return expression is done, so the team keys
            // can't change during the decryption.
            return decrypt_team_folder_entry(entry, *teams.lock(), *entry.teamId);
        }
        log::debug("{}: Using DEK for personal folder", me);
        return open_own(me, *account.lock(), entry);
    };
    const auto folder = TRY(open());
    log::info("{}: Folder {} decrypted successfully (name: '{}')", me, entry.id, folder.name);
    return folder.to_metadata(entry.id);
}

// Decrypts all folders or none. The first that fails gives the error.
Result<std::vector<FolderMetadata>, Refusal>
folder_decrypt_batch(KeyManagerState& account, TeamKeyManagerState& teams,
                     const std::vector<EncryptedFolderEntry>& entries) {
    constexpr std::string_view me = "[FolderManager] folder_decrypt_batch";
    log::info("{}: Decrypting {} folders", me, entries.size());
    std::vector<FolderMetadata> folders;
    folders.reserve(entries.size());
    // Both locks are held for the whole batch, so every entry is opened against the same keys. The
    // account comes first, and code that locked the two the other way round could deadlock with
    // this.
    const auto own_keys = account.lock();
    const auto team_keys = teams.lock();
    for (const auto& entry : entries) {
        const auto folder = entry.teamId ? TRY(decrypt_team_folder_entry(entry, *team_keys, *entry.teamId))
                                         : TRY(open_own(me, *own_keys, entry));
        folders.push_back(folder.to_metadata(entry.id));
    }
    log::info("{}: Successfully decrypted {} folders", me, folders.size());
    return folders;
}

} // namespace

// The names are how callers reach the commands, so a changed name must change there too.
void register_commands(shell::Commands& commands) {
    commands.add("folder_decrypt", folder_decrypt);
    commands.add("folder_decrypt_batch", folder_decrypt_batch);
}

} // namespace velith::folders
