#pragma once

#include "agents/tools/mandate.h"

namespace velith::agents::tools {

// A file session on the target, as the account that signed in or as root, with the permit to use it.
struct FileTarget {
    Connections::Connection connection;
    SharedSftp sftp;
    AgentConnection::Permit permit;

    // If sudo needs a password to work as root, the user is asked for it, three times at most, and `kind`
    // tells them what it is for.
    static Result<FileTarget, std::string> open(const Mandate& mandate, ActivityKind kind);
};

} // namespace velith::agents::tools
