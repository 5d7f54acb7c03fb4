#include "vault/commands/commands.h"

#include "vault/entries/loading.h"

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

Result<EntryMetadata, std::string> vm_load_key_entry(VaultManagerState& vault, KeyManagerState& account,
                                                     TeamKeyManagerState& teams,
                                                     const EncryptedRecord& record) {
    return load_key_entry({vault, account, teams}, record);
}

Result<EntryMetadata, std::string> vm_load_identity_entry(VaultManagerState& vault, KeyManagerState& account,
                                                          TeamKeyManagerState& teams,
                                                          const EncryptedRecord& record) {
    return load_identity_entry({vault, account, teams}, record);
}

} // namespace

void register_commands(shell::Commands& commands) {
    commands.add("vm_load_key_entries", vm_load_key_entries);
    commands.add("vm_load_identity_entries", vm_load_identity_entries);
    commands.add("vm_load_key_entry", vm_load_key_entry);
    commands.add("vm_load_identity_entry", vm_load_identity_entry);
}

} // namespace velith::vault
