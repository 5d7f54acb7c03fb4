#pragma once

#include "hosts/types.h"
#include "ssh/types/login.h"
#include "vault/entries/manager.h"

#include <optional>
#include <string>

namespace velith::ssh {

// How to sign in at one host.
struct Login {
    ConnectionParams params;
    AuthMethodParams method;
    std::optional<std::string> key_entry_id; // of the key's entry in the vault
};

// Why a host can't be signed in to with what its record and the vault hold. Who connects has words of his own
// for it.
struct CredentialFault {
    enum class Kind : std::uint8_t {
        no_credentials, // the record says that there are none
        no_password,
        no_key,
        no_identity,
        no_security_key,
        not_loaded,
        other_kind,  // of entry than the record says
        other_vault, // than the team's whose host it is
        no_private_part,
    };

    Kind kind;
    std::string entry_kind = {}; // "SSH Key" or "Identity"
    std::string entry_id = {};
    std::string key_type = {}; // of a key without its private part
};

std::string describe(const CredentialFault& fault);

// With the identity, from whatever vault, in place of the host's own login.
Result<Login, CredentialFault> find_login(const vault::VaultManager& vault,
                                          const hosts::DecryptedSshHost& host,
                                          const std::optional<std::string>& override_identity_id);

// The same in the words for people who connect.
Result<Login, std::string> host_auth_from_vault(vault::VaultManagerState& vault,
                                                const hosts::DecryptedSshHost& host,
                                                const std::optional<std::string>& override_identity_id);

} // namespace velith::ssh
