#pragma once

#include "mcp/http.h"
#include "support/program_end.h"
#include "support/raw_http.h"

namespace velith::mcp {

// On a free port.
struct Served {
    explicit Served(const Handler& handler, const HttpLimits& limits = {}) {
        for (;;) // somebody else may be faster
            if (auto started = serve_http(port = support::free_port(), handler, limits)) {
                listener = std::move(*started);
                return;
            }
    }

    std::uint16_t port = 0;
    tasks::Task listener;
};

} // namespace velith::mcp
