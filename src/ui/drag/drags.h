#pragma once

#include "ui/desktop.h"
#include "ui/drag/hit_test.h"
#include "ui/drag/platform.h"
#include "ui/session/manager.h"
#include "utils/clock.h"
#include "utils/guarded.h"

#include <functional>
#include <variant>

namespace velith::ui::drag {

// What the commands of a drag and its poll task work on.
struct Drags {
    Guarded<session::SessionManager>& model;
    Desktop& desktop;
    std::function<std::unique_ptr<Pointer>()> make_pointer = platform_pointer;
    const Clock& clock = system_time();
    std::chrono::milliseconds poll_interval{4};

    // Held through each step of a drag: its start, one reading of the pointer, its end. Without it a reading
    // could hide or build a window just after a cancel has shown it. The main thread never takes this lock,
    // so whoever holds it may wait for the main thread to build a window.
    Guarded<std::monostate> turn{Rank::drag_turn};
    Guarded<DragCoordinator> coordinator{Rank::drag_coordinator};

    // The labels of the windows that people can see and whose place on the screen is known.
    std::vector<std::string> shown_labels() const;
    DropReading read_at(Point pointer);
};

} // namespace velith::ui::drag
