#pragma once

#include <gtk/gtk.h>
#include <optional>

namespace velith::shell {

struct Edge;

// Replaces the desktop's window frame: it draws a line around the window, resizes it at its edges, and moves
// it by the regions that its page marks.
class WindowFrame {
  public:
    WindowFrame(GtkWindow* window, GtkWidget* view);
    WindowFrame(const WindowFrame&) = delete;

    // For a press on a region by which the window can be moved. The window moves once the pointer does: if
    // the move began at the press, it would swallow quick double clicks.
    void start_dragging() { may_move_ = press_.has_value(); }

    // Tells the page that the button was released, for a window that is hidden while it is down. Otherwise
    // the page would never hear the release, and would then miss the next press.
    void release_button();

  private:
    bool has_edges() const; // false when the desktop draws them or the window fills the screen
    void draw_outline(cairo_t* cairo) const;
    const Edge* edge_at(double x, double y) const; // nothing inside the window
    bool press(const GdkEventButton& event);
    bool motion(const GdkEventMotion& event);
    void show_edge(const Edge* edge);

    GtkWindow* window_;
    GtkWidget* view_;
    std::optional<GdkEventButton> press_; // of the button that is down
    bool may_move_ = false;
    const Edge* shown_edge_ = nullptr;
};

} // namespace velith::shell
