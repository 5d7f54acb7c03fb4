// Another program, into which somebody pastes. Prints a line once it has the keyboard, and what the clipboard
// gives once standard input ends.
#include <cstdio>
#include <gtk/gtk.h>
#include <unistd.h>

int main() {
    gtk_init(nullptr, nullptr);
    auto* window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    g_signal_connect(window, "notify::is-active", G_CALLBACK(+[](GtkWindow*, GParamSpec*, gpointer) {
                         std::puts("active");
                         std::fflush(stdout);
                     }),
                     nullptr);
    g_io_add_watch(
        g_io_channel_unix_new(0), G_IO_HUP,
        [](GIOChannel*, GIOCondition, gpointer) -> gboolean {
            const char* text = gtk_clipboard_wait_for_text(gtk_clipboard_get(GDK_SELECTION_CLIPBOARD));
            std::puts(text ? text : "");
            std::fflush(stdout);
            _exit(0);
        },
        nullptr);
    gtk_widget_show(window);
    gtk_main();
}
