#pragma once

#include "ssh/connection/connection.h"

#include <memory>
#include <vector>

namespace velith::ssh {

// The signed-in jump hosts that a connection runs through, the first hop first; none when its host is reached
// directly. They have to live for as long as that connection does.
struct JumpChain {
    std::vector<std::shared_ptr<SshConnection>> hops;

    // Says goodbye to each, the last hop first: it is reached through those before it.
    void close();
};

} // namespace velith::ssh
