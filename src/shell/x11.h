#pragma once

#include <gdk/gdk.h>

// What GDK offers under X11 only. Its header for that brings Xlib's macros, so one file includes it.
namespace velith::shell {

bool runs_on_x11();

// GDK_CURRENT_TIME where there is no X server.
guint32 server_time(GdkWindow* window);

} // namespace velith::shell
