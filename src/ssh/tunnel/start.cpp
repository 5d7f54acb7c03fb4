#include "key_manager/stale_owner.h"
#include "ssh/tunnel/listen.h"
#include "ssh/tunnel/manager.h"

#include <algorithm>
#include <fmt/format.h>

namespace velith::ssh::tunnel {

namespace {

constexpr const char* stopped = "The tunnel was stopped.";
constexpr const char* would_move = "The host's running port forwards lead to another address.";

struct Row {
    ForwardSpec spec;
    std::string host_name;
    bool is_own; // of the host that is being started
};

bool moves_running(const StartRequest& request, const HostTunnel::Inner& host) {
    const auto runs = [](const RunningForward& forward) { return forward.requests.empty(); };
    return request.destination && !host.destination.stops.empty() &&
           host.destination.addresses() != request.destination->addresses() &&
           std::ranges::any_of(host.running, runs);
}

} // namespace

Result<StartOutcome, std::string> TunnelManager::start(const StartRequest& request) {
    TRY(check_request(request.forwards));
    const auto number = ++requests_;
    auto [host, is_new, to_start, failed] = TRY(begin(request, number));
    if (!host) {
        announce();
        return StartOutcome{snapshot(), std::move(failed), false};
    }
    const auto opened = connect(host, request);
    if (!opened) {
        // A forward that another request has asked for meanwhile is left to that one.
        if (const auto turn = changing_.lock(tasks::program_end())) {
            host->take([&](RunningForward& forward) {
                return forward.requests.erase(number) > 0 && forward.requests.empty();
            });
            remove_if_empty(host);
        }
        announce();
        return Fail(opened.error());
    }
    for (auto& forward : host->inner.lock()->running)
        if (forward.requests.contains(number))
            forward.requests.clear();
    announce();
    return StartOutcome{snapshot(), std::move(failed), *opened};
}

// Opens the local ports, but no connection yet. The plan has no host when nothing is left to connect for.
Result<TunnelManager::Plan, std::string> TunnelManager::begin(const StartRequest& request,
                                                              std::uint64_t number) {
    const auto turn = changing_.lock(tasks::program_end());
    if (!turn)
        return Fail(stopped);
    auto plan = TRY(register_request(request, number));
    const auto& host = plan.host;
    for (const auto& spec : plan.to_start) {
        host->take([&](const RunningForward& forward) { return forward.spec.id == spec.id; });
        if (host->end().stop_requested())
            return Fail(stopped);
        auto listeners = bind_loopback(spec.localPort);
        if (!listeners) {
            plan.failed.push_back({spec.id, spec.localPort, listeners.error()});
            continue;
        }
        RunningForward forward{.spec = spec, .requests = {number}};
        if (request.session_id)
            forward.sessions.emplace({*request.session_id});
        forward.listening =
            tasks::Task([this, host, spec, listeners = std::move(*listeners),
                         use = std::weak_ptr(forward.use)](const std::stop_token& stop) mutable {
                accept_connections(*this, host, spec, std::move(listeners), use, stop);
            });
        if (!host->add(std::move(forward)))
            return Fail(stopped);
    }
    if (plan.is_new && host->inner.lock()->running.empty()) {
        remove(host);
        plan.host = nullptr;
    }
    return plan;
}

Result<TunnelManager::Plan, std::string> TunnelManager::register_request(const StartRequest& request,
                                                                         std::uint64_t number) {
    const auto registry = registry_.lock();
    if (registry->owner_epoch != request.owner_epoch)
        return Fail(std::string(key_manager::StaleOwner()));
    Plan plan;
    std::vector<Row> rows;
    for (const auto& host : registry->hosts) {
        const bool is_own = host->id == request.host_id;
        if (is_own)
            plan.host = host;
        const auto inner = host->inner.lock();
        if (is_own && !request.may_move && moves_running(request, *inner))
            return Fail(would_move);
        for (const auto& forward : inner->running)
            rows.push_back({forward.spec, inner->name, is_own});
    }

    std::set<std::string> unchanged, replaced;
    for (const auto& spec : request.forwards) {
        if (std::ranges::any_of(rows, [&](const Row& row) { return row.is_own && row.spec == spec; })) {
            unchanged.insert(spec.id);
            continue;
        }
        const auto conflict = std::ranges::find_if(rows, [&](const Row& row) {
            return row.spec.localPort == spec.localPort && !(row.is_own && row.spec.id == spec.id);
        });
        if (conflict != rows.end()) {
            plan.failed.push_back(
                {spec.id, spec.localPort,
                 fmt::format("Local port {} is already forwarded to {} through \"{}\".", spec.localPort,
                             conflict->spec.destination(), conflict->host_name)});
            continue;
        }
        replaced.insert(spec.id);
        plan.to_start.push_back(spec);
    }
    const auto staying = std::ranges::count_if(
        rows, [&](const Row& row) { return row.is_own && !replaced.contains(row.spec.id); });
    if (static_cast<std::size_t>(staying) + plan.to_start.size() > MAX_HOST_FORWARDS)
        return Fail(fmt::format("A host can forward at most {} ports at once.", MAX_HOST_FORWARDS));

    if (!plan.host) {
        plan.is_new = true;
        plan.host =
            registry->hosts.emplace_back(std::make_shared<HostTunnel>(request.host_id, request.owner_epoch));
    }
    const auto inner = plan.host->inner.lock();
    inner->name = request.host_name;
    if (request.reopen)
        inner->reopen = request.reopen;
    for (auto& forward : inner->running) {
        if (!unchanged.contains(forward.spec.id))
            continue;
        if (!request.session_id)
            forward.sessions.reset();
        else if (forward.sessions)
            forward.sessions->insert(*request.session_id);
        if (!forward.requests.empty())
            forward.requests.insert(number);
    }
    return plan;
}

// Connects to the host unless it has a usable connection. True when it made a new one.
Result<bool, std::string> TunnelManager::connect(const Host& host, const StartRequest& request) {
    const auto stop = host->end();
    const auto turn = host->connecting.lock(stop);
    if (!turn || stop.stop_requested())
        return Fail(stopped);
    const auto& wanted = request.destination;
    if (const auto inner = host->inner.lock();
        inner->live() && (!wanted || inner->destination.agrees_with(*wanted)))
        return false;
    host->set_state(TunnelState::connecting);
    announce();
    auto opened = request.open(stop);
    if (stop.stop_requested())
        return Fail(stopped);
    if (!opened) {
        // The state is set while this attempt still has its turn, so that the next attempt's result replaces
        // it.
        if (host->live()) // a connection to the host's old destination
            host->set_state(TunnelState::open);
        else
            host->set_state(TunnelState::lost, opened.error().text);
        return Fail(opened.error().text);
    }
    TRY(install(host, std::move(*opened)));
    return true;
}

// Keeps a new connection, or closes it when the host was stopped or the account has changed meanwhile.
Result<void, std::string> TunnelManager::install(const Host& host, OpenedHost opened) {
    auto latest = std::make_unique<jump::HostConnection>(std::move(opened.connection));
    const auto registry = registry_.lock();
    const auto inner = host->inner.lock();
    if (host->end().stop_requested())
        return Fail(stopped);
    if (registry->owner_epoch != host->owner_epoch ||
        std::ranges::find(registry->hosts, host) == registry->hosts.end())
        return Fail(std::string(key_manager::StaleOwner()));
    inner->connection.swap(latest);
    inner->destination = std::move(opened.destination);
    inner->set_state(TunnelState::open);
    host->inner.notify();
    if (!std::exchange(inner->is_supervised, true))
        tasks::spawn([this, host] { supervise(host); });
    return {};
}

} // namespace velith::ssh::tunnel
