#include "ssh/jump/open_route.h"

#include "ssh/connection/tcp_dialer.h"
#include "utils/random.h"
#include "utils/tasks.h"

namespace velith::ssh::jump {

namespace {

using namespace std::chrono_literals;
using Connected = Result<std::shared_ptr<SshConnection>, ConnectionError>;

// A random pause of 300 to 1000 ms: connections that a server turned away together come back one by one.
std::chrono::milliseconds some_time() {
    const auto [high, low] = random::os_random<2>();
    return 300ms + 700ms * (high << 8 | low) / 0xffff;
}

// Connects to a host, through the last jump host if there is one.
Connected reach(const JumpChain& jump_hosts, const HostKeyContext& host, const std::string& user,
                std::chrono::milliseconds timeout, const std::vector<std::string>& first_key_types,
                const std::stop_token& stop) {
    const auto in_time = [&] { return std::chrono::steady_clock::now() + timeout; };
    Deadline handshake; // one for all tries: a server that isn't SSH may hang up slowly each time
    for (int tries = 1;; ++tries) {
        auto socket = TRY(jump_hosts.size() == 0
                              ? dial_tcp(host.hostname, host.port, stop, in_time())
                              : jump_hosts.last()->dial({host.hostname, host.port}, stop, in_time()));
        handshake = handshake.value_or(in_time());
        auto connection = SshConnection::connect(std::move(socket), user, stop, handshake, first_key_types);
        // Servers turn some connections away when many come at once.
        const bool was_turned_away = !connection && connection.error().kind == ConnectionError::Kind::lost &&
                                     !connection.error().was_identified;
        const auto pause = some_time();
        const bool may_come_again = tries < 4 && std::chrono::steady_clock::now() + pause < *handshake;
        if (!was_turned_away || !may_come_again || !tasks::wait_for(stop, pause))
            return connection;
    }
}

// Connects so that the server shows the key that is known of it. It may have got another beside that one, as
// after an upgrade, which must not look as if somebody were in between.
Connected reach_known(const RouteOptions& options, const JumpChain& jump_hosts, const HostKeyContext& host,
                      const std::string& user, const std::stop_token& stop) {
    const auto reach_with = [&](const std::vector<std::string>& first_key_types) {
        return reach(jump_hosts, host, user, options.timeout, first_key_types, stop);
    };
    const auto known = options.verify.known_key(host);
    if (known && known->type)
        return reach_with({*known->type});
    auto first = reach_with({});
    if (!known || !first)
        return first;
    auto unseen = host_key_types;
    for (auto connection = *first;;) {
        const auto key = inspect_presented_key(connection->server_key());
        if (key && key->fingerprint == known->fingerprint)
            return connection;
        if (!key || std::erase(unseen, key->type) == 0)
            return first; // those were all its keys
        auto next = reach_with(unseen);
        if (!next)
            return first;
        connection = std::move(*next);
    }
}

// A failure at the jump host with that place on the route, or at the target.
ConnectFailure failure_at(const RouteNames& names, std::size_t place, std::string_view cause,
                          bool needs_user = false) {
    return {place == names.jumps.size() ? names.target_error(cause) : names.jump_error(place, cause),
            needs_user};
}

// Connects to the next host of the route, and has its key verified.
Result<void, ConnectFailure> go_on_to(const RouteOptions& options, OpenedRoute& route, HostKeyContext next,
                                      const std::string& user, const std::stop_token& stop) {
    auto& [connection, names, parsed_keys] = route;
    const auto place = connection.jump_hosts.size();
    auto& host = connection.key_context;
    next.way = std::move(host.way);
    if (place > 0)
        next.way.push_back(host.place().endpoint);
    host = std::move(next);
    if (options.report)
        options.report->reached(host, JumpStage::connecting);
    auto reached = reach_known(options, connection.jump_hosts, host, user, stop);
    if (!reached && reached.error().kind == ConnectionError::Kind::refused)
        return Fail(ConnectFailure{names.tunnel_error(place - 1, describe_channel_error(reached.error()))});
    if (!reached)
        return Fail(failure_at(names, place, reached.error().text));
    connection.host = std::move(*reached);

    if (connection.host->server_key().empty())
        return Fail(failure_at(names, place, "Server did not present a host key"));
    if (const auto trusted = options.verify(host, connection.host->server_key(), stop); !trusted) {
        close_in_background(std::move(connection.host), std::move(connection.jump_hosts),
                            "Fingerprint verification failed");
        return Fail(failure_at(names, place, trusted.error(), true));
    }
    host.former_place.reset(); // what counted there is noted here now
    if (options.report)
        options.report->reached(host, JumpStage::verified);
    return {};
}

} // namespace

void ProgressReporter::reached(const HostKeyContext& host, JumpStage stage) const {
    shell::App(app_).emit("ssh-jump-progress", JumpProgress{connection_id_, host.hop, host.host_id,
                                                            host.host_name, host.hostname, host.port, stage});
}

void ProgressReporter::signed_in(const HostKeyContext& host, const Login& login, const SignedIn& how) const {
    if (how.key_fault && login.key_entry_id)
        shell::App(app_).emit("ssh-password-served",
                              PasswordServed{connection_id_, host.host_name, login.params.username,
                                             *login.key_entry_id, *how.key_fault});
}

Result<OpenedRoute, ConnectFailure> open_route(const RouteOptions& options, std::span<const Hop> hops,
                                               const HostKeyContext& target, const std::string& target_user,
                                               const std::stop_token& stop) {
    OpenedRoute route{.names = {{}, {target.host_name, target_user, target.hostname, target.port}}};
    auto& [connection, names, parsed_keys] = route;
    for (const auto& [login, host] : hops)
        names.jumps.emplace_back(host.host_name, login.params.username, host.hostname, host.port);

    for (const auto& [login, host] : hops) {
        TRY(go_on_to(options, route, host, login.params.username, stop));
        if (const auto signed_in = sign_in(options, route, login, stop); !signed_in)
            return Fail(failure_at(names, connection.jump_hosts.size(), signed_in.error().with_causes(),
                                   signed_in.error().needs_user()));
        connection.jump_hosts.add(std::move(connection.host));
        if (options.report)
            options.report->reached(host, JumpStage::signed_in);
    }
    TRY(go_on_to(options, route, target, target_user, stop));
    return route;
}

Result<void, SignInError> sign_in(const RouteOptions& options, OpenedRoute& route, const Login& login,
                                  const std::stop_token& stop) {
    auto& [connection, names, parsed_keys] = route;
    auto signed_in = TRY(authenticate_session(*connection.host, login, options.vault, options.listener, stop,
                                              options.security_key_prompts));
    if (options.report)
        options.report->signed_in(connection.key_context, login, signed_in);
    if (signed_in.parsed_key && login.key_entry_id)
        parsed_keys.emplace_back(*login.key_entry_id, std::move(*signed_in.parsed_key));
    if (options.keepalive.interval)
        connection.host->keep_alive(*options.keepalive.interval);
    return {};
}

} // namespace velith::ssh::jump
