/*
 * Reads the pointer's position and the left button from the X server. The connection is opened by
 * the first query and kept for the object's lifetime. Where X can't be asked, both calls log a
 * warning and answer with 0, 0 or false, which a caller can't tell from a real reading.
 */
#include "ui/drag/platform.h"

#include "utils/log.h"

#include <cstdlib>

// Last, because it defines None, Bool, Status and Success as macros.
#include <X11/Xlib.h>

namespace velith::ui::drag {

namespace {

// With both variables set, the X server is still asked.
bool is_session_without_x() {
    return std::getenv("WAYLAND_DISPLAY") && !std::getenv("DISPLAY");
}

class X11Pointer : public Pointer {
  public:
    shell::Point get_global_cursor_position() override {
        if (!is_session_without_x())
            return query().position;
        log::warn("[drag::platform] Running under Wayland — global cursor position is unavailable. Returning "
                  "(0, 0).");
        return {};
    }

    bool is_left_mouse_button_down() override {
        if (!is_session_without_x())
            return query().buttons & Button1Mask;
        log::warn(
            "[drag::platform] Running under Wayland — mouse button state is unavailable. Returning false.");
        return false;
    }

  private:
    struct Reading {
        shell::Point position;
        unsigned buttons = 0;
    };

    // Position and button come from separate queries, so the pointer may move between the two.
    Reading query() {
        // A failed attempt leaves this null, so the next query tries again.
        if (!display_)
            display_.reset(XOpenDisplay(nullptr));
        if (!display_) {
            log::warn(
                "[drag::platform] XOpenDisplay returned null — is DISPLAY set? Falling back to (0, 0) / "
                "false.");
            return {};
        }
        ::Window root = 0, child = 0;
        int x = 0, y = 0, child_x = 0, child_y = 0;
        unsigned buttons = 0;
        XQueryPointer(display_.get(), XDefaultRootWindow(display_.get()), &root, &child, &x, &y, &child_x,
                      &child_y, &buttons);
        return {{static_cast<double>(x), static_cast<double>(y)}, buttons};
    }

    // The deleter runs only for a connection that was opened.
    std::unique_ptr<Display, int (*)(Display*)> display_{nullptr, XCloseDisplay};
};

} // namespace

std::unique_ptr<Pointer> platform_pointer() {
    return std::make_unique<X11Pointer>();
}

} // namespace velith::ui::drag
