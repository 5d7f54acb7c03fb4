#pragma once

#include "ssh/connect/route_credentials.h"
#include "ssh/types/destination.h"

// ssh/connect leads from a host of the vault to a signed-in connection: it looks up the route and the
// credentials. The protocol itself is in ssh/connection, and ssh/connection_manager lists the attempts that
// are under way.
namespace velith::ssh {

// What differs between the callers: terminals, forwards, agents.
struct ConnectOptions {
    // Of the person who waits for the connection: see HostKeyVerifier.
    const ConnectionManager::Attempt* attempt = nullptr;
    std::optional<jump::ProgressReporter> report = {};
    std::optional<DecryptionListener> listener = {};
    std::optional<SecurityKeyPrompts> security_key_prompts = {};
    // Used when the user has turned keepalives off, by callers that must notice a dead connection.
    Keepalive keepalive_when_off = {};
    // Limits the whole connect, for callers without a user who could cancel it.
    std::optional<std::chrono::milliseconds> timeout = {};
    // For callers where nobody can touch a security key: a route that needs one is refused with this text,
    // before anything connects.
    std::optional<std::string> advice_for_touch = {};
    bool tells_causes = false; // whether the failure text says why a sign-in was refused
    // The destination that somebody has allowed, or has chosen a login for. If the records lead elsewhere by
    // now, nothing connects.
    std::optional<Destination> expected = {};
    std::optional<known_hosts::Place> former_place = {}; // see HostKeyContext
};

// For connections that are made without the user.
ConnectOptions unattended_options(std::string advice_for_touch);

struct ConnectedHost {
    jump::HostConnection connection; // signed in
    jump::RouteNames names;
    hosts::DecryptedSshHost host;
    std::string username;
    std::vector<std::string> team_ids; // of the host and its jump hosts
    Destination destination;
};

// The destination that the loaded records now give for the host. Nothing if the host isn't loaded, or its
// jump hosts make no valid route.
std::optional<Destination> find_destination(const shell::App& app, const std::string& host_id);

// Connects to a host of the vault and signs in there, for the account with that epoch (see
// key_manager::StaleOwner). Each call reads the host's record anew. It ends soon when the token is asked to
// stop.
Result<ConnectedHost, jump::ConnectFailure> connect_host(const shell::App& app, std::uint64_t epoch,
                                                         const HostChoice& choice,
                                                         const ConnectOptions& options,
                                                         const std::stop_token& stop);

} // namespace velith::ssh
