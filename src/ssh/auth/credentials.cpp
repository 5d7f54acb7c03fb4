/*
 * Finds what to sign in to a host with and gathers it in a Login: connection parameters, the
 * credential and the id of the key used, if there is one. An override identity goes before the
 * host's own authentication type. Lookups go through one helper that knows the vault and the team,
 * and their faults pass up unchanged until they become text at the end. The entries found are
 * pointers, so the vault must stay locked until their values are copied into the Login.
 */
#include "ssh/auth/credentials.h"

#include "fido2/ssh_public_key.h"
#include "utils/log.h"

#include <fmt/format.h>

namespace velith::ssh {

namespace {

using Kind = CredentialFault::Kind;
using hosts::SshHostAuthType;

// These words end up in the messages that describe builds.
constexpr char ssh_key[] = "SSH Key";
constexpr char identity[] = "Identity";

// Finds the keys and identities that a host names. A team's host may use only those of its own team.
class Entries {
  public:
    Entries(const vault::VaultManager& vault, std::optional<std::string> team_id)
        : vault_(vault), team_id_(std::move(team_id)) {}

    // Finds an entry of the type `Entry`. `when_not_named` is the fault if the record names none.
    template <class Entry>
    Result<const Entry*, CredentialFault> find(const std::optional<std::string>& id, Kind when_not_named,
                                               const char* kind) const {
        // Nothing was named, so the fault carries neither an id nor a kind of entry.
        if (!id)
            return Fail(CredentialFault{when_not_named});
        const auto found = vault_.host_credential(*id, team_id_);
        // An entry that exists in another vault gets its own fault, since loading it wouldn't
        // help; other misses count as not loaded.
        if (!found)
            return Fail(CredentialFault{
                found.error() == vault::CredentialMiss::other_vault ? Kind::other_vault : Kind::not_loaded,
                kind, *id});
        // The id may belong to an entry of another type. An identity's id in place of a key's
        // gives "Entry ... is not an SSH Key".
        if (const auto* entry = std::get_if<Entry>(*found))
            return entry;
        return Fail(CredentialFault{Kind::other_kind, kind, *id});
    }

    // For logins that need the private part. Once the lookup has succeeded, the id is known to be
    // set.
    Result<const vault::SshKey*, CredentialFault> find_key(const std::optional<std::string>& id) const {
        const auto* key = TRY(find<vault::SshKey>(id, Kind::no_key, ssh_key));
        if (!key->private_key)
            return Fail(CredentialFault{Kind::no_private_part, ssh_key, *id, key->key_type});
        return key;
    }

  private:
    // Only a reference, so this object must not outlive the vault or the lock on it.
    const vault::VaultManager& vault_;
    std::optional<std::string> team_id_;
};

// The key must have a handle, which is read without a check; both callers test for it first.
SecurityKeyLogin login_of(const vault::SshKey& security_key) {
    return {
        .key_handle = *security_key.key_handle,
        .public_key_line = security_key.public_key,
        .key_type = security_key.public_key.substr(0, security_key.public_key.find(' ')),
        .application_id = fido2::extract_application_id_from_public_key(security_key.public_key).value_or(""),
        .verify_required = security_key.verify_required,
        .device_name = security_key.device_info ? security_key.device_info->name : "",
    };
}

// The result is one of three: a security key login if the identity's key has a handle, an identity
// login with a private key if it has another key, or an identity login with no key. The identity's
// username replaces the host's in each case.
Result<Login, CredentialFault> with_identity(const Entries& entries, ConnectionParams params,
                                             const std::optional<std::string>& id) {
    const auto* found = TRY(entries.find<vault::Identity>(id, Kind::no_identity, identity));
    params.username = found->username;
    IdentityLogin login{.username = found->username, .password = found->password};
    if (found->ssh_key_id) {
        // Looked up without asking for a private part, because a security key may have none and
        // find_key would then fail.
        const auto* security_key = TRY(entries.find<vault::SshKey>(found->ssh_key_id, Kind::no_key, ssh_key));
        if (security_key->key_handle) {
            auto with_key = login_of(*security_key);
            // The identity's password goes along, which a login by security key from the host
            // itself doesn't have.
            with_key.password = found->password;
            return Login{std::move(params), std::move(with_key), found->ssh_key_id};
        }
        // The same id again, now with the check that there is a private part to sign in with.
        const auto* key = TRY(entries.find_key(found->ssh_key_id));
        login.ssh_key_id = found->ssh_key_id;
        login.private_key = key->private_key;
        login.passphrase = key->passphrase;
        login.certificate = key->certificate;
    }
    return Login{std::move(params), std::move(login), found->ssh_key_id};
}

// The username stays that of the host, as no identity is involved. A key without a handle is
// refused, even if it has a private part.
Result<Login, CredentialFault> with_security_key(const Entries& entries, ConnectionParams params,
                                                 const std::optional<std::string>& id) {
    const auto* key = TRY(entries.find<vault::SshKey>(id, Kind::no_security_key, ssh_key));
    if (!key->key_handle)
        return Fail(CredentialFault{Kind::no_key_handle, ssh_key, *id});
    return Login{std::move(params), login_of(*key), id};
}

} // namespace

std::string describe(const CredentialFault& fault) {
    switch (fault.kind) {
    case Kind::no_credentials:
        return "This host has no default credentials. Please set an override identity to connect.";
    case Kind::no_password: return "Password required";
    case Kind::no_key: return "PublicKey authentication requires ssh_key_id";
    case Kind::no_identity: return "Identity authentication requires identity_id";
    case Kind::no_security_key: return "FIDO2 authentication requires fido2_key_id";
    case Kind::not_loaded:
        return fmt::format("{} not loaded: {}. Load it first.", fault.entry_kind, fault.entry_id);
    // The article fits both kinds in use: "an SSH Key" and "an Identity".
    case Kind::other_kind: return fmt::format("Entry {} is not an {}", fault.entry_id, fault.entry_kind);
    case Kind::other_vault:
        return "This team host uses a key or identity that is not in this team. Edit the host to copy it "
               "into "
               "the team, or use Connect as with your own identity.";
    case Kind::no_key_handle: return fmt::format("Entry {} is not a security key", fault.entry_id);
    case Kind::no_private_part:
        return "This key needs its security key: set the host to sign in with its FIDO2 key.";
    }
    // Reached only for a kind that has no case above.
    return "";
}

// Gives nothing both for an id that isn't found and for an entry that isn't an identity.
std::optional<std::string> username_of(const vault::VaultManager& vault, const std::string& identity_id) {
    const auto* found = vault.find(identity_id);
    const auto* identity = found ? std::get_if<vault::Identity>(&found->entry) : nullptr;
    return identity ? std::optional(identity->username) : std::nullopt;
}

// Never fails: if the identity can't be found, the host's own username is the answer, whereas
// find_login reports a fault for it.
std::string username_of(const vault::VaultManager& vault, const hosts::DecryptedSshHost& host) {
    const bool has_identity = host.authType == SshHostAuthType::identity && host.identityId;
    return (has_identity ? username_of(vault, *host.identityId) : std::nullopt).value_or(host.username);
}

Result<Login, CredentialFault> find_login(const vault::VaultManager& vault,
                                          const hosts::DecryptedSshHost& host,
                                          const std::optional<std::string>& override_identity_id) {
    ConnectionParams params{host.host, host.port, host.username};
    // The override is looked up without the host's team, so the team's limit on entries doesn't
    // apply to it. The host's own authentication type isn't looked at either.
    if (override_identity_id)
        return with_identity(Entries(vault, {}), std::move(params), override_identity_id);
    const Entries entries(vault, host.teamId);
    switch (host.authType) {
    case SshHostAuthType::password:
        if (!host.password)
            return Fail(CredentialFault{Kind::no_password});
        // The last member is empty because no key takes part.
        return Login{std::move(params), PasswordLogin{*host.password}, {}};
    case SshHostAuthType::public_key: {
        const auto* key = TRY(entries.find_key(host.sshKeyId));
        return Login{std::move(params), KeyLogin{*key->private_key, key->passphrase, key->certificate},
                     host.sshKeyId};
    }
    case SshHostAuthType::identity: return with_identity(entries, std::move(params), host.identityId);
    case SshHostAuthType::fido2_key: return with_security_key(entries, std::move(params), host.fido2KeyId);
    // Leaves the switch for the fault below, which asks for an override identity.
    case SshHostAuthType::none: break;
    }
    return Fail(CredentialFault{Kind::no_credentials});
}

Result<Login, std::string> host_auth_from_vault(vault::VaultManagerState& vault,
                                                const hosts::DecryptedSshHost& host,
                                                const std::optional<std::string>& override_identity_id) {
    // The lock lasts until the end of this statement. By then the login holds copies, so the
    // logging below runs without it.
    auto login = find_login(*vault.lock(), host, override_identity_id);
    if (login) {
        // With an override the host's own type wasn't used, so the log names the identity instead.
        const auto type = override_identity_id ? SshHostAuthType::identity : host.authType;
        log::info("[SSH] Credentials resolved (auth_type: {})", json::word_of(type));
        return std::move(*login);
    }
    if (login.error().kind == Kind::no_credentials)
        log::warn("[SSH] Host has no default credentials and no override provided");
    return Fail("Authentication failed: " + describe(login.error()));
}

} // namespace velith::ssh
