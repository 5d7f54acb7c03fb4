#pragma once

#include <gtk/gtk.h>
#include <memory>

namespace velith::shell {

struct EventFree {
    void operator()(GdkEvent* event) const { gdk_event_free(event); }
};

// An event that the desktop has sent and that no page has got yet.
using KeptEvent = std::unique_ptr<GdkEvent, EventFree>;

inline KeptEvent keep(const GdkEvent* event) {
    return KeptEvent(gdk_event_copy(event));
}

// Gives the event to that widget, as if it happened there now.
inline void replay(const KeptEvent& event, GtkWidget* widget) {
    g_set_object(&event->any.window, gtk_widget_get_window(widget));
    gtk_widget_event(widget, event.get());
}

} // namespace velith::shell
