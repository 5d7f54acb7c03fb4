#include "shell/x11.h"

#include <gdk/gdkx.h>

namespace velith::shell {

bool runs_on_x11() {
    return GDK_IS_X11_DISPLAY(gdk_display_get_default());
}

guint32 server_time(GdkWindow* window) {
    return runs_on_x11() ? gdk_x11_get_server_time(window) : GDK_CURRENT_TIME;
}

} // namespace velith::shell
