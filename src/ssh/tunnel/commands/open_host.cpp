#include "ssh/tunnel/commands/open_host.h"

#include "hosts/manager.h"

namespace velith::ssh::tunnel {

namespace {

OpenedHost opened(ConnectedHost connected) {
    return {std::move(connected.connection), std::move(connected.destination)};
}

// A login that was chosen for a host serves until that host's own login changes, as when somebody stores
// there what they had typed. From then on that one serves.
HostChoice without_former_logins(hosts::HostManager& hosts, HostChoice choice) {
    std::erase_if(choice.loginDigests.value, [&](const auto& chosen) {
        const auto& [id, digest] = chosen;
        const auto* host = hosts.find(id);
        if (!host || host->login_digest() == digest)
            return false;
        choice.jumpOverrideIdentityIds.value.erase(id);
        if (id == choice.hostEntryId)
            choice.overrideIdentityId.reset();
        return true;
    });
    return choice;
}

} // namespace

Opener open_interactive(shell::App app, std::string connection_id, HostChoice choice, std::uint64_t epoch,
                        std::optional<Destination> expected) {
    return [app = std::move(app), id = std::move(connection_id), choice = std::move(choice), epoch,
            expected = std::move(expected)](
               const std::stop_token& stop) -> Result<OpenedHost, jump::ConnectFailure> {
        auto attempt = app.state<ConnectionManager>()->register_connection(id);
        const std::stop_callback on_stop(stop, [&] { attempt.cancel(); });
        const ConnectOptions options{
            .attempt = &attempt,
            .report = jump::ProgressReporter(app, id),
            .security_key_prompts = SecurityKeyPrompts{app, id},
            // Nobody watches a forward, so only keepalives show that its connection is dead.
            .keepalive_when_off = {std::chrono::seconds(30)},
            .expected = expected,
        };
        auto connected = connect_host(app, epoch, choice, options, attempt.stop_token());
        if (!attempt.complete())
            return Fail(jump::ConnectFailure{"Connection cancelled", true});
        return opened(TRY(std::move(connected)));
    };
}

Reopener reopener(shell::App app, HostChoice choice, std::uint64_t epoch) {
    return [app = std::move(app), choice = std::move(choice),
            epoch](const Destination& lost,
                   const std::stop_token& stop) -> Result<OpenedHost, jump::ConnectFailure> {
        auto options = unattended_options("Connect to it again.");
        options.expected = lost;
        const auto now = without_former_logins(*app.state<hosts::HostManagerState>()->lock(), choice);
        return opened(TRY(connect_host(app, epoch, now, options, stop)));
    };
}

} // namespace velith::ssh::tunnel
