// A small window full of one file or link, to be dragged elsewhere: drag_source PATH|URL X Y. Prints a line
// once it is there, and another one whenever the pointer begins to promise that a drop is "taken" or
// "refused".
#include <cstdio>
#include <cstdlib>
#include <gtk/gtk.h>

int main(int, char** arguments) {
    gtk_init(nullptr, nullptr);
    auto* window = gtk_window_new(GTK_WINDOW_POPUP);
    gtk_window_move(GTK_WINDOW(window), std::atoi(arguments[2]), std::atoi(arguments[3]));
    gtk_widget_set_size_request(window, 60, 60);
    gtk_widget_add_events(window, GDK_BUTTON_PRESS_MASK | GDK_BUTTON_RELEASE_MASK | GDK_POINTER_MOTION_MASK);
    GtkTargetEntry target{const_cast<char*>("text/uri-list"), 0, 0};
    gtk_drag_source_set(window, GDK_BUTTON1_MASK, &target, 1, GDK_ACTION_COPY);
    const bool is_file = arguments[1][0] == '/';
    static char* uris[] = {is_file ? g_filename_to_uri(arguments[1], nullptr, nullptr) : arguments[1],
                           nullptr};
    g_signal_connect(window, "drag-data-get",
                     G_CALLBACK(+[](GtkWidget*, GdkDragContext*, GtkSelectionData* data, guint, guint,
                                    gpointer) { gtk_selection_data_set_uris(data, uris); }),
                     nullptr);
    g_signal_connect(window, "drag-begin", G_CALLBACK(+[](GtkWidget*, GdkDragContext* drag, gpointer) {
                         g_signal_connect(drag, "action-changed",
                                          G_CALLBACK(+[](GdkDragContext*, GdkDragAction action, gpointer) {
                                              std::puts(action ? "taken" : "refused");
                                              std::fflush(stdout);
                                          }),
                                          nullptr);
                     }),
                     nullptr);
    g_signal_connect(window, "drag-end", G_CALLBACK(gtk_main_quit), nullptr);
    g_signal_connect(window, "map-event", G_CALLBACK(+[](GtkWidget*, GdkEvent*, gpointer) {
                         std::puts("shown");
                         std::fflush(stdout);
                         return FALSE;
                     }),
                     nullptr);
    gtk_widget_show(window);
    gtk_main();
}
