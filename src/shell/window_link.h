#pragma once

#include "shell/outbox.h"
#include "shell/window.h"

namespace velith::shell {

// What all handles on one window share.
struct WindowLink {
    struct Move {
        Point position; // the newest that was asked for
        bool is_waiting = false;
    };

    std::string label;
    std::shared_ptr<Outbox> outbox;
    Guarded<std::optional<WindowReport>> report{Rank::window_report}; // nothing once the window is gone
    Guarded<Move> move{Rank::window_report};
    PageWindow* window = nullptr; // for the main thread only
};

} // namespace velith::shell
