#pragma once

#include "vault/backup/document.h"
#include "vault/backup/retention.h"

namespace velith::vault::backup_auto {

struct AutoBackupRunResult {
    bool written = false;
    std::optional<std::string> fileName;
    std::optional<std::int64_t> lastBackupAt;
    std::vector<std::string> unreadable; // the user's own records that the backup lacks
};
BOOST_DESCRIBE_STRUCT(AutoBackupRunResult, (), (written, fileName, lastBackupAt, unreadable))

// Writes today's backup, unless the last one holds the same, and clears away old ones. The folder may lie on
// a drive that has stopped answering, so it is never touched while the account or the team keys are locked.
Result<AutoBackupRunResult, Refusal>
run_core(key_manager::KeyManagerState& account, teams::TeamKeyManagerState& team_keys,
         const std::filesystem::path& data_folder, const std::string& user_id,
         const backup::BackupContents& contents, std::int64_t now, Day today);

} // namespace velith::vault::backup_auto
