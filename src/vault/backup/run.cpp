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
    if (!settings.lastFile || !(is_own_file(settings.folder, *settings.lastFile, series) ||
                                is_own_file(settings.folder, *settings.lastFile, incomplete(series))))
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
                                                    const AutoConfig& used,
                                                    const std::vector<std::string>& unreadable,
                                                    std::int64_t now) {
    const auto stored = TRY(update_config(config_file, [&](BackupConfig& config) -> Result<void, Refusal> {
        if (!is_superseded(config, used)) {
            config.lastBackupAt = now;
            config.unreadable.assign(unreadable.begin(), unreadable.end());
        }
        return {};
    }));
    return AutoBackupRunResult{.lastBackupAt = stored.lastBackupAt, .unreadable = stored.unreadable};
}

// Has a file make way for another one of its name, and those that did so before it for this one.
Result<void, Refusal> keep_as_earlier(const std::filesystem::path& file) {
    std::error_code failure;
    if (symlink_status(file, failure).type() == std::filesystem::file_type::not_found)
        return {};
    if (!failure) {
        const auto next = file.parent_path() / earlier(file.filename().string());
        TRY(keep_as_earlier(next));
        rename(file, next, failure);
    }
    if (failure)
        return Fail("An earlier backup could not be kept: " + failure.message());
    return {};
}

// The file gets its final name under the same lock as the settings that record it, so that the stored digest
// is always that of the file.
Result<AutoBackupRunResult, Refusal> store(const std::filesystem::path& config_file, const AutoConfig& used,
                                           const std::string& name, std::string_view sealed,
                                           const std::string& digest,
                                           const std::vector<std::string>& unreadable, std::int64_t now) {
    const auto path = std::filesystem::path(used.folder) / name;
    auto staged = TRY(stage(path, sealed));
    const auto stored = TRY(update_config(config_file, [&](BackupConfig& config) -> Result<void, Refusal> {
        if (is_superseded(config, used))
            return {};
        // What these settings haven't written last is from before the backup was turned on anew or the clock
        // was set back. It may be the only file with what was deleted since.
        if (used.lastFile != name)
            TRY(keep_as_earlier(path));
        TRY(commit(staged, path));
        config.lastBackupAt = now;
        config.unreadable.assign(unreadable.begin(), unreadable.end());
        if (config.auto_) {
            config.auto_->lastDigest = digest;
            config.auto_->lastFile = name;
            config.auto_->lastUnreadable.assign(unreadable.begin(), unreadable.end());
        }
        return {};
    }));
    if (is_superseded(stored, used))
        return AutoBackupRunResult{.lastBackupAt = stored.lastBackupAt, .unreadable = stored.unreadable};
    return AutoBackupRunResult{true, name, now, unreadable};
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
        return AutoBackupRunResult{.lastBackupAt = config.lastBackupAt, .unreadable = config.unreadable};
    // The records are opened again when the last backup lacks some, which another version may be able to
    // read.
    backup::WrittenDocument document;
    const bool is_whole_one_there = is_unchanged && day_of(*settings.lastFile, series);
    if (!is_whole_one_there)
        document = TRY(backup::build_document(*keys, *team_keys.lock(), user_id, contents, now));
    keys.unlock();
    const bool lacks_no_fewer =
        !document.unreadable.empty() && document.unreadable.size() >= settings.lastUnreadable.size();
    if (is_whole_one_there || (is_unchanged && lacks_no_fewer)) {
        clear_leftovers(settings.folder, series, today);
        return note_unchanged(config_file, settings, document.unreadable, now);
    }

    // The plaintext is wiped with this statement, before any waiting for the drive.
    const auto sealed = TRY(backup_file::seal_to_recipient(
        as_bytes(WipedString(std::move(document.text)).view()), settings.recipient, secret.as_array()));
    const auto name = file_name(document.unreadable.empty() ? series : incomplete(series), today);
    const auto result = TRY(store(config_file, settings, name, sealed, digest, document.unreadable, now));
    if (result.written) {
        const auto deleted = rotate(settings.folder, series, today, name);
        clear_leftovers(settings.folder, series, today);
        log::info("[VaultBackup] automatic backup: {} entries, {} old files deleted", document.count,
                  deleted.size());
    }
    return result;
}

} // namespace velith::vault::backup_auto
