#pragma once

#include "shell/key_queue.h"

namespace velith::shell {

// WebKit sends a page its presses and its keys through two queues. In a busy page a key would overtake the
// press before it, and go to what had the focus until then. So the keys wait until the page has seen the
// press. For the main thread only.
class KeysAfterPress {
  public:
    explicit KeysAfterPress(GtkWindow* window) : window_(window) {}

    KeysAfterPress(const KeysAfterPress&) = delete;
    ~KeysAfterPress();

    void pressed(const GdkEventButton& press);
    void press_was_seen();

    // Whether the key has to wait.
    bool keeps(const GdkEvent* key);

  private:
    void let_go();

    GtkWindow* window_;
    KeyQueue keys_;
    int unseen_ = 0;  // presses that the page hasn't seen
    guint timer_ = 0; // runs while there are such presses
};

} // namespace velith::shell
