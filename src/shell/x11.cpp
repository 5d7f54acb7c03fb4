/*
 * Answers questions about time and virtual desktops that need the X server. The functions offered
 * here check for X11 first and otherwise fall back: to GDK's current time, to a window that counts
 * as shown, or to no watching. Both desktop numbers are window properties, and the same two
 * properties trigger the callback when they change.
 */
#include "shell/x11.h"

#include "shell/glib.h"

#include <cstring>
#include <gdk/gdkx.h>
#include <optional>

namespace velith::shell {

bool runs_on_x11() {
    return GDK_IS_X11_DISPLAY(gdk_display_get_default());
}

guint32 server_time(GdkWindow* window) {
    // The X11 call waits for a property change event, so the window's event mask must include
    // those.
    return runs_on_x11() ? gdk_x11_get_server_time(window) : GDK_CURRENT_TIME;
}

static constexpr auto shown_desktop = "_NET_CURRENT_DESKTOP";
static constexpr auto desktop_of_window = "_NET_WM_DESKTOP";

static std::optional<std::uint32_t> read_number(GdkWindow* window, const char* property) {
    guchar* data = nullptr;
    gint size = 0;
    const bool is_there = gdk_property_get(window, gdk_atom_intern_static_string(property), GDK_NONE, 0,
                                           sizeof(std::uint32_t), FALSE, nullptr, nullptr, &size, &data);
    const GlibOwned<guchar> owned(data);
    gulong number = 0; // Xlib hands out a 32-bit number as a long
    // A long has 8 bytes on 64-bit Linux, so one number arrives with size 8 although 4 bytes were
    // requested.
    if (!is_there || size != sizeof number)
        return std::nullopt;
    std::memcpy(&number, data, sizeof number);
    return static_cast<std::uint32_t>(number);
}

bool is_on_shown_desktop(GdkWindow* window) {
    if (!runs_on_x11())
        return true;
    constexpr std::uint32_t all = 0xFFFFFFFF;
    const auto shown = read_number(gdk_get_default_root_window(), shown_desktop);
    const auto own = read_number(window, desktop_of_window);
    // An unknown number counts as shown. With desktop 1 shown, a window on 3 gives false and one
    // on all desktops gives true.
    return !shown || !own || own == all || own == shown;
}

void watch_desktops(std::function<void()> changed) {
    if (!runs_on_x11())
        return;
    auto* root = gdk_get_default_root_window();
    // Setting the mask replaces it, so the events already selected are kept.
    gdk_window_set_events(root,
                          static_cast<GdkEventMask>(gdk_window_get_events(root) | GDK_PROPERTY_CHANGE_MASK));
    const auto filter = [](GdkXEvent* event, GdkEvent*, gpointer changed) {
        const auto& property = static_cast<XEvent*>(event)->xproperty;
        if (property.type == PropertyNotify &&
            (property.atom == gdk_x11_get_xatom_by_name(shown_desktop) ||
             property.atom == gdk_x11_get_xatom_by_name(desktop_of_window)))
            (*static_cast<std::function<void()>*>(changed))();
        return GDK_FILTER_CONTINUE;
    };
    // Without a window, the filter gets the events of all windows.
    gdk_window_add_filter(nullptr, filter, new std::function(std::move(changed)));
}

} // namespace velith::shell
