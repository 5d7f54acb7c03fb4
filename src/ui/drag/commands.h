#pragma once

#include "shell/commands.h"
#include "ui/drag/drags.h"
#include "ui/spare.h"

namespace velith::ui::drag {

// A page has begun to drag one of its tabs. If its window has no other tab, the whole window is dragged.
Result<void, std::string> drag_start(Drags& drags, const std::string& tab_id,
                                     const std::optional<std::string>& window_id, double cursor_x,
                                     double cursor_y, double grab_offset, bool allow_mixed_tabs,
                                     bool is_single_tab_window, std::optional<double> tab_offset_x,
                                     std::optional<double> tab_offset_y);
// The tab has left its window and gets one of its own, which follows the pointer. Answers that window's id.
Result<std::string, std::string> drag_detach_tab(Drags& drags, SpareWindow& spare,
                                                 const session::DetachTabInput& input);
Result<void, std::string> drag_cancel(Drags& drags);

void register_commands(shell::Commands& commands);

} // namespace velith::ui::drag
