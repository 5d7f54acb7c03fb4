#pragma once

#include "ui/drag/coordinator.h"

#include <vector>

namespace velith::ui::drag {

// What lies under the pointer.
struct DropReading {
    std::optional<session::DropTarget> target;
    Point corner; // of the target's window
    std::optional<PaneHover> hover;
};

// `shown` are the labels of the windows that people can see. The function itself leaves out those that can't
// take the dragged tab: the one that carries it, and those that keep editors and other tabs apart.
DropReading compute_drop_target(const session::SessionState& state, DragCoordinator& coordinator,
                                const std::vector<std::string>& shown, Point pointer, Instant now);

} // namespace velith::ui::drag
