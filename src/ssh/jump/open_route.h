#pragma once

#include "ssh/auth/sign_in.h"
#include "ssh/host_key/verifier.h"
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

// Tells the pages how a connection gets on that a person has asked for.
class ProgressReporter {
  public:
    ProgressReporter(shell::App app, std::string connection_id)
        : app_(std::move(app)), connection_id_(std::move(connection_id)) {}

    void reached(const HostKeyContext& host, JumpStage stage) const;
    // Tells of a host that took the password in place of the login's key. Otherwise the person would believe
    // that the key works.
    void signed_in(const HostKeyContext& host, const Login& login, const SignedIn& how) const;

  private:
    shell::App app_;
    std::string connection_id_;
};

// What is the same for all hosts of a route.
struct RouteOptions {
    vault::VaultManagerState& vault;
    HostKeyVerifier verify;
    std::optional<ProgressReporter> report = {}; // not for connections that the program makes by itself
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

// Signs in to the host that the route has reached last.
Result<void, SignInError> sign_in(const RouteOptions& options, OpenedRoute& route, const Login& login,
                                  const std::stop_token& stop);

} // namespace velith::ssh::jump
