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

using account_scope::KeyManagerState;
using teams::TeamKeyManagerState;
using Records = std::vector<EncryptedRecord>;
using BulkLoadResults = Result<std::vector<BulkLoadResult>, std::string>;

BulkLoadResults vm_load_key_entries(VaultManagerState& vault, KeyManagerState& account,
                                    TeamKeyManagerState& teams, const Records& records,
                                    std::optional<bool> skip_parsing) {
    return load_key_entries({vault, account, teams}, records, skip_parsing.value_or(false));
}

BulkLoadResults vm_load_identity_entries(VaultManagerState& vault, KeyManagerState& account,
                                         TeamKeyManagerState& teams, const Records& records) {
    return load_identity_entries({vault, account, teams}, records);
}

Result<EntryMetadata, Refusal> vm_load_key_entry(VaultManagerState& vault, KeyManagerState& account,
                                                 TeamKeyManagerState& teams, const EncryptedRecord& record) {
    return load_key_entry({vault, account, teams}, record);
}

Result<EntryMetadata, Refusal> vm_load_identity_entry(VaultManagerState& vault, KeyManagerState& account,
                                                      TeamKeyManagerState& teams,
                                                      const EncryptedRecord& record) {
    return load_identity_entry({vault, account, teams}, record);
}

Result<SealedFields, Refusal> vm_update_entry(VaultManagerState& vault, KeyManagerState& account,
                                              TeamKeyManagerState& teams, const UpdateEntryInput& input) {
    return update_entry({vault, account, teams}, input);
}

Result<SealedFields, Refusal> vm_reencrypt_entry(VaultManagerState& vault, KeyManagerState& account,
                                                 TeamKeyManagerState& teams,
                                                 const ReencryptEntryInput& input) {
    return reencrypt_entry({vault, account, teams}, input);
}

void log_private_key(const SshKey& key) {
    if (key.private_key)
        log::debug("[VaultManager] vm_get_entry_data: SSH key metadata - length: {}, lines: {}",
                   key.private_key->size(), text::count_lines(key.private_key->view()));
    else
        log::debug("[VaultManager] vm_get_entry_data: FIDO2 key (type: {}) - no private key", key.key_type);
}

// Pages know this failure by the words "not loaded", and load the entry.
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
    const auto archive = bundle_key(*key);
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
    commands.add("vm_load_key_entries", vm_load_key_entries);
    commands.add("vm_load_identity_entries", vm_load_identity_entries);
    commands.add("vm_load_key_entry", vm_load_key_entry);
    commands.add("vm_load_identity_entry", vm_load_identity_entry);
    commands.add("vm_update_entry", vm_update_entry);
    commands.add("vm_reencrypt_entry", vm_reencrypt_entry);
    commands.add("vm_get_entry_data", vm_get_entry_data);
    commands.add("vm_unload_entry", vm_unload_entry);
    commands.add("vm_clear_all", vm_clear_all);
    commands.add("vm_export_key_bundle", vm_export_key_bundle);
    commands.add("inspect_parked_payload", inspect);
}

} // namespace velith::vault
