#include "ssh/config_export/gather.h"

#include "ssh/jump/route.h"

#include <fmt/format.h>
#include <set>

namespace velith::ssh::config_export {

namespace {

using hosts::DecryptedSshHost;
using Notes = std::vector<std::string>;

constexpr std::size_t most_hosts = 5000;

bool is_given(const std::optional<std::string>& id) {
    return id && !id->empty();
}

template <class Entry>
const Entry* find_entry(const vault::VaultManager& vault, const std::optional<std::string>& id) {
    return is_given(id) ? std::get_if<Entry>(vault.host_credential(*id, {}).value_or(nullptr)) : nullptr;
}

std::string security_key_note(const vault::SshKey* key) {
    return fmt::format("Signs in with {}, which cannot be exported as a file.",
                       key ? fmt::format("the security key \"{}\"", key->label) : "a security key");
}

std::optional<KeyRef> key_ref(const vault::VaultManager& vault, const std::string& id, Notes& notes) {
    const auto* key = find_entry<vault::SshKey>(vault, id);
    if (!key) {
        notes.push_back(vault.host_credential(id, {})
                            ? "Its key is not an SSH key in velith; add IdentityFile by hand."
                            : "Its key is not open in velith; add IdentityFile by hand.");
        return std::nullopt;
    }
    if (!key->private_key) {
        notes.push_back(security_key_note(key));
        return std::nullopt;
    }
    if (key->certificate)
        notes.push_back(
            fmt::format("The key \"{}\" has a certificate in velith; it is not exported.", key->label));
    return KeyRef{id, key->label};
}

void add_identity(const vault::VaultManager& vault, const vault::Identity* identity, ExportHost& exported) {
    auto& notes = exported.notes;
    if (!identity) {
        notes.push_back("Its identity is not open in velith; add User and IdentityFile by hand.");
        return;
    }
    exported.user = identity->username;
    notes.push_back(fmt::format("Signs in as the identity \"{}\".", identity->label));
    if (is_given(identity->ssh_key_id))
        exported.key = key_ref(vault, *identity->ssh_key_id, notes);
    else if (identity->password)
        notes.push_back("The identity signs in with a password; it is not in this file.");
}

void add_sign_in(const vault::VaultManager& vault, const DecryptedSshHost& host, ExportHost& exported) {
    using enum hosts::SshHostAuthType;
    auto& notes = exported.notes;
    switch (host.authType) {
    case identity: return add_identity(vault, find_entry<vault::Identity>(vault, host.identityId), exported);
    case none: return notes.push_back("No sign-in in velith; add User and IdentityFile by hand.");
    case password: notes.push_back("Signs in with a password in velith; it is not in this file."); break;
    case fido2_key:
        notes.push_back(security_key_note(find_entry<vault::SshKey>(vault, host.fido2KeyId)));
        break;
    case public_key:
        if (is_given(host.sshKeyId))
            exported.key = key_ref(vault, *host.sshKeyId, notes);
    }
    exported.user = host.username;
}

void add_record(const DecryptedSshHost& host, ExportHost& exported) {
    exported.name = host.name;
    exported.address = host.host;
    exported.port = host.port;
    exported.tags = host.tags.value_or(std::vector<std::string>());
    exported.server_fingerprint = host.serverFingerprint;
    for (const auto& rule : host.portForwards)
        if (auto forward = tunnel::local_rule(rule))
            exported.forwards.push_back(std::move(*forward));
    exported.forwards_left_out = host.portForwards.size() - exported.forwards.size();
}

// Fails with the reason for which the host's jumps can't be exported.
Result<jump::Route, std::string> exportable_route(const hosts::HostManager& hosts, const std::string& id) {
    auto route = jump::resolve_route(hosts.hosts(), id);
    if (!route)
        return Fail(route.error().display());
    for (const auto& [jump_id, jump_host] : *route)
        if (jump_host.teamId)
            return Fail(fmt::format("the jump host \"{}\" is in a team, and team hosts are not exported.",
                                    jump_host.name));
    return std::move(*route);
}

} // namespace

Result<Gathered, std::string> gather(const hosts::HostManager& hosts, const vault::VaultManager& vault,
                                     const SshConfigExportInput& input) {
    if (input.hosts.size() > most_hosts)
        return Fail(fmt::format("A workspace of more than {} hosts cannot be exported at once", most_hosts));
    Gathered all;
    std::set<std::string> selected;
    for (const auto& [id, folder] : input.hosts) {
        const auto found = hosts.hosts().find(id);
        if (found == hosts.hosts().end())
            ++all.not_loaded;
        else if (found->second.teamId)
            return Fail("Team hosts are not exported; copy them to your personal workspace first");
        else if (selected.insert(id).second)
            all.hosts.push_back({.id = id, .folder = folder});
    }
    // The loop appends the jump hosts that weren't chosen, and so comes to them too.
    for (std::size_t i = 0; i < all.hosts.size(); ++i) {
        auto& exported = all.hosts[i];
        const auto& host = hosts.hosts().at(exported.id);
        add_record(host, exported);
        add_sign_in(vault, host, exported);
        const auto route = exportable_route(hosts, exported.id);
        if (!route) {
            exported.jumps = JumpsUnavailable{route.error()};
            continue;
        }
        exported.jumps = host.jumpHostIds;
        for (const auto& [jump_id, jump_host] : *route)
            if (selected.insert(jump_id).second)
                all.hosts.push_back({.id = jump_id, .is_outside = true});
    }
    return all;
}

} // namespace velith::ssh::config_export
