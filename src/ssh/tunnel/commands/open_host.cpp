#include "ssh/tunnel/commands/open_host.h"

#include "ssh/host_key/interactive_verifier.h"

namespace velith::ssh::tunnel {

namespace {

using namespace std::chrono_literals;

// Nobody looks at a forward: only this tells when its line is dead.
constexpr Keepalive keepalive_when_off{30s};

} // namespace

Opener open_interactive(shell::App app, std::string connection_id, HostChoice choice, std::uint64_t epoch) {
    return [app = std::move(app), id = std::move(connection_id), choice = std::move(choice),
            epoch](const std::stop_token& stop) -> Result<jump::HostConnection, jump::ConnectFailure> {
        auto attempt = app.state<ConnectionManager>()->register_connection(id);
        const std::stop_callback on_stop(stop, [&] { attempt.cancel(); });
        const ConnectOptions options{
            .verifier =
                [&](known_hosts::KnownHostsAccess access, ConnectAs connect_as, HostKeyPolicy policy) {
                    return InteractiveHostKeyVerifier(app, *app.state<hosts::HostManagerState>(), attempt,
                                                      std::move(access), std::move(connect_as), policy);
                },
            .report = jump::jump_progress_reporter(app, id),
            .security_key_prompts = SecurityKeyPrompts{app, id},
            .keepalive_when_off = keepalive_when_off,
        };
        auto connected = connect_host(app, epoch, choice, options, attempt.stop_token());
        if (!attempt.complete())
            return Fail(jump::ConnectFailure{"Connection cancelled", true});
        return TRY(std::move(connected)).connection;
    };
}

Opener reopener(shell::App app, HostChoice choice, std::uint64_t epoch) {
    return [app = std::move(app), choice = std::move(choice),
            epoch](const std::stop_token& stop) -> Result<jump::HostConnection, jump::ConnectFailure> {
        const ConnectOptions options{
            .verifier =
                [](known_hosts::KnownHostsAccess access, ConnectAs connect_as, HostKeyPolicy policy) {
                    return UnattendedVerifier(std::move(access), std::move(connect_as), policy);
                },
            .keepalive_when_off = keepalive_when_off,
            .timeout = 120s,
            .check_logins =
                [](const hosts::DecryptedSshHost& host, const RouteCredentials& logins) {
                    return refuse_security_keys(host, logins, "Connect to it again.");
                },
        };
        return TRY(connect_host(app, epoch, choice, options, stop)).connection;
    };
}

} // namespace velith::ssh::tunnel
