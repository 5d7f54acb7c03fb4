#include "ssh/config_import/commands.h"

#include "local_fs/paths.h"
#include "ssh/config_import/scan.h"
#include "ssh/config_import/seal.h"
#include "utils/log.h"
#include "utils/text.h"

#include <cstdlib>

namespace velith::ssh::config_import {

namespace {

std::optional<std::string> variable(const std::string& name) {
    const char* value = std::getenv(name.c_str());
    return value && text::is_utf8(value) ? std::optional<std::string>(value) : std::nullopt;
}

Result<SshConfigScan, std::string> ssh_config_scan(const std::optional<std::string>& path) {
    const auto home = local_fs::home_folder();
    if (!home)
        return Fail("No home directory");
    const auto given = path ? text::trim(*path) : "";
    DiskFs files;
    auto found = TRY(scan(given.empty() ? default_config_path(*home) : given, files,
                          {*home, local_user(variable), variable}));
    log::info("[SshConfigImport] scan: {} hosts, {} keys, {} files", found.hosts.size(), found.keys.size(),
              found.files.size());
    return found;
}

Result<SealedKey, Refusal> load_and_seal(key_manager::KeyManagerState& account,
                                         teams::TeamKeyManagerState& teams, const SealKeyInput& input) {
    TRY(account.lock()->require_user(input.expectedUserId));
    const auto key = TRY(load_key(input.path, input.passphrase));
    const auto own_keys = account.lock();
    const auto team_keys = teams.lock();
    return seal_loaded(*own_keys, *team_keys, input, key, system_time().utc_ms());
}

Result<SealedKey, Refusal> ssh_config_seal_key(key_manager::KeyManagerState& account,
                                               teams::TeamKeyManagerState& teams, const SealKeyInput& input) {
    auto sealed = load_and_seal(account, teams, input);
    if (sealed)
        log::info("[SshConfigImport] seal_key: sealed a {} key ({})", json::word_of(sealed->keyType),
                  sealed->fingerprint);
    else
        log::warn("[SshConfigImport] seal_key: {}", sealed.error().user_message());
    return sealed;
}

} // namespace

void register_commands(shell::Commands& commands) {
    commands.add("ssh_config_scan", ssh_config_scan);
    commands.add("ssh_config_seal_key", ssh_config_seal_key);
}

} // namespace velith::ssh::config_import
