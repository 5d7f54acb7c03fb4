#pragma once

#include "ui/drag/drags.h"

// However a drag ends, its tab stands in a window that people can see afterwards. Whoever calls these
// functions holds Drags::turn.
namespace velith::ui::drag {

// Ends the drag where the button was released.
void handle_drag_end(Drags& drags, Point pointer);
// The tab stays in the window that carries it.
void cancel_drag(Drags& drags);

} // namespace velith::ui::drag
