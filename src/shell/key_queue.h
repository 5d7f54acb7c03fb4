#pragma once

#include <gtk/gtk.h>
#include <memory>
#include <vector>

namespace velith::shell {

// Keys that a window has got from the desktop and that its page hasn't seen yet.
class KeyQueue {
  public:
    void add(const GdkEvent* key) { keys_.emplace_back(gdk_event_copy(key)); }

    void clear() { keys_.clear(); }

    // Gives the keys to that window, as if they were typed there now.
    void replay(GtkWindow* window);

  private:
    struct Free {
        void operator()(GdkEvent* event) const { gdk_event_free(event); }
    };

    std::vector<std::unique_ptr<GdkEvent, Free>> keys_;
};

} // namespace velith::shell
