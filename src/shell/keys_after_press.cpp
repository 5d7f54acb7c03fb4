#include "shell/keys_after_press.h"

#include <utility>

namespace velith::shell {

// For so long keys wait at most: a page that hangs, or has crashed, never sees the press.
static constexpr guint longest_wait = 5; // seconds

KeysAfterPress::~KeysAfterPress() {
    if (timer_)
        g_source_remove(timer_);
}

void KeysAfterPress::pressed(const GdkEventButton& press) {
    // GTK sends one more event for a double click, and a page hears nothing of buttons beyond the third.
    if (press.type != GDK_BUTTON_PRESS || press.button > 3)
        return;
    ++unseen_;
    if (timer_)
        g_source_remove(timer_);
    const auto give_up = [](gpointer self) -> gboolean {
        auto& keys = *static_cast<KeysAfterPress*>(self);
        keys.timer_ = 0;
        keys.let_go();
        return G_SOURCE_REMOVE;
    };
    timer_ = g_timeout_add_seconds(longest_wait, give_up, this);
}

void KeysAfterPress::press_was_seen() {
    if (unseen_ > 0 && --unseen_ == 0)
        let_go();
}

bool KeysAfterPress::keeps(const GdkEvent* key) {
    if (unseen_ == 0)
        return false;
    keys_.add(key);
    return true;
}

void KeysAfterPress::let_go() {
    unseen_ = 0;
    if (timer_)
        g_source_remove(std::exchange(timer_, 0));
    keys_.replay(window_);
}

} // namespace velith::shell
