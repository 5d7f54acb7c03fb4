#include "vault/entries/opening.h"

#include "utils/log.h"

#include <fmt/core.h>

namespace velith::vault {

Result<DecryptedVaultEntry, VaultError> decrypt_entry(RecordKind kind, const EncryptedRecord& record,
                                                      const std::variant<PersonalVault, TeamVault>& vault) {
    const bool is_key = kind == RecordKind::ssh_key;
    const std::string_view noun = is_key ? "key" : "identity";
    const auto* team = std::get_if<TeamVault>(&vault);
    const auto caller = fmt::format("[VaultManager] decrypt_{}{}_payload", team ? "team_" : "", noun);
    if (team)
        log::info("{}: Decrypting team {} {} (team: {})", caller, noun, record.id, team->team_id);
    else
        log::info("{}: Starting for entry {}", caller, record.id);

    const auto text = TRY(open_record(caller, kind, record, vault));
    if (!team)
        log::debug("{}: Parsing JSON payload", caller);
    const auto payload = TRY(parse_payload(as_text(text)));
    auto entry = TRY(is_key ? parse_ssh_key_payload(payload) : parse_identity_payload(payload));
    log::info("{}: Success for {}{} '{}'", caller, team ? "team " : "", noun, label_of(entry));
    return entry;
}

} // namespace velith::vault
