#include "shell/held_keys.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace velith::shell {

static constexpr guint longest_wait = 10; // seconds

KeysForMovedTab::~KeysForMovedTab() {
    if (timer_)
        g_source_remove(timer_);
}

void KeysForMovedTab::hold(const GtkWindow* asking, std::vector<KeptEvent> keys) {
    std::ranges::move(keys, std::back_inserter(keys_));
    lets_through_ = false;
    asking_ = asking;
    taking_ = nullptr;
    if (timer_)
        return;
    const auto drop = [](gpointer held) -> gboolean {
        static_cast<KeysForMovedTab*>(held)->timer_ = 0;
        static_cast<KeysForMovedTab*>(held)->keys_.clear();
        return G_SOURCE_REMOVE;
    };
    timer_ = g_timeout_add_seconds(longest_wait, drop, this);
}

void KeysForMovedTab::focus_went_to(const GtkWindow* window) {
    if (window != asking_ && !taking_)
        taking_ = window;
    if (window != taking_)
        let_through();
}

bool KeysForMovedTab::keeps(const GdkEvent* key) {
    if (!timer_ || lets_through_)
        return false;
    keys_.push_back(keep(key));
    return true;
}

std::vector<KeptEvent> KeysForMovedTab::take() {
    if (timer_)
        g_source_remove(std::exchange(timer_, 0));
    return std::exchange(keys_, {});
}

} // namespace velith::shell
