#pragma once

#include "ssh/jump/chain.h"
#include "ssh/types/login.h"

namespace velith::ssh::jump {

// A connection to a host and the jump hosts under it. Dropping it closes what is still open in the
// background, the host first.
struct HostConnection {
    std::shared_ptr<SshConnection> host;
    JumpChain jump_hosts;
    HostKeyContext key_context; // with which the host's key was judged

    HostConnection() = default;
    HostConnection(HostConnection&&) noexcept = default;

    ~HostConnection() {
        if (host)
            close_in_background(std::move(host), std::move(jump_hosts));
    }
};

} // namespace velith::ssh::jump
