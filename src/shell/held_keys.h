#pragma once

#include "shell/kept_event.h"

#include <vector>

namespace velith::shell {

// The keys that are typed while their tab moves to another window, in their order. For the main thread only.
class KeysForMovedTab {
  public:
    KeysForMovedTab() = default;
    KeysForMovedTab(const KeysForMovedTab&) = delete;
    ~KeysForMovedTab();

    // From now on keys are held until a window takes them, or dropped after a while if none does. `asking` is
    // the window that the tab leaves, and `keys` are those that wait there.
    void hold(const GtkWindow* asking, std::vector<KeptEvent> keys);

    // The next window to get the focus is the one that the tab moves to. When the focus returns to the window
    // that asked, or goes on to a third, somebody has chosen that window, and the next keys are meant for it.
    void focus_went_to(const GtkWindow* window);

    // After a click the next keys are meant for what was clicked.
    void let_through() { lets_through_ = true; }

    // True when the key is held back: the caller must not pass it on to a page.
    bool keeps(const GdkEvent* key);

    std::vector<KeptEvent> take();

  private:
    std::vector<KeptEvent> keys_;
    guint timer_ = 0;                   // runs while keys are held
    const GtkWindow* asking_ = nullptr; // only compared: the window may be gone
    const GtkWindow* taking_ = nullptr; // only compared as well
    bool lets_through_ = false;
};

} // namespace velith::shell
