#pragma once

#include "ssh/auth/sign_in.h"
#include "ssh/jump/host_connection.h"
#include "ssh/jump/names.h"
#include "ssh/keepalive/keepalive.h"

#include <span>

namespace velith::ssh::jump {

// One jump host of a route.
struct Hop {
    Login login;
    HostKeyContext context;
};

using ProgressReporter = std::function<void(const HostKeyContext& host, JumpStage stage)>;

// Sends the steps to the pages, under the attempt's connection id.
ProgressReporter jump_progress_reporter(shell::App app, std::string connection_id);

// What is the same for all hosts of a route.
struct RouteOptions {
    vault::VaultManagerState& vault;
    HostKeyVerifier verify;
    ProgressReporter report = {};
    std::optional<DecryptionListener> listener = {};
    std::optional<SecurityKeyPrompts> security_key_prompts = {};
    Keepalive keepalive = {};
    // The timeout for reaching a host, and again for its handshake.
    std::chrono::milliseconds timeout = std::chrono::seconds(30);
};

// The text is for the user. It doesn't tell whether the attempt was cancelled: callers check their own token.
struct ConnectFailure {
    std::string text;
    bool needs_user = false; // to trust a key, or to change a login or a route: a retry won't help
};

// Private keys that had to be parsed, by the ids of their vault entries.
using ParsedKeys = std::vector<std::pair<std::string, keys::ParsedKey>>;

struct OpenedRoute {
    HostConnection connection; // the host's key is trusted, but nobody has signed in yet
    RouteNames names;
    ParsedKeys parsed_keys; // of the jump hosts
};

// Goes through the jump hosts to the target. A failure names the host where it ended, and leaves nothing
// open.
Result<OpenedRoute, ConnectFailure> open_route(const RouteOptions& options, std::span<const Hop> hops,
                                               const HostKeyContext& target, const std::string& target_user,
                                               const std::stop_token& stop);

} // namespace velith::ssh::jump
