#pragma once

#include "vault/backup/file.h"

#include <filesystem>
#include <functional>

// What this device knows of an account's backups, in "backups/<account>.json" of the data folder. The file is
// plain JSON and holds no secret in the clear. Times are in milliseconds since 1970.
namespace velith::vault::backup_auto {

using WrappedKey = backup_file::SealedKey;

struct AutoConfig {
    std::string folder;
    std::int64_t enabledAt = 0;
    backup_file::Recipient recipient;
    WrappedKey authKey; // the recipient's authentication secret, under the account's data key
    // Of the last file that was written for this recipient.
    std::optional<std::string> lastDigest;
    std::optional<std::string> lastFile;
    json::OmittedWhenEmpty<std::vector<std::string>> lastUnreadable; // the records that it lacks
};
BOOST_DESCRIBE_STRUCT(AutoConfig, (),
                      (folder, enabledAt, recipient, authKey, lastDigest, lastFile, lastUnreadable))

struct BackupConfig {
    std::uint32_t version = 0;
    std::optional<std::int64_t> lastBackupAt;
    json::OmittedWhenEmpty<std::vector<std::string>> unreadable; // the records that the last backup lacks
    json::Omitted<std::string> computer; // a random text, once the automatic backup has been on
    std::optional<AutoConfig> auto_;     // while the automatic backup is on
};
BOOST_DESCRIBE_STRUCT(BackupConfig, (), (version, lastBackupAt, unreadable, computer, auto_))

// What the names of this computer's automatic backups have in common. The account's other computers may write
// into the same folder, where each needs files of its own: it can have entries that are nowhere else, and
// another backup password.
std::string series_of(const BackupConfig& config, std::string_view user_id);

Result<std::filesystem::path, Refusal> config_path(const std::filesystem::path& data_folder,
                                                   std::string_view user_id);

// A file that can't be used counts as empty. Takes no lock: the file is only ever replaced whole.
BackupConfig read_config(const std::filesystem::path& path);

// All functions below take the same lock, which a backup holds while it renames its file, perhaps on a slow
// drive. So don't call them with the key manager locked.

// Gives the settings as they are stored now. A file that is there but can't be read is a failure: written
// over, it would turn the automatic backup off for good.
using ConfigChange = std::function<Result<void, Refusal>(BackupConfig&)>;
Result<BackupConfig, Refusal> update_config(const std::filesystem::path& path, const ConfigChange& change);

// Records when an export was made and what it lacks, unless a later backup is recorded. It gives up if the
// lock isn't free within seconds.
Result<void, Refusal> record_backup(const std::filesystem::path& data_folder, std::string_view user_id,
                                    std::int64_t time, const std::vector<std::string>& unreadable);

// How often the automatic backup has been turned on or off since the program started.
std::uint64_t choices_made(const std::filesystem::path& path);
// Refuses when the automatic backup was turned on or off since the caller asked choices_made.
Result<BackupConfig, Refusal> enable_core(const std::filesystem::path& path, AutoConfig settings,
                                          std::uint64_t choices_before);
Result<BackupConfig, Refusal> disable_core(const std::filesystem::path& path);

} // namespace velith::vault::backup_auto
