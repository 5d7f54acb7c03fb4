#pragma once

#include "utils/bytes.h"

#include <cstdint>
#include <functional>
#include <string>

namespace velith::ssh {

// Hooks for other features that follow terminals, by session id. Each feature sets its own at start-up.
struct SessionHooks {
    // Under the session's lock: short, and in the order of the output.
    std::function<void(const std::string& session_id, ByteView output)> feed;
    std::function<void(const std::string& session_id)> closed;
    std::function<void(const std::string& session_id, std::uint32_t columns, std::uint32_t rows)> resized;

    // Once the page has heard of the end, or was told that there is no such session. It may wait.
    std::function<void(const std::string& session_id)> gone;
};

} // namespace velith::ssh
