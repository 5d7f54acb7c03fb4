#include "vault/entries/typed_logins.h"

#include "hosts/manager.h"
#include "key_manager/stale_owner.h"
#include "vault/commands/commands.h"
#include "vault/entries/manager.h"

#include <fmt/format.h>

namespace velith::vault {

namespace {

struct LoginInput {
    std::string hostId;
    json::Defaulted<bool> isForAgents;
    std::string loginDigest; // that the host had when somebody was asked
    json::Defaulted<std::string> addressHash;
    // One of the vault, which somebody has chosen for now. Otherwise they have typed the rest.
    std::optional<std::string> identityId;
    std::string username;
    std::optional<SecureString> password;
    std::optional<std::string> sshKeyId;
};
BOOST_DESCRIBE_STRUCT(LoginInput, (),
                      (hostId, isForAgents, loginDigest, addressHash, identityId, username, password,
                       sshKeyId))

Result<void, Refusal> vm_keep_login(VaultManagerState& vault, hosts::HostManagerState& hosts,
                                    const LoginInput& input) {
    const auto manager = hosts.lock();
    const auto* host = manager->find(input.hostId);
    if (!host || host->login_digest() != input.loginDigest)
        return Fail(fmt::format("The address or login of \"{}\" was changed meanwhile. Try again.",
                                host ? host->name : "this host"));
    std::optional<Identity> typed;
    if (!input.identityId)
        typed = Identity{.label = fmt::format("{}@{}", input.username, host->name),
                         .username = input.username,
                         .password = input.password,
                         .ssh_key_id = input.sshKeyId};
    const auto id = input.identityId.value_or((input.isForAgents ? "agents:" : "once:") + input.hostId);
    const auto entries = vault.lock();
    if (entries->owner_epoch() != manager->owner_epoch()) // the vault is just being locked
        return Fail(key_manager::StaleOwner());
    entries->keep_login({.hostId = input.hostId,
                         .isForAgents = input.isForAgents,
                         .loginDigest = input.loginDigest,
                         .identityId = id,
                         .username = input.username,
                         .addressHash = input.addressHash},
                        std::move(typed));
    return {};
}

Result<std::vector<TypedLogin>, Refusal> vm_list_logins(VaultManagerState& vault,
                                                        hosts::HostManagerState& hosts) {
    const auto manager = hosts.lock();
    const auto entries = vault.lock();
    entries->forget_logins([&](const TypedLogin& login) {
        const auto* host = manager->find(login.hostId); // one that is just read anew is missing for a moment
        return host && host->login_digest() != login.loginDigest;
    });
    return entries->typed_logins();
}

// Forgets the login that the host has refused, or all of the host.
Result<void, Refusal> vm_forget_login(VaultManagerState& vault, const std::string& host_id,
                                      const std::optional<std::string>& identity_id) {
    vault.lock()->forget_logins([&](const TypedLogin& login) {
        return login.hostId == host_id && identity_id.value_or(login.identityId) == login.identityId;
    });
    return {};
}

Result<void, Refusal> vm_note_stored_login(VaultManagerState& vault, const std::string& host_id,
                                           bool is_for_agents) {
    vault.lock()->note_stored_login(host_id, is_for_agents);
    return {};
}

} // namespace

void register_login_commands(shell::Commands& commands) {
    commands.add("vm_keep_login", vm_keep_login);
    commands.add("vm_list_logins", vm_list_logins);
    commands.add("vm_forget_login", vm_forget_login);
    commands.add("vm_note_stored_login", vm_note_stored_login);
}

} // namespace velith::vault
