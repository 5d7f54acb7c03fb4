#pragma once

#include "ui/drag/actions.h"

namespace velith::ui::drag {

// Follows the pointer until its button is released or the drag has ended otherwise. Nobody joins the task.
// `scale` is the number of physical pixels in a logical one.
void spawn_poll_thread(Drags& drags, double scale);

// One reading of the pointer, in logical pixels. The caller holds Drags::turn.
void follow_pointer(Drags& drags, Point pointer, bool is_button_down, TickState& memory);

} // namespace velith::ui::drag
