#pragma once

#include "hosts/known_hosts/access.h"
#include "shell/app.h"
#include "ssh/connection_manager/connection_manager.h"
#include "ssh/host_key/judge.h"
#include "ssh/host_key/presented_key.h"
#include "ssh/types/host_choice.h"

namespace velith::ssh {

// Why a key isn't trusted when nobody can be asked about it, with what to do.
std::string refusal_text(const Judgement& judgement, const HostKeyContext& host,
                         std::string_view fingerprint);

// Verifies the keys of the hosts that one connection meets, after each handshake and before any sign-in. It
// reads anew for each host which keys are trusted.
class HostKeyVerifier {
  public:
    using Attempt = ConnectionManager::Attempt;

    // With the attempt of a person who waits for the connection, it asks about the keys that need it, under
    // the attempt's id, and stores those that are trusted. Without one it accepts only keys that need no
    // question, and writes nothing. Where the choice has an identity sign in that hasn't done so before, it
    // is asked whether it may.
    HostKeyVerifier(shell::App app, known_hosts::KnownHostsAccess access, HostChoice choice,
                    HostKeyPolicy policy, const Attempt* attempt = nullptr,
                    std::chrono::seconds timeout = std::chrono::seconds(60))
        : app_(std::move(app)), access_(std::move(access)), choice_(std::move(choice)), policy_(policy),
          attempt_(attempt), timeout_(timeout) {}

    // For the account with that epoch, with its policy. Fails when it is no longer signed in.
    static Result<HostKeyVerifier, std::string> for_connection(const shell::App& app, std::uint64_t epoch,
                                                               HostChoice choice,
                                                               const Attempt* attempt = nullptr);

    // The key that the host's server is expected to show, if it is known.
    std::optional<known_hosts::Pin> known_key(const HostKeyContext& host) const;

    // An error is the text for the user.
    Result<void, std::string> operator()(const HostKeyContext& host, const std::string& key_line,
                                         const std::stop_token& stop) const;

  private:
    struct Case; // one host with its key

    Result<void, std::string> ask(const Case& presented, const Judgement& judgement) const;
    Result<void, std::string> remember(const Case& presented, const Judgement& judgement) const;
    Result<void, std::string> put_in_record(const Case& presented, const Judgement& judgement) const;

    mutable shell::App app_; // a handle: events are no change of the verifier
    known_hosts::KnownHostsAccess access_;
    HostChoice choice_;
    HostKeyPolicy policy_;
    const Attempt* attempt_;
    std::chrono::seconds timeout_;
};

} // namespace velith::ssh
