#pragma once

#include <functional>
#include <gdk/gdk.h>

// What GDK offers under X11 only. GDK's header for that brings Xlib's macros, so only x11.cpp includes it.
namespace velith::shell {

bool runs_on_x11();

// The X server's present time, or GDK_CURRENT_TIME where there is no X server.
guint32 server_time(GdkWindow* window);

// False for a window on another virtual desktop. Such a window has a place on the screen too, and many window
// managers leave it mapped.
bool is_on_shown_desktop(GdkWindow* window);

// From now on runs the function whenever another virtual desktop shows or a window has gone to another one.
void watch_desktops(std::function<void()> changed);

} // namespace velith::shell
