/*
 * Leads from a host's id to a signed-in connection. connect_host puts an optional time limit
 * around connect, which gathers the host, its route and the logins, makes every check that needs
 * no network, then opens the route through the jump hosts and signs in at the target. The host and
 * vault managers are locked here just for short lookups and for storing parsed keys, not while the
 * network is in use. find_destination works out the same list of stops from the records alone,
 * without connecting.
 */
#include "ssh/connect/connect_host.h"

#include "hosts/manager.h"
#include "utils/log.h"

#include <fmt/format.h>

namespace velith::ssh {

namespace {

using namespace std::chrono_literals;
using jump::ConnectFailure;

struct Found {
    hosts::DecryptedSshHost host;
    jump::Route route;
};

// The host is copied into the result while the lock is held, because the pointer from find leads
// into the manager's own records.
Result<Found, std::string> find_host(hosts::HostManagerState& hosts, const std::string& id) {
    log::info("[SSH] Loading host entry: {}", id);
    const auto manager = hosts.lock();
    const auto* host = manager->find(id);
    if (!host) {
        log::error("[SSH] Host entry not loaded: {}", id);
        return Fail(fmt::format("SSH Host entry not loaded: {}. Call host_load first.", id));
    }
    auto route = jump::resolve_route(manager->hosts(), id);
    if (!route)
        return Fail("Failed to connect: " + route.error().display());
    return Found{*host, std::move(*route)};
}

// Lists the stops in the order in which they are reached, jump hosts first and the target last.
// Each stop gets both the user name of the record and the one really used. They can differ only
// where an identity was chosen for that stop, so only then is the vault asked. Route and
// credentials.hops are read with the same index and must have equal length, which
// route_credentials ensures by adding one hop for each jump host.
Destination destination_of(vault::VaultManagerState& vault, const HostChoice& choice,
                           const hosts::DecryptedSshHost& host, const jump::Route& route,
                           const RouteCredentials& credentials) {
    Destination destination;
    const auto add = [&](const std::string& id, const hosts::DecryptedSshHost& host, const Login& login) {
        const auto& user = login.params.username;
        destination.stops.push_back(
            {host.host, host.port, choice.identity_for(id) ? username_of(*vault.lock(), host) : user, user});
    };
    for (std::size_t i = 0; i < route.size(); ++i)
        add(route[i].first, route[i].second, credentials.hops[i].login);
    add(choice.hostEntryId, host, credentials.target);
    return destination;
}

// The epoch tells whose keys these are. If the account has changed since the connect began, the
// manager refuses them and they are dropped with a warning, while the connection itself goes on.
void cache_parsed_keys(vault::VaultManagerState& vault, std::uint64_t epoch, jump::ParsedKeys keys) {
    const auto manager = vault.lock();
    for (auto& [entry_id, key] : keys) {
        log::info("[SSH] Caching parsed key for entry {}", entry_id);
        if (!manager->store_parsed_key_for_owner(epoch, entry_id, std::move(key)))
            log::warn("[SSH] Not caching a parsed key of a previous account");
    }
}

// Marks a failure as one that the user has to mend: another try alone would fail again.
template <class T>
Result<T, ConnectFailure> needing_user(Result<T, std::string> result) {
    if (result)
        return std::move(*result);
    return Fail(ConnectFailure{std::move(result).error(), true});
}

// The order matters: whatever can be refused from the records is refused before open_route, so no
// server is contacted for it. Failures up to there are marked as needing the user, while later
// ones carry the mark that the route or the sign-in gives them.
Result<ConnectedHost, ConnectFailure> connect(const shell::App& app, std::uint64_t epoch,
                                              const HostChoice& choice, const ConnectOptions& options,
                                              const std::stop_token& stop) {
    auto& vault = *app.state<vault::VaultManagerState>();
    const auto& host_id = choice.hostEntryId;
    auto verify = TRY(needing_user(HostKeyVerifier::for_connection(app, epoch, choice, options.attempt)));
    auto [host, hops] = TRY(needing_user(find_host(*app.state<hosts::HostManagerState>(), host_id)));
    const auto credentials = TRY(needing_user(route_credentials(vault, choice, host, hops)));
    auto destination = destination_of(vault, choice, host, hops, credentials);
    // Agreement in either direction is enough. The connect is refused only if neither destination
    // agrees with the other.
    if (const auto& expected = options.expected;
        expected && !destination.agrees_with(*expected) && !expected->agrees_with(destination))
        return Fail(ConnectFailure{destination_changed, true});
    if (options.advice_for_touch)
        if (auto checked = refuse_security_keys(host, credentials, *options.advice_for_touch); !checked)
            return Fail(ConnectFailure{std::move(checked).error(), true});
    auto keepalive = Keepalive::from_settings(app);
    log::info("[SSH] Connecting to host {} through {} jump host(s), keepalive {}, new host keys: {}", host_id,
              hops.size(), keepalive.display(), HostKeyPolicy::from_settings(app).display());
    // The user's own interval wins, and the caller's value steps in only when there is none. The
    // log line above shows the setting as it was before this.
    if (!keepalive.interval)
        keepalive = options.keepalive_when_off;

    const jump::RouteOptions route_options{
        .vault = vault,
        .verify = std::move(verify),
        .report = options.report,
        .listener = options.listener,
        .security_key_prompts = options.security_key_prompts,
        .keepalive = keepalive,
    };
    const auto& login = credentials.target;
    auto target = HostKeyContext::for_host(host_id, host, login.method);
    target.former_place = options.former_place;
    // Takes the logins of the jump hosts, but of the target only its context and user name. The
    // target's login is used in sign_in below.
    auto opened = jump::open_route(route_options, credentials.hops, target, login.params.username, stop);
    if (!opened) {
        // After a stop request a failure is expected, so it is returned but not logged as an
        // error.
        if (!stop.stop_requested())
            log::error("[SSH] Connection failed: {}", opened.error().text);
        return Fail(ConnectFailure{"Failed to connect: " + opened.error().text, opened.error().needs_user});
    }
    // These are references into opened, which sign_in still needs whole. So nothing may be moved
    // out of them before it has returned.
    auto& [connection, names, parsed_keys] = *opened;
    if (const auto signed_in = jump::sign_in(route_options, *opened, login, stop); !signed_in) {
        const auto& error = signed_in.error();
        if (!stop.stop_requested())
            log::error("[SSH] Authentication failed: {}", error.with_causes());
        // The log gets the full chain of causes in any case. The caller gets it only on request,
        // and otherwise just the outermost error.
        const auto text = options.tells_causes ? error.with_causes() : error.outermost();
        return Fail(ConnectFailure{"Failed to connect: " + names.target_error(text), error.needs_user()});
    }
    cache_parsed_keys(vault, epoch, std::move(parsed_keys));
    // Has to be read before the host is moved into the result below.
    auto team_ids = jump::route_teams(host, hops);
    return ConnectedHost{std::move(connection), std::move(names),    std::move(host),
                         login.params.username, std::move(team_ids), std::move(destination)};
}

} // namespace

ConnectOptions unattended_options(std::string advice_for_touch) {
    // The 30 seconds apply only if the user has turned keepalives off. The 120 seconds cover the
    // whole connect, jump hosts included.
    return {
        .keepalive_when_off = {30s},
        .timeout = 120s,
        .advice_for_touch = std::move(advice_for_touch),
    };
}

std::optional<Destination> find_destination(const shell::App& app, const std::string& host_id) {
    auto hosts = app.state<hosts::HostManagerState>()->lock();
    const auto* host = hosts->find(host_id);
    auto route = jump::resolve_route(hosts->hosts(), host_id);
    if (!host || !route)
        return std::nullopt;
    // With the target added at the end, the loop below treats it like a jump host. This must
    // happen before the unlock, since host points into the manager.
    route->emplace_back(host_id, *host);
    // Released before the vault is locked, so the two locks are not held together.
    hosts.unlock();

    Destination destination;
    const auto vault = app.state<vault::VaultManagerState>()->lock();
    for (const auto& [id, host] : *route) {
        // The last value of a stop is false only if the host signs in with an identity for which
        // no user name is found. No login has been chosen at this point, so the user name before
        // it stays empty.
        const bool has_identity = host.authType == hosts::SshHostAuthType::identity && host.identityId;
        destination.stops.push_back({host.host,
                                     host.port,
                                     username_of(*vault, host),
                                     {},
                                     !has_identity || username_of(*vault, *host.identityId)});
    }
    return destination;
}

Result<ConnectedHost, ConnectFailure> connect_host(const shell::App& app, std::uint64_t epoch,
                                                   const HostChoice& choice, const ConnectOptions& options,
                                                   const std::stop_token& stop) {
    if (!options.timeout)
        return connect(app, epoch, choice, options, stop);
    const tasks::TimeLimit limit(stop, *options.timeout);
    auto connected = connect(app, epoch, choice, options, limit.token());
    // Reported as a timeout only if the limit has stopped the attempt and the caller has not. A
    // cancelled attempt keeps its own error, and a connection that was finished just as the limit
    // passed is still returned.
    if (!connected && limit.token().stop_requested() && !stop.stop_requested())
        return Fail(ConnectFailure{"Failed to connect: The connection timed out"});
    return connected;
}

} // namespace velith::ssh
