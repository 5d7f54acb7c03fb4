#include "ssh/commands/host_keys.h"

#include "cache/files/device_cache.h"
#include "hosts/known_hosts/access.h"
#include "hosts/known_hosts/endpoint.h"
#include "hosts/manager.h"
#include "ssh/jump/route.h"
#include "utils/log.h"

namespace velith::ssh {

namespace {

using hosts::HostManagerState;
using key_manager::KeyManagerState;
using known_hosts::KnownHosts;
using known_hosts::Place;
using Text = std::string;
using OptionalText = std::optional<std::string>;

struct HostLogin {
    Text hostId;
    Text identityId;
    Text hostname;
    std::uint16_t port = 0;
};
BOOST_DESCRIBE_STRUCT(HostLogin, (), (hostId, identityId, hostname, port))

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

struct Found {
    Place place;
    OptionalText recorded; // the key in the host's record
};

// Nothing for a host that isn't loaded or has no valid route: nobody can have connected to it as it is.
std::optional<Found> find_place(const hosts::HostManager& hosts, const Text& host_id) {
    const auto host = hosts.hosts().find(host_id);
    const auto route = jump::resolve_route(hosts.hosts(), host_id);
    if (!route)
        return std::nullopt;
    Found found{{known_hosts::endpoint(host->second.host, host->second.port), {}, host->second.teamId},
                host->second.serverFingerprint};
    for (const auto& [id, jump_host] : *route)
        found.place.way.push_back(known_hosts::endpoint(jump_host.host, jump_host.port));
    return found;
}

// Forgets the key of one host, or that of all machines with this address. Gives the ids of the hosts that
// lost their saved fingerprint: the page has to seal and store them again. When the key of a team's host is
// forgotten, one's own hosts with that address keep theirs: a teammate could otherwise have the user forget
// the key of another server.
Result<std::vector<Text>, Text> host_forget_host_key(HostManagerState& hosts, KeyManagerState& account,
                                                     cache::DeviceCache& device, const Text& hostname,
                                                     std::uint16_t port, const OptionalText& team_id,
                                                     const OptionalText& host_id) {
    const auto [access, epoch] = TRY(own_known_hosts(account, device));
    const auto meant = host_id ? find_place(*hosts.lock(), *host_id) : std::nullopt;
    const auto forgotten = access.update([&](KnownHosts& known) {
        return meant ? known.forget(meant->place, meant->recorded) : known.forget(hostname, port);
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
            (!meant || find_place(*manager, id).value_or(*meant).place == meant->place))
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
        bool has_changed = false;
        for (const auto& [host_id, identity_id, hostname, port] : logins) {
            const auto host = find_place(*hosts.lock(), host_id);
            if (!host || host->place.endpoint != known_hosts::endpoint(hostname, port))
                continue;
            const auto* confirmed = known.confirmed(host->place);
            const bool is_recorded = host->recorded && !host->place.team_id;
            if (!is_recorded && !confirmed)
                continue;
            known.approve({host_id, identity_id, host->place.endpoint,
                           is_recorded ? *host->recorded : confirmed->fingerprint});
            has_changed = true;
        }
        return has_changed;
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
