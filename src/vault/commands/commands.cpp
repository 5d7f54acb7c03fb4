#include "vault/commands/commands.h"

#include "utils/base64.h"
#include "utils/log.h"
#include "utils/text.h"
#include "vault/entries/key_bundle.h"
#include "vault/entries/reencryption.h"
#include "vault/entries/update.h"
#include "vault/inspection/inspection.h"

namespace velith::vault {

namespace {

using key_manager::KeyManagerState;
using teams::TeamKeyManagerState;

// Makes a command of a function that takes the managers of entries and keys in one struct.
template <class Answer, class... Arguments>
auto with_keyrings(Answer (*function)(const Keyrings&, Arguments...)) {
    return [function](VaultManagerState& vault, KeyManagerState& account, TeamKeyManagerState& teams,
                      Arguments... arguments) { return function({vault, account, teams}, arguments...); };
}

Result<std::vector<BulkLoadResult>, std::string>
vm_load_key_entries(const Keyrings& keyrings, const std::vector<EncryptedRecord>& records,
                    std::optional<bool> skip_parsing) {
    return load_key_entries(keyrings, records, skip_parsing.value_or(false));
}

Result<std::vector<BulkLoadResult>, std::string>
vm_load_identity_entries(const Keyrings& keyrings, const std::vector<EncryptedRecord>& records) {
    return load_identity_entries(keyrings, records);
}

void log_private_key(const SshKey& key) {
    if (key.private_key)
        log::debug("[VaultManager] vm_get_entry_data: SSH key metadata - length: {}, lines: {}",
                   key.private_key->size(), text::count_lines(key.private_key->view()));
    else
        log::debug("[VaultManager] vm_get_entry_data: FIDO2 key (type: {}) - no private key", key.key_type);
}

// Pages look for the words "not loaded" in this command's failures, and load the entry then.
Result<EntryData, Refusal> vm_get_entry_data(VaultManagerState& vault, const std::string& entry_id,
                                             bool include_sensitive) {
    log::info("[VaultManager] vm_get_entry_data: entry_id={}, include_sensitive={}", entry_id,
              include_sensitive);
    const auto manager = vault.lock();
    const auto* cached = manager->find(entry_id);
    if (!cached) {
        log::error("[VaultManager] vm_get_entry_data: Entry not loaded: {}", entry_id);
        return Fail(VaultError::EntryNotLoaded(entry_id));
    }
    if (const auto* key = std::get_if<SshKey>(&cached->entry); key && include_sensitive)
        log_private_key(*key);
    auto data =
        build_entry_data(build_entry_metadata(entry_id, cached->entry), cached->entry, include_sensitive);
    log::debug("[VaultManager] vm_get_entry_data: Returned data for entry {}", entry_id);
    return data;
}

Result<void, Refusal> vm_unload_entry(VaultManagerState& vault, const std::string& entry_id) {
    log::info("[VaultManager] vm_unload_entry: {}", entry_id);
    if (!vault.lock()->unload_entry(entry_id)) {
        log::warn("[VaultManager] vm_unload_entry: Entry {} was not loaded", entry_id);
        return Fail(VaultError::EntryNotLoaded(entry_id));
    }
    log::info("[VaultManager] vm_unload_entry: Entry {} unloaded and zeroized", entry_id);
    return {};
}

Result<void, Refusal> vm_clear_all(VaultManagerState& vault) {
    log::info("[VaultManager] vm_clear_all: Clearing all cached entries");
    vault.lock()->clear_all();
    log::info("[VaultManager] vm_clear_all: All entries cleared and zeroized");
    return {};
}

Result<KeyBundleExport, Refusal> vm_export_key_bundle(VaultManagerState& vault, const std::string& entry_id) {
    log::info("[VaultManager] vm_export_key_bundle: Exporting key bundle for entry {}", entry_id);
    const auto manager = vault.lock();
    const auto* cached = manager->find(entry_id);
    if (!cached)
        return Fail(VaultError::EntryNotLoaded(entry_id));
    const auto* key = std::get_if<SshKey>(&cached->entry);
    if (!key) {
        log::error("[VaultManager] vm_export_key_bundle: Entry {} is not an SSH key", entry_id);
        return Fail("Entry is not an SSH key");
    }
    const auto archive = TRY(bundle_key(*key));
    log::info("[VaultManager] vm_export_key_bundle: Successfully exported key bundle for entry {} ({} bytes)",
              entry_id, archive.size());
    return KeyBundleExport{base64::encode<SecureString>(archive), key_export_file_name(key->label) + ".zip"};
}

Result<InspectedPayload, Refusal> inspect(KeyManagerState& account, TeamKeyManagerState& teams,
                                          const std::string& entity_type, const std::string& entity_id,
                                          const std::string& payload,
                                          const std::optional<std::string>& team_id) {
    log::info("[ParkedInspect] inspect_parked_payload: Reading parked {} {}", entity_type, entity_id);
    const auto manager = account.lock();
    return inspect_parked_payload({entity_type, entity_id, payload, team_id}, manager->session(),
                                  *teams.lock());
}

} // namespace

void register_commands(shell::Commands& commands) {
    register_login_commands(commands);
    commands.add("vm_load_key_entries", with_keyrings(vm_load_key_entries));
    commands.add("vm_load_identity_entries", with_keyrings(vm_load_identity_entries));
    commands.add("vm_load_key_entry", with_keyrings(load_key_entry));
    commands.add("vm_load_identity_entry", with_keyrings(load_identity_entry));
    commands.add("vm_update_entry", with_keyrings(update_entry));
    commands.add("vm_reencrypt_entry", with_keyrings(reencrypt_entry));
    commands.add("vm_get_entry_data", vm_get_entry_data);
    commands.add("vm_unload_entry", vm_unload_entry);
    commands.add("vm_clear_all", vm_clear_all);
    commands.add("vm_export_key_bundle", vm_export_key_bundle);
    commands.add("inspect_parked_payload", inspect);
}

} // namespace velith::vault
