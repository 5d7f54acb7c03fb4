#pragma once

#include "utils/bytes.h"

#include <cstdint>
#include <functional>
#include <string>

namespace velith::ssh {

// Hooks for other features that follow terminals, by session id. Each feature sets its own at start-up.
struct SessionHooks {
    // These three are called under the session's lock: in the order of the output, and they must be short.
    std::function<void(const std::string& session_id, ByteView output)> feed;
    std::function<void(const std::string& session_id)> closed;
    std::function<void(const std::string& session_id, std::uint32_t columns, std::uint32_t rows)> resized;

    // Called before a session gets what the user's terminal sends: keys, pastes and answers to programs.
    std::function<void(const std::string& session_id, ByteView sent)> typed;

    // Whether the session belongs to an agent, and not to the user.
    std::function<bool(const std::string& session_id)> is_an_agents;

    // Called once the page has heard that the session ended, or that there is no such session. The hook may
    // block.
    std::function<void(const std::string& session_id)> gone;
};

} // namespace velith::ssh
