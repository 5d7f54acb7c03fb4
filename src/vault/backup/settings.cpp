/*
 * Keeps an account's backup settings in a JSON file and changes them under one lock for the whole
 * program. A change reads the file, alters the settings in memory and replaces the file, all while
 * the lock is held. The same lock guards a counter per file, by which turning on the backup
 * notices another choice made in between.
 */
#include "vault/backup/settings.h"

#include "utils/guarded.h"
#include "utils/id.h"
#include "utils/json.h"
#include "utils/log.h"
#include "utils/text.h"
#include "vault/backup/writing.h"

#include <fmt/format.h>
#include <map>

namespace velith::vault::backup_auto {

namespace {

using std::filesystem::path;

// The lock is held from reading a settings file until it is written. The map counts for each file how often
// the automatic backup was turned on or off. The file can't show that it was turned on and off again.
using Choices = Guarded<std::map<path, std::uint64_t>>;

Choices& config_lock() {
    static auto* lock = new Choices(Rank::backup_config); // never destroyed: a thread may hold it at the end
    return *lock;
}

// Content that doesn't parse gives default settings, so the next write replaces it.
BackupConfig parse_config(std::string_view content) {
    auto config = json::read<BackupConfig>(content);
    if (!config)
        log::warn("[VaultBackup] unreadable account file, starting over: {}", config.error());
    return std::move(config).value_or(BackupConfig());
}

Result<BackupConfig, Refusal> write_config(const path& file, BackupConfig config) {
    config.version = 1;
    // Drawn once and then kept, also while the backup is off, so the series stays the same when it
    // is turned on again.
    if (config.auto_ && !config.computer)
        config.computer = id::generate().substr(0, 8);
    TRY(write_atomically(file, json::to_pretty_text(config)));
    return config;
}

// The unnamed parameter makes callers show that they hold the lock. A missing file is the normal
// start; if the change refuses, nothing is written.
Result<BackupConfig, Refusal> update(const Choices::Lock&, const path& file, const ConfigChange& change) {
    const auto content = read_file(file);
    if (!content && content.error().code != ENOENT)
        return Fail("Failed to save backup: " + content.error().text);
    auto config = content ? parse_config(*content) : BackupConfig();
    TRY(change(config));
    return write_config(file, std::move(config));
}

Result<BackupConfig, Refusal> choose(const Choices::Lock& choices, const path& file,
                                     std::optional<AutoConfig> settings) {
    auto config = read_config(file);
    config.auto_ = std::move(settings);
    config = TRY(write_config(file, std::move(config)));
    // Counted only after the write succeeded, so a failed attempt doesn't outdate what others got
    // from choices_made().
    ++(*choices)[file];
    return config;
}

} // namespace

// The id becomes a file name, hence the limits: "ab12" gives "backups/ab12.json" in the data
// folder.
Result<path, Refusal> config_path(const path& data_folder, std::string_view user_id) {
    if (user_id.empty() || user_id.size() > 128 || !text::is_url_safe(user_id))
        return Fail("This account cannot be backed up automatically");
    return data_folder / "backups" / (std::string(user_id) + ".json");
}

// Needs config.computer, which write_config() fills in once auto_ is set. User "u1" on "3f9a0c2e"
// gives "u1-3f9a0c2e".
std::string series_of(const BackupConfig& config, std::string_view user_id) {
    return fmt::format("{}-{}", user_id, config.computer.value());
}

BackupConfig read_config(const path& file) {
    const auto content = read_file(file);
    if (!content && content.error().code != ENOENT)
        log::warn("[VaultBackup] unreadable account file: {}", content.error().text);
    return content ? parse_config(*content) : BackupConfig();
}

Result<BackupConfig, Refusal> update_config(const path& file, const ConfigChange& change) {
    return update(config_lock().lock(), file, change);
}

Result<void, Refusal> record_backup(const path& data_folder, std::string_view user_id, std::int64_t time,
                                    const std::vector<std::string>& unreadable) {
    const auto file = TRY(config_path(data_folder, user_id));
    const auto held = config_lock().lock({}, std::chrono::steady_clock::now() + std::chrono::seconds(5));
    if (!held)
        return Fail("Failed to save backup: the settings are in use");
    TRY(update(*held, file, [&](BackupConfig& config) -> Result<void, Refusal> {
        // With 2000 stored, a time of 1500 changes nothing, while an equal one replaces the list.
        if (time >= config.lastBackupAt.value_or(0)) {
            config.lastBackupAt = time;
            config.unreadable.assign(unreadable.begin(), unreadable.end());
        }
        return {};
    }));
    return {};
}

std::uint64_t choices_made(const path& file) {
    return (*config_lock().lock())[file];
}

Result<BackupConfig, Refusal> enable_core(const path& file, AutoConfig settings,
                                          std::uint64_t choices_before) {
    const auto choices = config_lock().lock();
    // Compared under the lock that choose() then writes under, so no other choice can slip
    // between. If the caller got 2 and the backup was turned off since, the count is 3 and this
    // refuses.
    if ((*choices)[file] != choices_before)
        return Fail("Turning on the backup failed: the settings changed meanwhile");
    return choose(choices, file, std::move(settings));
}

// Counts as a choice even if the backup was off already, so an enable_core() with an older count
// is refused.
Result<BackupConfig, Refusal> disable_core(const path& file) {
    return choose(config_lock().lock(), file, std::nullopt);
}

} // namespace velith::vault::backup_auto
