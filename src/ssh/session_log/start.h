#pragma once

#include "hosts/types.h"
#include "ssh/session_log/registry.h"
#include "ssh/types/connect_input.h"

namespace velith::ssh::session_log {

// A deleter: it closes an unused log in the background, and leaves no empty file.
struct Discard {
    void operator()(OpenLog* opened) const;
};

using NewLog = std::unique_ptr<OpenLog, Discard>;

// Opens the log with a timeout: a folder can hang for minutes, and the terminal must not wait for it.
Result<NewLog, std::string> open_in_time(std::function<Result<OpenLog, std::string>()> job,
                                         std::chrono::steady_clock::duration limit);

struct Started {
    std::optional<SessionLogStatus> status; // nothing when the session isn't to be logged
    // For the session's reader. It lives as long as the session.
    std::move_only_function<bool(ByteView output, bool may_wait)> log;
};

// Begins the log of a session, if the user wants one and the host's team allows it. The epoch is that of the
// account for which the session was opened (see key_manager::StaleOwner). Whatever goes wrong, the terminal
// goes on.
Started start_for_session(const shell::App& app, std::uint64_t epoch, const hosts::DecryptedSshHost& host,
                          const SshConnectInput& input, const std::string& session_id);

} // namespace velith::ssh::session_log
