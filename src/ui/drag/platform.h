#pragma once

#include "shell/window.h"

#include <memory>

namespace velith::ui::drag {

// The pointer anywhere on the screen. A page hears of the pointer only while that is over the page's window,
// or when its button was pressed there. Each object is for one thread.
class Pointer {
  public:
    virtual ~Pointer() = default;

    // In physical pixels; 0, 0 when nobody knows.
    virtual shell::Point get_global_cursor_position() = 0;
    virtual bool is_left_mouse_button_down() = 0;
};

// Asks the X server, over a connection of its own.
std::unique_ptr<Pointer> platform_pointer();

} // namespace velith::ui::drag
