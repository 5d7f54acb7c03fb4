/*
 * Gives an undecorated GTK window edges to resize it by, an outline and a way to be dragged, all
 * from events of its view. A press on an edge starts a resize and is kept from the page; another
 * primary press is remembered and passed on. If dragging is then allowed while that press is held,
 * motion beyond GTK's threshold starts the move. The remembered press also supplies the data for a
 * release that is made by hand.
 */
#include "shell/window_frame.h"

#include "shell/signals.h"

namespace velith::shell {

// Width of the strip along each side of the view that counts as an edge.
static constexpr double edge_width = 6;

struct Edge {
    GdkWindowEdge edge;
    // Null only for the middle of the table, which is how a place inside the window is recognised.
    const char* cursor;
};

// Which edge is under the pointer: by top, middle and bottom, then by left, middle and right.
static constexpr Edge edges[3][3] = {
    {{GDK_WINDOW_EDGE_NORTH_WEST, "nw-resize"},
     {GDK_WINDOW_EDGE_NORTH, "n-resize"},
     {GDK_WINDOW_EDGE_NORTH_EAST, "ne-resize"}},
    {{GDK_WINDOW_EDGE_WEST, "w-resize"}, {}, {GDK_WINDOW_EDGE_EAST, "e-resize"}},
    {{GDK_WINDOW_EDGE_SOUTH_WEST, "sw-resize"},
     {GDK_WINDOW_EDGE_SOUTH, "s-resize"},
     {GDK_WINDOW_EDGE_SOUTH_EAST, "se-resize"}},
};

WindowFrame::WindowFrame(GtkWindow* window, GtkWidget* view) : window_(window), view_(view) {
    // A handler that returns TRUE stops the event there; FALSE lets it go on to the page.
    on(view, "button-press-event", [this](GdkEvent* event) -> gboolean { return press(event->button); });
    on(view, "button-release-event", [this](GdkEvent*) -> gboolean {
        press_.reset();
        may_move_ = false;
        return FALSE;
    });
    on(view, "motion-notify-event", [this](GdkEvent* event) -> gboolean { return motion(event->motion); });
    on(view, "leave-notify-event", [this](GdkEvent*) -> gboolean {
        show_edge({});
        return FALSE;
    });
    // Connected after the default handler, so that the line lies on top of what the view has
    // drawn.
    g_signal_connect_after(view, "draw", G_CALLBACK(+[](GtkWidget*, cairo_t* cairo, WindowFrame* frame) {
                               frame->draw_outline(cairo);
                               return FALSE;
                           }),
                           this);
}

void WindowFrame::release_button() {
    if (!press_)
        return;
    GdkEvent* release = gdk_event_new(GDK_BUTTON_RELEASE);
    // The copy takes over the position and time of the press; the fields that can't be shared or
    // don't suit a release are replaced below.
    release->button = *press_;
    release->button.type = GDK_BUTTON_RELEASE;
    // Freeing the event drops a reference to its window, so the event needs one of its own.
    release->button.window = GDK_WINDOW(g_object_ref(gtk_widget_get_window(view_)));
    release->button.axes = nullptr; // the copied ones were freed with the press
    // The state of a release describes the moment before it, when the button was still down.
    release->button.state |= GDK_BUTTON1_MASK;
    GdkDevice* pointer = gdk_seat_get_pointer(gdk_display_get_default_seat(gtk_widget_get_display(view_)));
    gdk_event_set_device(release, pointer);
    gdk_event_set_source_device(release, pointer);
    // This also runs the release handler above, which forgets the press and ends the permission to
    // move.
    gtk_widget_event(view_, release);
    gdk_event_free(release);
}

bool WindowFrame::has_edges() const {
    constexpr int fixed = GDK_WINDOW_STATE_MAXIMIZED | GDK_WINDOW_STATE_FULLSCREEN;
    return !gtk_window_get_decorated(window_) &&
           !(gdk_window_get_state(gtk_widget_get_window(GTK_WIDGET(window_))) & fixed);
}

// Without a line around them, two windows of the same colour that overlap look like one.
void WindowFrame::draw_outline(cairo_t* cairo) const {
    if (!has_edges())
        return;
    cairo_set_source_rgba(cairo, 0.5, 0.5, 0.5, 0.5); // can be seen on dark and light themes
    cairo_set_line_width(cairo, 1);
    // A line of width 1 centred on 0.5 fills exactly the first pixel. At a width of 800 the right
    // side lies at 799.5 and fills the last one.
    cairo_rectangle(cairo, 0.5, 0.5, gtk_widget_get_allocated_width(view_) - 1,
                    gtk_widget_get_allocated_height(view_) - 1);
    cairo_stroke(cairo);
}

const Edge* WindowFrame::edge_at(double x, double y) const {
    if (!has_edges() || !gtk_window_get_resizable(window_))
        return nullptr;
    // With a length of 800, places below 6 give 0, those from 794 on give 2, and the rest 1.
    auto third = [](double place, double length) {
        return place < edge_width ? 0 : place >= length - edge_width ? 2 : 1;
    };
    const Edge& edge = edges[third(y, gtk_widget_get_allocated_height(view_))]
                            [third(x, gtk_widget_get_allocated_width(view_))];
    return edge.cursor ? &edge : nullptr;
}

bool WindowFrame::press(const GdkEventButton& event) {
    if (event.button != GDK_BUTTON_PRIMARY)
        return false;
    if (const Edge* edge = edge_at(event.x, event.y)) {
        // A double click also sends a press of another type. It is swallowed here too, but starts
        // no second resize.
        if (event.type == GDK_BUTTON_PRESS)
            gtk_window_begin_resize_drag(window_, edge->edge, static_cast<int>(event.button),
                                         static_cast<int>(event.x_root), static_cast<int>(event.y_root),
                                         event.time);
        return true;
    }
    press_ = event;
    return false;
}

bool WindowFrame::motion(const GdkEventMotion& event) {
    // Motion without the button shows that the press is over, even if its release never reached
    // the view.
    if (!(event.state & GDK_BUTTON1_MASK)) {
        press_.reset();
        const Edge* edge = edge_at(event.x, event.y);
        show_edge(edge);
        return edge;
    }
    if (!may_move_ || !press_ ||
        !gtk_drag_check_threshold(view_, static_cast<int>(press_->x), static_cast<int>(press_->y),
                                  static_cast<int>(event.x), static_cast<int>(event.y)))
        return false;
    // The move starts from where and when the button went down, not from the present motion, so
    // the distance up to the threshold isn't lost.
    gtk_window_begin_move_drag(window_, static_cast<int>(press_->button), static_cast<int>(press_->x_root),
                               static_cast<int>(press_->y_root), press_->time);
    press_.reset();
    may_move_ = false;
    return true;
}

// The page sets the pointer's look only when it sees the pointer move, which it doesn't on an edge.
void WindowFrame::show_edge(const Edge* edge) {
    // Inside the page both are null, so repeated motion leaves the cursor that the page has set
    // alone.
    if (edge == shown_edge_)
        return;
    shown_edge_ = edge;
    GdkWindow* window = gtk_widget_get_window(view_);
    GdkCursor* cursor =
        edge ? gdk_cursor_new_from_name(gdk_window_get_display(window), edge->cursor) : nullptr;
    gdk_window_set_cursor(window, cursor);
    // The GDK window holds its own reference to the cursor.
    if (cursor)
        g_object_unref(cursor);
}

} // namespace velith::shell
