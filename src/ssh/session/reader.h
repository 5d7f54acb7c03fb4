#pragma once

#include "ssh/session/session.h"

#include <functional>

namespace velith::ssh {

// Takes a session's output for its log file. It waits for a slow disk only if it may, and answers false when
// it takes no more. Dropping it ends the file.
using SessionLog = std::move_only_function<bool(ByteView output, bool may_wait)>;

// Shows a session's output until it ends, and tells how it did.
SessionEnd read_output(SshSession& session, SessionLog log);

} // namespace velith::ssh
