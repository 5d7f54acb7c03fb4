#include "ssh/commands/host_keys.h"

#include "cache/files/device_cache.h"
#include "hosts/known_hosts/access.h"
#include "hosts/known_hosts/endpoint.h"
#include "hosts/manager.h"
#include "ssh/host_key/judge.h"
#include "ssh/jump/route.h"
#include "utils/log.h"

namespace velith::ssh {

namespace {

using hosts::HostManagerState;
using key_manager::KeyManagerState;
using known_hosts::KnownHosts;
using Text = std::string;
using OptionalText = std::optional<std::string>;

struct HostLogin {
    Text hostId;
    Text identityId;
    Text hostname;
    std::uint16_t port = 0;
    json::Omitted<Text> originalId; // the host that has had this login, if this one is a new copy of it
};
BOOST_DESCRIBE_STRUCT(HostLogin, (), (hostId, identityId, hostname, port, originalId))

struct OwnKnownHosts {
    known_hosts::KnownHostsAccess access;
    std::uint64_t epoch; // of the account that trusts them
};

Result<OwnKnownHosts, Text> own_known_hosts(KeyManagerState& account, cache::DeviceCache& device) {
    std::uint64_t epoch = 0;
    {
        const auto keys = account.lock();
        if (!keys->session())
            return Fail("Not signed in");
        epoch = keys->owner_epoch();
    }
    return OwnKnownHosts{
        TRY(known_hosts::KnownHostsAccess::for_connection(account, device.keys, device.folder, epoch)),
        epoch};
}

// Nothing for a host that isn't loaded or has no valid route: nobody can have connected to it as it is.
std::optional<HostKeyContext> find_host(HostManagerState& state, const Text& host_id) {
    const auto hosts = state.lock();
    const auto route = jump::resolve_route(hosts->hosts(), host_id);
    if (!route)
        return std::nullopt;
    auto host = HostKeyContext::for_host(host_id, *hosts->find(host_id), {});
    for (const auto& [id, jump_host] : *route)
        host.way.push_back(known_hosts::endpoint(jump_host.host, jump_host.port));
    return host;
}

// Forgets the key of one host, or those of all machines with this address. Gives the ids of the hosts that
// lost their saved fingerprint: the page has to seal and store them again. When the key of a team's host is
// forgotten, one's own hosts with that address keep theirs: a teammate could otherwise have the user forget
// the key of another server.
Result<std::vector<Text>, Text> host_forget_host_key(HostManagerState& hosts, KeyManagerState& account,
                                                     cache::DeviceCache& device, const Text& hostname,
                                                     std::uint16_t port, const OptionalText& team_id,
                                                     const OptionalText& host_id) {
    const auto [access, epoch] = TRY(own_known_hosts(account, device));
    const auto meant = host_id ? find_host(hosts, *host_id) : std::nullopt;
    OptionalText key; // nothing for all
    const auto forgotten = access.update([&](KnownHosts& known) {
        if (meant)
            key = known_key(known, *meant).value_or(known_hosts::Pin()).fingerprint;
        known.forget(hostname, port, key);
    });
    // If the change couldn't be saved, the host key is still in the file and still trusted.
    if (!forgotten)
        return Fail(forgotten.error().account_changed
                        ? forgotten.error().text
                        : "The known host keys could not be saved: " + forgotten.error().text);
    const auto manager = hosts.lock();
    if (manager->owner_epoch() != epoch)
        return Fail("The signed-in account changed");
    if (team_id)
        return {};
    std::vector<Text> ids;
    for (const auto& [id, host] : manager->hosts())
        if (!host.teamId && host.serverFingerprint &&
            known_hosts::endpoint(host.host, host.port) == known_hosts::endpoint(hostname, port) &&
            (!meant || id == host_id || host.serverFingerprint == key))
            ids.push_back(id);
    for (const auto& id : ids)
        manager->find(id)->serverFingerprint.reset();
    std::ranges::sort(ids);
    log::info("[HostManager] host_forget_host_key: forgot the endpoint, {} personal host(s) cleared",
              ids.size());
    return ids;
}

// The page has copied these logins from the records of hosts into identities. Each host was already used with
// its login, so this is approved here without asking the user: for the key in one's own host's record, or one
// that the user has confirmed there.
Result<void, Text> host_approve_logins(HostManagerState& hosts, KeyManagerState& account,
                                       cache::DeviceCache& device, const std::vector<HostLogin>& logins) {
    const auto approved = TRY(own_known_hosts(account, device)).access.update([&](KnownHosts& known) {
        for (const auto& [host_id, identity_id, hostname, port, original_id] : logins) {
            const auto host = find_host(hosts, original_id.value_or(host_id));
            const auto endpoint = known_hosts::endpoint(hostname, port);
            if (!host || host->place().endpoint != endpoint)
                continue;
            if (host->synced_fingerprint && !host->team_id)
                known.approve({host_id, identity_id, endpoint, *host->synced_fingerprint});
            else if (const auto* confirmed = known.confirmed(host->place()))
                known.approve({host_id, identity_id, endpoint, confirmed->fingerprint});
        }
    });
    if (!approved)
        return Fail(approved.error().text);
    return {};
}

} // namespace

void register_host_key_commands(shell::Commands& commands) {
    commands.add("host_forget_host_key", host_forget_host_key);
    commands.add("host_approve_logins", host_approve_logins);
}

} // namespace velith::ssh
