// Where a window stands, how large it is, and whether it shows.
#include "shell/page_window.h"
#include "shell/program.h"
#include "shell/x11.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace velith::shell {

static Point position_of(GtkWindow* window) {
    int x = 0, y = 0;
    gtk_window_get_position(window, &x, &y);
    return {static_cast<double>(x), static_cast<double>(y)};
}

static GdkRectangle room_on(GdkMonitor* screen) {
    GdkRectangle room;
    gdk_monitor_get_workarea(screen, &room);
    return room;
}

// The room on the screen at that place. For a window without a place the desktop chooses a screen, so this
// gives the least room that any screen has.
static GdkRectangle free_room(const std::optional<Point>& place) {
    auto* display = gdk_display_get_default();
    if (place)
        return room_on(gdk_display_get_monitor_at_point(display, static_cast<int>(std::lround(place->x)),
                                                        static_cast<int>(std::lround(place->y))));
    GdkRectangle least = room_on(gdk_display_get_monitor(display, 0));
    for (int i = 1; i < gdk_display_get_n_monitors(display); ++i) {
        const auto room = room_on(gdk_display_get_monitor(display, i));
        least.width = std::min(least.width, room.width);
        least.height = std::min(least.height, room.height);
    }
    return least;
}

static bool is_free(int x, int y) {
    auto* display = gdk_display_get_default();
    for (int i = 0; i < gdk_display_get_n_monitors(display); ++i) {
        const auto room = room_on(gdk_display_get_monitor(display, i));
        if (room.x <= x && x < room.x + room.width && room.y <= y && y < room.y + room.height)
            return true;
    }
    return false;
}

// Moves a window's place onto a screen: the screens can be others than last time, and a button beyond their
// edge can't be pressed. A window that lies across several screens stays so.
static WindowPlace fitted(WindowPlace place) {
    const int right = place.x + place.width - 1, bottom = place.y + place.height - 1;
    if (is_free(place.x, place.y) && is_free(right, place.y) && is_free(place.x, bottom) &&
        is_free(right, bottom))
        return place;
    const auto room = free_room(Point{static_cast<double>(place.x), static_cast<double>(place.y)});
    place.width = std::min(place.width, room.width);
    place.height = std::min(place.height, room.height);
    place.x = std::clamp(place.x, room.x, room.x + room.width - place.width);
    place.y = std::clamp(place.y, room.y, room.y + room.height - place.height);
    return place;
}

void PageWindow::place(const WindowDefinition& definition) {
    const auto room = free_room(definition.position);
    const auto fit = [](std::optional<double> length, int most) {
        return std::min(static_cast<int>(length.value_or(-1)), most);
    };
    WindowPlace first{.width = fit(definition.width, room.width),
                      .height = fit(definition.height, room.height)};
    gtk_window_set_default_size(window_, first.width, first.height);
    // Two windows fit beside each other on any screen. Under Wayland, a desktop with less room than the least
    // size would cut the window off.
    if (runs_on_x11())
        gtk_widget_set_size_request(GTK_WIDGET(window_), fit(definition.minWidth, room.width / 2),
                                    fit(definition.minHeight, room.height));
    if (!definition.position)
        return;
    first.x = static_cast<int>(std::lround(definition.position->x));
    first.y = static_cast<int>(std::lround(definition.position->y));
    if (!definition.keepAbove) // a window that is kept above follows the pointer, also over the edge
        first = fitted(first);
    move({static_cast<double>(first.x), static_cast<double>(first.y)});
}

void PageWindow::restore_place() {
    const auto* saved = place_ ? program_.places.find(link_->label) : nullptr;
    if (!saved)
        return;
    place_ = fitted(*saved);
    resize(place_->width, place_->height);
    gtk_window_move(window_, place_->x, place_->y);
    if (saved->isMaximised)
        gtk_window_maximize(window_);
    if (saved->isFullscreen)
        gtk_window_fullscreen(window_);
}

void PageWindow::save_place() {
    if (!place_ || !place_->width)
        return; // never shown
    program_.places.remember(link_->label, *place_);
    program_.places.save();
}

void PageWindow::note_place() {
    GdkWindow* window = gtk_widget_get_window(GTK_WIDGET(window_));
    if (!place_ || !window || !gtk_widget_get_mapped(GTK_WIDGET(window_)))
        return;
    const auto state = gdk_window_get_state(window);
    place_->isMaximised = state & GDK_WINDOW_STATE_MAXIMIZED;
    place_->isFullscreen = state & GDK_WINDOW_STATE_FULLSCREEN;
    if (state & (GDK_WINDOW_STATE_MAXIMIZED | GDK_WINDOW_STATE_FULLSCREEN | GDK_WINDOW_STATE_ICONIFIED))
        return;
    gtk_window_get_position(window_, &place_->x, &place_->y);
    gtk_window_get_size(window_, &place_->width, &place_->height);
}

void PageWindow::report() {
    note_place();
    GdkWindow* window = gtk_widget_get_window(GTK_WIDGET(window_));
    WindowReport report;
    report.scaleFactor = gtk_widget_get_scale_factor(GTK_WIDGET(window_));
    GdkRectangle frame{};
    report.isPlaceKnown = runs_on_x11();
    report.isVisible = gtk_widget_get_mapped(GTK_WIDGET(window_)) && !preparation_;
    if (report.isVisible) {
        gdk_window_get_frame_extents(window, &frame);
        auto state = gdk_window_get_state(window);
        // Not from `state`: some window managers never change the focus there.
        report.isFocused = gtk_window_is_active(window_);
        report.isMaximised = state & GDK_WINDOW_STATE_MAXIMIZED;
        report.isMinimised = state & GDK_WINDOW_STATE_ICONIFIED;
        report.isFullscreen = state & GDK_WINDOW_STATE_FULLSCREEN;
        report.isOnShownDesktop = is_on_shown_desktop(window);
    } else {
        gtk_window_get_position(window_, &frame.x, &frame.y);
        gtk_window_get_size(window_, &frame.width, &frame.height);
    }
    auto physical = [&](int length) { return static_cast<std::int32_t>(length * report.scaleFactor); };
    report.position = {physical(frame.x), physical(frame.y)};
    report.size = {static_cast<std::uint32_t>(physical(frame.width)),
                   static_cast<std::uint32_t>(physical(frame.height))};

    auto last = std::exchange(*link_->report.lock(), report);
    if (!last || !report.isVisible)
        return;
    App& app = program_.app;
    if (last->size != report.size)
        app.emit_to(link_->label, "window-resized", report.size);
    if (last->position != report.position)
        app.emit_to(link_->label, "window-moved", report.position);
}

void PageWindow::show() {
    end_preparation();
    gtk_widget_show(GTK_WIDGET(window_));
    report();
}

void PageWindow::show_at(Point position) {
    move(position);
    // The window must appear without the focus. Otherwise the window manager gives it the focus, and until
    // then ignores requests to give the focus back.
    gtk_window_set_focus_on_map(window_, FALSE);
    show();
    gtk_window_set_focus_on_map(window_, TRUE);
    // A window manager pushes a new window that hangs over the edge back onto the screen.
    move(position);
}

void PageWindow::hide() {
    end_preparation();
    if (!gtk_widget_get_visible(GTK_WIDGET(window_)))
        return;
    frame_->release_button();
    const Point position = position_of(window_);
    gtk_widget_hide(GTK_WIDGET(window_));
    // GTK forgets the place of a window that it hides, and may later show it above all others again although
    // that was turned off.
    gtk_window_move(window_, static_cast<int>(position.x), static_cast<int>(position.y));
    keep_above(is_kept_above_);
    report();
}

void PageWindow::prepare() {
    if (!runs_on_x11() || gtk_widget_get_visible(GTK_WIDGET(window_)))
        return;
    const auto end = [](gpointer window) -> gboolean {
        static_cast<PageWindow*>(window)->end_preparation();
        return G_SOURCE_REMOVE;
    };
    preparation_ =
        Preparation{g_timeout_add(600, end, this), position_of(window_), gtk_window_get_title(window_)};
    // Tools that look for a shown window by its title must not find this one.
    gtk_window_set_title(window_, "");
    // The window manager must not hear of this window: it would put it on the screen and give it the focus.
    gdk_window_set_override_redirect(gtk_widget_get_window(GTK_WIDGET(window_)), TRUE);
    gtk_window_move(window_, -4000, -4000);
    gtk_widget_show(GTK_WIDGET(window_));
}

void PageWindow::end_preparation() {
    if (!preparation_)
        return;
    g_source_remove(preparation_->timer);
    gtk_widget_hide(GTK_WIDGET(window_));
    gdk_window_set_override_redirect(gtk_widget_get_window(GTK_WIDGET(window_)), FALSE);
    keep_above(is_kept_above_);
    gtk_window_set_title(window_, preparation_->title.c_str());
    move(std::exchange(preparation_, std::nullopt)->position);
}

void PageWindow::take_title() {
    const char* title = webkit_web_view_get_title(view_);
    if (!title || !*title)
        return;
    if (preparation_)
        preparation_->title = title;
    else
        gtk_window_set_title(window_, title);
}

void PageWindow::minimise() {
    gtk_window_iconify(window_);
}

void PageWindow::unminimise() {
    gtk_window_deiconify(window_);
}

void PageWindow::toggle_maximise() {
    if (gtk_window_is_maximized(window_))
        gtk_window_unmaximize(window_);
    else
        gtk_window_maximize(window_);
}

void PageWindow::focus() {
    show();
    // Window managers refuse a request that is older than the last input, and one without a time.
    const guint32 time = gtk_get_current_event_time();
    gtk_window_present_with_time(
        window_, time == GDK_CURRENT_TIME ? server_time(gtk_widget_get_window(GTK_WIDGET(window_))) : time);
}

void PageWindow::move(Point position) {
    if (preparation_) {
        preparation_->position = position;
        return;
    }
    if (gtk_window_is_maximized(window_))
        gtk_window_unmaximize(window_); // a maximised window can't be moved
    gtk_window_move(window_, static_cast<int>(std::lround(position.x)),
                    static_cast<int>(std::lround(position.y)));
    if (link_->window && !gtk_widget_get_visible(GTK_WIDGET(window_)))
        report(); // GTK sends no event when a hidden window moves
}

void PageWindow::resize(double width, double height) {
    end_preparation();
    const int whole_width = std::max(1, static_cast<int>(width));
    const int whole_height = std::max(1, static_cast<int>(height));
    gtk_window_resize(window_, whole_width, whole_height);
    if (gtk_widget_get_realized(GTK_WIDGET(window_)) && !gtk_widget_get_visible(GTK_WIDGET(window_))) {
        lay_out_hidden(whole_width, whole_height);
        report();
    }
}

// GTK lays out only what shows. A hidden page would be 0 by 0, and a terminal in it would tell its server so.
void PageWindow::lay_out_hidden(int width, int height) {
    GtkRequisition smallest;
    gtk_widget_get_preferred_size(GTK_WIDGET(window_), &smallest, nullptr);
    GtkAllocation room{0, 0, std::max(width, smallest.width), std::max(height, smallest.height)};
    gtk_widget_size_allocate(GTK_WIDGET(window_), &room);
}

void PageWindow::keep_above(bool on) {
    is_kept_above_ = on;
    gtk_window_set_keep_above(window_, on);
}

void PageWindow::list_in_taskbar(bool on) {
    gtk_window_set_skip_taskbar_hint(window_, !on);
}

void PageWindow::set_background(Colour colour) {
    // The view's own colour alone comes too late: the desktop's grey would flash first.
    if (!background_) {
        background_.reset(gtk_css_provider_new());
        gtk_style_context_add_provider(gtk_widget_get_style_context(GTK_WIDGET(window_)),
                                       GTK_STYLE_PROVIDER(background_.get()),
                                       GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
    }
    const auto css =
        fmt::format("window {{ background: rgb({},{},{}) }}", colour.red, colour.green, colour.blue);
    gtk_css_provider_load_from_data(background_.get(), css.data(), static_cast<gssize>(css.size()), nullptr);
    const GdkRGBA rgba{colour.red / 255.0, colour.green / 255.0, colour.blue / 255.0, colour.alpha / 255.0};
    webkit_web_view_set_background_color(view_, &rgba);
}

void PageWindow::request_attention() {
    // Only the focus clears the hint, so a window that has the focus gets none.
    gtk_window_set_urgency_hint(window_, !gtk_window_is_active(window_));
}

void PageWindow::start_dragging() {
    frame_->start_dragging();
}

} // namespace velith::shell
