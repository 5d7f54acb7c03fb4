#pragma once

#include "ssh/connect/route_credentials.h"
#include "ssh/host_key/unattended_verifier.h"

namespace velith::ssh {

// What differs between those who connect: terminals, forwards, agents.
struct ConnectManner {
    // What the keys are verified with is that of the account and the choice.
    std::function<HostKeyVerifier(known_hosts::KnownHostsAccess, ConnectAs, HostKeyPolicy)> verifier;
    jump::ProgressReporter report = {};
    std::optional<DecryptionListener> listener = {};
    Keepalive keepalive_when_off = {}; // for what must notice a dead line, whatever the setting says
    std::optional<std::chrono::milliseconds> patience = {}; // in all, where nobody is there to cancel it
};

struct ConnectedHost {
    jump::HostConnection connection; // signed in
    jump::RouteNames names;
    hosts::DecryptedSshHost host;
};

// Connects to a host of the vault for the account of that epoch, and signs in there. Everything is looked up
// anew: an edited host counts from the next time on. It ends soon when the token is asked to stop.
Result<ConnectedHost, jump::ConnectFailure> connect_host(const shell::App& app, std::uint64_t epoch,
                                                         const HostChoice& choice,
                                                         const ConnectManner& manner,
                                                         const std::stop_token& stop);

} // namespace velith::ssh
