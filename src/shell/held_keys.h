#pragma once

#include <gtk/gtk.h>
#include <memory>
#include <vector>

namespace velith::shell {

// Keys that are typed while what they are meant for moves from one page to another. For the main thread only.
class HeldKeys {
  public:
    HeldKeys() = default;
    HeldKeys(const HeldKeys&) = delete;
    ~HeldKeys();

    void hold(); // until a window takes them. Without one they are dropped after a while.

    // After a click the next keys are meant for what was clicked.
    void let_through() { lets_through_ = true; }

    // Whether it keeps the key, which no page must see now.
    bool keeps(const GdkEvent* key);

    void give_to(GtkWindow* window);

  private:
    struct Free {
        void operator()(GdkEvent* event) const { gdk_event_free(event); }
    };

    std::vector<std::unique_ptr<GdkEvent, Free>> keys_;
    guint timer_ = 0; // runs while keys are held
    bool lets_through_ = false;
};

} // namespace velith::shell
