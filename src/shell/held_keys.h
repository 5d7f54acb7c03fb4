#pragma once

#include "shell/key_queue.h"

namespace velith::shell {

// Keys that are typed while what they are meant for moves from one page to another. For the main thread only.
class HeldKeys {
  public:
    HeldKeys() = default;
    HeldKeys(const HeldKeys&) = delete;
    ~HeldKeys();

    // Until a window takes them. Without one they are dropped after a while.
    void hold(const GtkWindow* asking);

    // The next window to get the focus is the one that gets the keys. When the focus returns to the window
    // that asked, or goes on to a third, somebody has chosen that window, and types for what is in it.
    void focus_went_to(const GtkWindow* window);

    // After a click the next keys are meant for what was clicked.
    void let_through() { lets_through_ = true; }

    // Whether it keeps the key, which no page must see now.
    bool keeps(const GdkEvent* key);

    void give_to(GtkWindow* window);

  private:
    KeyQueue keys_;
    guint timer_ = 0;                   // runs while keys are held
    const GtkWindow* asking_ = nullptr; // only compared
    const GtkWindow* taking_ = nullptr; // likewise
    bool lets_through_ = false;
};

} // namespace velith::shell
