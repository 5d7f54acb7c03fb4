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

// Why a host's record and the vault give no usable login. Each caller words it for its own users.
struct CredentialFault {
    enum class Kind : std::uint8_t {
        no_credentials, // the record says that there are none
        no_password,
        no_key,
        no_identity,
        no_security_key,
        not_loaded,
        other_kind,  // the entry is of another type than the record says
        other_vault, // a team's host names an entry outside that team
        no_private_part,
        no_key_handle, // in what should be a security key
    };

    Kind kind;
    std::string entry_kind = {}; // "SSH Key" or "Identity"
    std::string entry_id = {};
    std::string key_type = {}; // of a key without its private part
};

std::string describe(const CredentialFault& fault);

// As whom an identity signs in. Nothing when the identity isn't loaded.
std::optional<std::string> username_of(const vault::VaultManager& vault, const std::string& identity_id);
// As whom the host's own login signs in.
std::string username_of(const vault::VaultManager& vault, const hosts::DecryptedSshHost& host);

// The identity `override_identity_id`, which may be of any vault, replaces the host's own login.
Result<Login, CredentialFault> find_login(const vault::VaultManager& vault,
                                          const hosts::DecryptedSshHost& host,
                                          const std::optional<std::string>& override_identity_id);

// The same, with failures as texts for the user.
Result<Login, std::string> host_auth_from_vault(vault::VaultManagerState& vault,
                                                const hosts::DecryptedSshHost& host,
                                                const std::optional<std::string>& override_identity_id);

} // namespace velith::ssh
