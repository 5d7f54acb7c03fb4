/*
 * Turns the sealed record of a host into a DecryptedSshHost. Both public functions choose a vault,
 * personal or team, and hand it to one template, which opens the record and parses the JSON
 * inside. An error from either step goes back to the caller, and no partly read host is returned.
 */
#include "hosts/opening.h"

#include "hosts/payload.h"
#include "utils/log.h"

namespace velith::hosts {

template <class Vault>
static Result<DecryptedSshHost, VaultError> open(std::string_view caller, const EncryptedHostEntry& entry,
                                                 const Vault& vault) {
    const auto payload = TRY(vault::open_record(caller, vault::RecordKind::host, entry, vault));
    // Only the size is logged, because the payload can contain the password in clear.
    log::debug("{}: Successfully decrypted payload ({} bytes)", caller, payload.size());
    return parse_ssh_host_payload(as_text(payload));
}

Result<DecryptedSshHost, VaultError> decrypt_host_entry(const EncryptedHostEntry& entry,
                                                        const crypto::SecureBytes& dek,
                                                        std::string_view user_id) {
    constexpr std::string_view me = "[HostManager] decrypt_host_entry";
    log::info("{}: Decrypting host entry: {}", me, entry.id);
    return open(me, entry, vault::PersonalVault{dek, user_id});
}

Result<DecryptedSshHost, VaultError> decrypt_team_host_entry(const EncryptedHostEntry& entry,
                                                             const teams::TeamKeyManager& team_keys,
                                                             const std::string& team_id) {
    constexpr std::string_view me = "[HostManager] decrypt_team_host_entry";
    log::info("{}: Decrypting team host entry: {} (team: {})", me, entry.id, team_id);
    auto host = TRY(open(me, entry, vault::TeamVault{team_keys.get_tek(team_id), team_id}));
    // The team comes from the caller, not from the payload: the parser doesn't set this field, and
    // a member "teamId" would merely stay among the extra ones.
    host.teamId = team_id;
    return host;
}

} // namespace velith::hosts
