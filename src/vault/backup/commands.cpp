/*
 * Gives the page its commands for vault backups: export, import, status, and the automatic
 * backup's switch and daily run. The handlers get the user id that the page expects and have it
 * checked against the account, so a page that still shows another user is refused. Export and
 * enabling first confirm the account secret, then do the slow password work without holding the
 * account's lock. The account can change during that time, so they check the confirmation again
 * afterwards.
 */
#include "vault/backup/commands.h"

#include "accounts/account_secret.h"
#include "crypto/primitives.h"
#include "shell/downloads.h"
#include "utils/json_members.h"
#include "utils/log.h"
#include "utils/tasks.h"
#include "utils/text.h"
#include "vault/backup/auth_secret.h"
#include "vault/backup/import.h"
#include "vault/backup/run.h"
#include "vault/backup/writing.h"
#include "vault/entries/manager.h"

namespace velith::vault::backup {

namespace {

using namespace backup_auto;
using accounts::AccountSecretProof;
using key_manager::KeyManagerState;
using shell::App;
using teams::TeamKeyManagerState;

struct BackupExportInput : BackupContents {
    std::string expectedUserId;
    AccountSecretProof account;
    SecureString password;
    json::Defaulted<bool> complete; // a complete export counts as the account's last backup
};
BOOST_DESCRIBE_STRUCT(BackupExportInput, (BackupContents), (expectedUserId, account, password, complete))

struct BackupExportResult {
    std::string contents; // for the page to save
    std::size_t count = 0;
    std::vector<std::string> unreadable; // the user's own records that it lacks
};
BOOST_DESCRIBE_STRUCT(BackupExportResult, (), (contents, count, unreadable))

struct BackupImportInput {
    std::string expectedUserId;
    // The command opens the file itself, so this is a path on this machine and not the contents.
    std::string path;
    SecureString password;
    std::string personalWorkspaceId;
    json::Defaulted<std::vector<std::string>> presentIds;    // of all records that the page can read
    json::Defaulted<std::vector<std::string>> unreadableIds; // of the user's own others
    json::Defaulted<std::vector<PresentFolder>> presentFolders;
};
BOOST_DESCRIBE_STRUCT(BackupImportInput, (),
                      (expectedUserId, path, password, personalWorkspaceId, presentIds, unreadableIds,
                       presentFolders))

struct BackupStatus {
    std::optional<std::int64_t> lastBackupAt;
    // Set only while the automatic backup is on.
    std::optional<std::string> autoFolder;
    std::optional<std::string> defaultFolder;
    std::vector<std::string> unreadable; // the records that the last backup lacks
};
BOOST_DESCRIBE_STRUCT(BackupStatus, (), (lastBackupAt, autoFolder, defaultFolder, unreadable))

struct AutoBackupEnableInput {
    std::string expectedUserId;
    AccountSecretProof account;
    SecureString password;
    // Without one, or with a blank one, the default folder is used.
    std::optional<std::string> folder;
};
BOOST_DESCRIBE_STRUCT(AutoBackupEnableInput, (), (expectedUserId, account, password, folder))

struct AutoBackupRunInput : BackupContents {
    std::string expectedUserId;
};
BOOST_DESCRIBE_STRUCT(AutoBackupRunInput, (BackupContents), (expectedUserId))

Result<BackupExportResult, Refusal> vault_backup_export(const App& app, KeyManagerState& account,
                                                        TeamKeyManagerState& team_keys,
                                                        BackupExportInput input) {
    // A reference into the input. The moves below take other members, so it stays valid to the
    // end.
    const auto& user_id = input.expectedUserId;
    log::info("[VaultBackup] export: {} entries", input.entries.size());
    // An unfit password is refused before the account secret is even checked.
    TRY(backup_file::check_password(input.password));
    const auto confirmed = TRY(confirm_account_secret(app, user_id, std::move(input.account)));
    // Taken before the records are read, so a change made during the export is never older than
    // the recorded backup.
    const auto exported_at = system_time().utc_ms();

    BackupExportResult result;
    {
        const auto password = std::move(input.password);
        auto keys = account.lock();
        // Checked under the same lock that the document is built under, so the account can't
        // change between the two.
        TRY(confirmed.require_current(*keys, user_id));
        auto document = TRY(build_document(*keys, *team_keys.lock(), user_id, input, exported_at));
        // Deriving a key from the password is slow on purpose. Keeping the lock would hold up
        // everything else that needs the account's keys.
        keys.unlock();
        result.count = document.count;
        result.unreadable = std::move(document.unreadable);
        result.contents = TRY(backup_file::seal_with_password(as_bytes(document.text.view()), password,
                                                              backup_file::standard_cost));
    }
    // Whoever locked the vault or quit meanwhile isn't there to save the file: it must not count as a backup.
    TRY(confirmed.require_current(*account.lock(), user_id));
    // A partial export leaves the last backup as it was. When recording fails, the export still
    // succeeds and only the log tells of it.
    if (input.complete && !tasks::program_end().stop_requested())
        if (const auto recorded = record_backup(app.paths().data, user_id, exported_at, result.unreadable);
            !recorded)
            log::warn("[VaultBackup] the backup was not recorded: {}", recorded.error().user_message());
    return result;
}

Result<BackupImportResult, Refusal> vault_backup_import(KeyManagerState& account,
                                                        hosts::HostManagerState& host_records,
                                                        VaultManagerState& vault, BackupImportInput input) {
    // The file is opened with its password before any lock is taken, so a wrong password or a slow
    // derivation holds up nobody.
    const auto plaintext = TRY(open_backup(input.path, std::move(input.password)));
    Present present;
    {
        const auto hosts = host_records.lock();
        // Hosts and vault are read while both are locked. Both locks are gone before the account
        // is locked below, so no order between them and the account's lock has to be kept.
        present = {input.presentIds.value, input.unreadableIds.value, std::move(input.presentFolders.value),
                   *hosts, *vault.lock()};
    }
    auto result = TRY(reseal_document(*account.lock(), input.expectedUserId, as_text(plaintext),
                                      input.personalWorkspaceId, present));
    log::info("[VaultBackup] import: {} entries, {} folders, {} fingerprints", result.entries.size(),
              result.folders.size(), result.fingerprints.size());
    return result;
}

std::string default_folder() {
    return text::to_utf8((shell::documents_folder() / "velith backups").native());
}

BackupStatus status_of(const BackupConfig& config) {
    return {config.lastBackupAt, config.auto_ ? std::optional(config.auto_->folder) : std::nullopt,
            default_folder(), config.unreadable};
}

// The user is checked before the path is made, so nobody reads the status of an account that isn't
// the current one.
Result<BackupStatus, Refusal> vault_backup_status(const App& app, KeyManagerState& account,
                                                  const std::string& user_id) {
    TRY(account.lock()->require_user(user_id));
    return status_of(read_config(TRY(config_path(app.paths().data, user_id))));
}

// For the page, once it has saved a complete export.
Result<void, Refusal> vault_backup_saved(const App& app, KeyManagerState& account, const std::string& user_id,
                                         std::int64_t exported_at,
                                         const std::vector<std::string>& unreadable) {
    // The time and the list come from the page and are recorded as given. Only the user is checked
    // here.
    TRY(account.lock()->require_user(user_id));
    return record_backup(app.paths().data, user_id, exported_at, unreadable);
}

Result<BackupStatus, Refusal> vault_backup_auto_enable(const App& app, KeyManagerState& account,
                                                       AutoBackupEnableInput input) {
    const auto& user_id = input.expectedUserId;
    TRY(backup_file::check_password(input.password));
    // Trimming serves only to find a blank folder. Any other is kept exactly as it was given,
    // spaces included.
    const bool has_folder = input.folder && !text::trim(*input.folder).empty();
    AutoConfig settings{.folder = has_folder ? *input.folder : default_folder()};
    const auto config_file = config_path(app.paths().data, user_id);
    // Read before the slow steps, so that enable_core() gets the count from when the user asked
    // and not from after the wait. A failed path counts as 0 here, and its error is returned only
    // where config_file is unwrapped below.
    const auto choices_before = config_file ? choices_made(*config_file) : 0;

    const auto confirmed = TRY(confirm_account_secret(app, user_id, std::move(input.account)));
    // Refuses a changed account before the costly work on the recipient starts.
    TRY(confirmed.require_current(*account.lock(), user_id));
    // This one secret is kept in two ways: in the recipient under the backup password, and in
    // authKey under the account's data key. The second lets the daily run work without the
    // password.
    const auto secret = crypto::random_key();
    settings.recipient = TRY(backup_file::new_recipient(SecureString(std::move(input.password)),
                                                        backup_file::standard_cost, secret.as_array()));
    // A relative path would depend on the directory the program happens to run in.
    if (!std::filesystem::path(settings.folder).is_absolute())
        return Fail("Choose a folder for the backups");
    // Comes before anything is stored, so a folder that can't be created leaves the former
    // settings in place.
    TRY(create_folder(settings.folder));
    {
        const auto keys = account.lock();
        // Making the recipient took time without the lock, so the account may have been locked or
        // changed since. This has to come before the session is dereferenced, and under the same
        // lock.
        TRY(confirmed.require_current(*keys, user_id));
        settings.authKey = TRY(wrap_auth_secret(*keys->session(), settings.recipient, secret.as_array()));
    }
    settings.enabledAt = system_time().utc_ms();
    // The first step that touches the stored settings: a failure in any step above changes nothing
    // in them.
    const auto stored = TRY(enable_core(TRY(config_file), std::move(settings), choices_before));
    log::info("[VaultBackup] automatic backup turned on");
    return status_of(stored);
}

Result<BackupStatus, Refusal> vault_backup_auto_disable(const App& app, KeyManagerState& account,
                                                        const std::string& user_id) {
    TRY(account.lock()->require_user(user_id));
    const auto config_file = TRY(config_path(app.paths().data, user_id));
    // The status is built from the config that disable_core() returns, so the file isn't read
    // again.
    return status_of(TRY(disable_core(config_file)));
}

Result<AutoBackupRunResult, Refusal> vault_backup_auto_run(const App& app, KeyManagerState& account,
                                                           TeamKeyManagerState& team_keys,
                                                           const AutoBackupRunInput& input) {
    // One reading of the clock gives both the time and the local day. Two readings could fall on
    // either side of midnight and disagree.
    const auto now = system_time().utc_ms();
    return run_core(account, team_keys, app.paths().data, input.expectedUserId, input, now, local_day(now));
}

} // namespace

// The page calls the commands by these names, so a new name here needs the same change there.
void register_commands(shell::Commands& commands) {
    commands.add("vault_backup_export", vault_backup_export);
    commands.add("vault_backup_import", vault_backup_import);
    commands.add("vault_backup_saved", vault_backup_saved);
    commands.add("vault_backup_status", vault_backup_status);
    commands.add("vault_backup_auto_enable", vault_backup_auto_enable);
    commands.add("vault_backup_auto_disable", vault_backup_auto_disable);
    commands.add("vault_backup_auto_run", vault_backup_auto_run);
}

} // namespace velith::vault::backup
