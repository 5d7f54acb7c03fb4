#pragma once

#include "ui/drag/drags.h"

// Carries out what the coordinator answers. Whoever calls these functions holds Drags::turn.
namespace velith::ui::drag {

// What was last done to the windows, so that nothing is repeated while the pointer rests.
struct TickState {
    std::optional<Point> last_move;
    std::optional<DragGhostUpdatePayload> last_ghost_update;
    std::optional<DragPanePayload> last_pane_update;
    std::optional<Instant> move_since; // the first move of a floating window that doesn't show yet
};

void execute_action(Drags& drags, const DragAction& action, TickState& memory);

void focus_window(Desktop& desktop, const std::string& label);
void emit_ghost_exit(Desktop& desktop, const std::string& label);
void emit_pane_exit(Desktop& desktop, const std::string& label, bool dropped = false,
                    std::optional<std::string> tab_id = {});

} // namespace velith::ui::drag
