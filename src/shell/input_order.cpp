#include "shell/input_order.h"

#include <algorithm>
#include <iterator>
#include <utility>
#include <webkit2/webkit2.h>

namespace velith::shell {

// An event waits no longer than this for the page to see the ones before it: a page that hangs or has crashed
// never does.
static constexpr guint longest_wait = 5; // seconds

static bool is_key(const GdkEvent* event) {
    return event->type == GDK_KEY_PRESS || event->type == GDK_KEY_RELEASE;
}

static bool is_press(const GdkEvent* event) {
    return event->type == GDK_BUTTON_PRESS;
}

static bool is_close(const GdkEvent* event) {
    return event->type == GDK_DELETE;
}

// The others are the pointer's, and meant for the page.
static bool is_for_window(const GdkEvent* event) {
    return is_key(event) || is_close(event);
}

// GTK sends these in addition to the presses of a double or triple click.
static bool is_repeated_press(const GdkEvent* event) {
    return event->type == GDK_2BUTTON_PRESS || event->type == GDK_3BUTTON_PRESS;
}

static bool deletes_text(const GdkEventKey& key) {
    return key.keyval == GDK_KEY_BackSpace || key.keyval == GDK_KEY_Delete;
}

// A shortcut, or Enter, which opens what is chosen and presses buttons. In a list of files Backspace leaves
// the folder, and Delete asks a question.
static bool can_turn_page(const GdkEventKey& key) {
    constexpr auto held = GDK_CONTROL_MASK | GDK_MOD1_MASK | GDK_MOD4_MASK;
    const bool is_function_key = key.keyval >= GDK_KEY_F1 && key.keyval <= GDK_KEY_F35;
    return !key.is_modifier && ((key.state & held) || is_function_key || key.keyval == GDK_KEY_Return ||
                                key.keyval == GDK_KEY_KP_Enter || deletes_text(key));
}

// The signals with which the text of an input method goes to a page.
static guint composing_signal(std::size_t index) {
    constexpr const char* names[] = {"preedit-started", "committed"};
    return g_signal_lookup(names[index], WEBKIT_TYPE_INPUT_METHOD_CONTEXT);
}

InputOrder::InputOrder(GtkWidget* window, GtkWidget* view, KeysForMovedTab& keys_for_moved_tab)
    : window_(window), view_(view), keys_for_moved_tab_(keys_for_moved_tab),
      input_method_(webkit_web_view_get_input_method_context(WEBKIT_WEB_VIEW(view))) {
    // A hook runs before WebKit's own handler, which passes the text on.
    const auto hook = [](GSignalInvocationHint*, guint, const GValue* values, gpointer self) -> gboolean {
        auto& order = *static_cast<InputOrder*>(self);
        if (g_value_get_object(values) == order.input_method_)
            order.text_was_composed();
        return TRUE;
    };
    for (std::size_t i = 0; i < std::size(composing_hooks_); ++i)
        composing_hooks_[i] = g_signal_add_emission_hook(composing_signal(i), 0, hook, this, nullptr);
}

InputOrder::~InputOrder() {
    for (std::size_t i = 0; i < std::size(composing_hooks_); ++i)
        g_signal_remove_emission_hook(composing_signal(i), composing_hooks_[i]);
    if (timer_)
        g_source_remove(timer_);
}

bool InputOrder::keeps(const GdkEvent* event) {
    if (!is_replaying_ && is_key(event) && keys_for_moved_tab_.keeps(event))
        return true;
    if (!is_replaying_ && (is_too_early(event) || is_behind_others(event))) {
        // WebKit counts the clicks itself, and would take such an event for one more. And one question is
        // enough.
        const bool is_repeated = is_close(event) ? std::ranges::any_of(waiting_, is_close, &KeptEvent::get)
                                                 : is_repeated_press(event);
        if (!is_repeated)
            waiting_.push_back(keep(event));
        let_go();
        return true;
    }
    if (event->type == GDK_KEY_PRESS) {
        ++unseen_keys_;
        turn_is_unseen_ |= can_turn_page(event->key);
        last_key_ = event->key.keyval;
    }
    if (event->type == GDK_BUTTON_RELEASE) {
        turn_is_unseen_ = true;
        last_key_ = 0;
    }
    if (is_press(event) || event->type == GDK_BUTTON_RELEASE) {
        ++unseen_buttons_;
        limit_wait();
    }
    return false;
}

void InputOrder::hold_keys() {
    const auto end = std::ranges::find_if_not(waiting_, is_key, &KeptEvent::get);
    keys_for_moved_tab_.hold(GTK_WINDOW(window_),
                             {std::move_iterator(waiting_.begin()), std::move_iterator(end)});
    waiting_.erase(waiting_.begin(), end);
    if (!waiting_.empty()) // what follows a click is meant for what was clicked
        keys_for_moved_tab_.let_through();
}

void InputOrder::take_keys() {
    auto keys = keys_for_moved_tab_.take();
    waiting_.insert(waiting_.begin(), std::move_iterator(keys.begin()), std::move_iterator(keys.end()));
    let_go();
}

bool InputOrder::is_too_early(const GdkEvent* event) const {
    // Held down, such a key is to delete text as fast as it comes. In a list of files each Backspace opens
    // the next folder above, and Delete asks only once.
    const bool is_held =
        event->type == GDK_KEY_PRESS && deletes_text(event->key) && event->key.keyval == last_key_;
    const bool is_turning = (turn_is_unseen_ && !is_held) || changes_ > 0;
    switch (event->type) {
    case GDK_KEY_PRESS: return unseen_buttons_ > 0 || is_turning;
    case GDK_KEY_RELEASE: return unseen_buttons_ > 0;
    case GDK_BUTTON_PRESS: return unseen_keys_ > 0;
    case GDK_DELETE: return unseen_buttons_ > 0 || unseen_keys_ > 0 || is_turning;
    default: return false;
    }
}

// The pointer's motion and the release of its buttons needn't wait for keys, only for presses.
bool InputOrder::is_behind_others(const GdkEvent* event) const {
    return is_for_window(event) || is_press(event) ? !waiting_.empty()
                                                   : std::ranges::any_of(waiting_, is_press, &KeptEvent::get);
}

void InputOrder::button_was_seen() {
    if (unseen_buttons_ > 0 && --unseen_buttons_ == 0)
        let_go();
}

void InputOrder::key_was_seen() {
    if (unseen_keys_ > 0 && !marker_is_sent_)
        --unseen_keys_;
}

void InputOrder::marker_was_seen(std::uint64_t character) {
    if (!marker_is_sent_ || character != marker_)
        return;
    take_keys_as_seen();
    let_go();
}

void InputOrder::take_keys_as_seen() {
    marker_is_sent_ = false;
    unseen_keys_ = 0;
    turn_is_unseen_ = false;
}

void InputOrder::change_began() {
    ++changes_;
    limit_wait();
}

void InputOrder::change_ended() {
    if (changes_ > 0 && --changes_ == 0)
        let_go();
}

void InputOrder::page_was_loaded() {
    changes_ = 0;
    let_go();
}

void InputOrder::let_go() {
    while (!waiting_.empty() && !is_too_early(waiting_.front().get()))
        let_first_go();
    // The marker tells about keys, and about what a click has led to only once the page has seen that.
    const bool needs_marker = unseen_buttons_ == 0 && (unseen_keys_ > 0 || turn_is_unseen_);
    if (!waiting_.empty() && needs_marker && !marker_is_sent_)
        send_marker();
}

void InputOrder::let_first_go() {
    const KeptEvent event = std::move(waiting_.front());
    waiting_.pop_front();
    is_replaying_ = true;
    replay(event, is_for_window(event.get()) ? window_ : view_);
    is_replaying_ = false;
}

// An input method can take keys before they come here, and its text can't be held back. It would overtake
// what was typed before it.
void InputOrder::text_was_composed() {
    while (!is_replaying_ && !waiting_.empty() && !is_close(waiting_.front().get()))
        let_first_go();
}

void InputOrder::send_marker() {
    marker_is_sent_ = true;
    marker_ = marker_ == last_marker ? first_marker : marker_ + 1;
    limit_wait();
    // An input method leaves the release of a key alone.
    const KeptEvent key(gdk_event_new(GDK_KEY_RELEASE));
    key->key.send_event = TRUE;
    key->key.keyval = gdk_unicode_to_keyval(marker_);
    gdk_event_set_device(key.get(),
                         gdk_seat_get_keyboard(gdk_display_get_default_seat(gtk_widget_get_display(view_))));
    replay(key, view_);
}

void InputOrder::limit_wait() {
    if (timer_)
        g_source_remove(timer_);
    const auto give_up = [](gpointer self) -> gboolean {
        auto& order = *static_cast<InputOrder*>(self);
        order.timer_ = 0;
        order.unseen_buttons_ = 0;
        order.changes_ = 0;
        if (order.marker_is_sent_) {
            order.take_keys_as_seen();
            // Each Enter before it would take as long again.
            while (std::ranges::any_of(order.waiting_, is_close, &KeptEvent::get))
                order.let_first_go();
        }
        order.let_go();
        return G_SOURCE_REMOVE;
    };
    timer_ = g_timeout_add_seconds(longest_wait, give_up, this);
}

} // namespace velith::shell
