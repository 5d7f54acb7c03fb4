/*
 * Closes the chain's sessions and then drops its references to them.
 */
#include "ssh/connection/jump_chain.h"

#include "utils/log.h"

#include <ranges>

namespace velith::ssh {

void JumpChain::close() {
    if (hops.empty())
        return;
    log::info("[SSH] Closing {} jump host session(s)", hops.size());
    for (const auto& hop : std::views::reverse(hops))
        hop->close();
    // A second close() then finds nothing to do.
    hops.clear();
}

} // namespace velith::ssh
