#include "shell/main_loop.h"

#include <glib.h>
#include <unistd.h>

namespace velith::shell {

void post_to_main(std::function<void()> work) {
    // Not g_main_context_invoke: as long as the main loop doesn't run, that one works on the caller's thread.
    GSource* source = g_idle_source_new();
    g_source_set_priority(source, G_PRIORITY_DEFAULT);
    g_source_set_callback(
        source,
        [](gpointer work) -> gboolean {
            (*static_cast<std::function<void()>*>(work))();
            return G_SOURCE_REMOVE;
        },
        new std::function<void()>(std::move(work)),
        [](gpointer work) { delete static_cast<std::function<void()>*>(work); });
    g_source_attach(source, nullptr);
    g_source_unref(source);
}

bool on_main_thread() {
    return gettid() == getpid();
}

} // namespace velith::shell
