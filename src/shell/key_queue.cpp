#include "shell/key_queue.h"

#include <utility>

namespace velith::shell {

void KeyQueue::replay(GtkWindow* window) {
    GdkWindow* place = gtk_widget_get_window(GTK_WIDGET(window));
    for (const auto& key : std::exchange(keys_, {})) {
        g_set_object(&key->key.window, place);
        gtk_widget_event(GTK_WIDGET(window), key.get());
    }
}

} // namespace velith::shell
