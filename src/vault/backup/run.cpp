#include "vault/backup/run.h"

#include "utils/files.h"
#include "utils/log.h"
#include "vault/backup/auth_secret.h"
#include "vault/backup/writing.h"

namespace velith::vault::backup_auto {

namespace {

// Whether the last backup's file is there and whole: it may have lost its end on a full network drive or in a
// power cut.
bool has_last_backup(const AutoConfig& settings, const std::string& series) {
    if (!settings.lastFile || !is_own_file(settings.folder, *settings.lastFile, series))
        return false;
    const auto content = read_regular_file(std::filesystem::path(settings.folder) / *settings.lastFile,
                                           backup_file::most_file_bytes);
    return content && backup_file::is_sealed_to(settings.recipient, content->view());
}

// Whether the automatic backup was turned on anew during this run. What the run found then says nothing of
// the new folder, and the file that it made doesn't open with the new password.
bool is_superseded(const BackupConfig& stored, const AutoConfig& used) {
    return stored.auto_ && stored.auto_->recipient != used.recipient;
}

Result<AutoBackupRunResult, Refusal> note_unchanged(const std::filesystem::path& config_file,
                                                    const AutoConfig& used, std::int64_t now) {
    const auto stored = TRY(update_config(config_file, [&](BackupConfig& config) -> Result<void, Refusal> {
        if (!is_superseded(config, used))
            config.lastBackupAt = now;
        return {};
    }));
    return AutoBackupRunResult{.lastBackupAt = stored.lastBackupAt};
}

// The file gets its final name under the same lock as the settings that record it, so that the stored digest
// is always that of the file.
Result<AutoBackupRunResult, Refusal> store(const std::filesystem::path& config_file, const AutoConfig& used,
                                           const std::string& name, std::string_view sealed,
                                           const std::string& digest, std::int64_t now) {
    const auto path = std::filesystem::path(used.folder) / name;
    auto staged = TRY(stage(path, sealed));
    const auto stored = TRY(update_config(config_file, [&](BackupConfig& config) -> Result<void, Refusal> {
        if (is_superseded(config, used))
            return {};
        TRY(commit(staged, path));
        config.lastBackupAt = now;
        if (config.auto_) {
            config.auto_->lastDigest = digest;
            config.auto_->lastFile = name;
        }
        return {};
    }));
    if (is_superseded(stored, used))
        return AutoBackupRunResult{.lastBackupAt = stored.lastBackupAt};
    return AutoBackupRunResult{true, name, now};
}

} // namespace

Result<AutoBackupRunResult, Refusal>
run_core(key_manager::KeyManagerState& account, teams::TeamKeyManagerState& team_keys,
         const std::filesystem::path& data_folder, const std::string& user_id,
         const backup::BackupContents& contents, std::int64_t now, Day today) {
    TRY(account.lock()->require_user(user_id));
    const auto config_file = TRY(config_path(data_folder, user_id));
    auto config = read_config(config_file);
    // Settings of earlier versions get this computer's name by being written anew. Without it the file would
    // have the name that the account's other computers used too.
    if (config.auto_ && !config.computer)
        config = TRY(update_config(config_file, [](BackupConfig&) -> Result<void, Refusal> { return {}; }));
    if (!config.auto_)
        return Fail("Automatic backup is off");
    const AutoConfig& settings = *config.auto_;
    const auto series = series_of(config, user_id);
    const auto digest = backup::contents_digest(contents);
    const bool is_unchanged = settings.lastDigest == digest && has_last_backup(settings, series);

    auto keys = account.lock();
    TRY(keys->require_user(user_id));
    const auto secret = TRY(open_auth_secret(*keys->session(), settings));
    // Backups of an empty vault would push the good ones out.
    if (contents.entries.empty())
        return AutoBackupRunResult{.lastBackupAt = config.lastBackupAt};
    if (is_unchanged) {
        keys.unlock();
        clear_leftovers(settings.folder, series, today);
        return note_unchanged(config_file, settings, now);
    }
    auto document = TRY(backup::build_document(*keys, *team_keys.lock(), user_id, contents, now));
    keys.unlock();

    // The plaintext is wiped with this statement, before any waiting for the drive.
    const auto sealed = TRY(backup_file::seal_to_recipient(
        as_bytes(WipedString(std::move(document.text)).view()), settings.recipient, secret.as_array()));
    const auto result = TRY(store(config_file, settings, file_name(series, today), sealed, digest, now));
    if (result.written) {
        const auto deleted = rotate(settings.folder, series, today);
        clear_leftovers(settings.folder, series, today);
        log::info("[VaultBackup] automatic backup: {} entries, {} old files deleted", document.count,
                  deleted.size());
    }
    return result;
}

} // namespace velith::vault::backup_auto
