#pragma once

#include "shell/held_keys.h"

#include <deque>

namespace velith::shell {

// What somebody types, clicks or closes takes effect in that order, and where they had gone last. What is
// meant for something on its way waits for that.
//
// - A key belongs to what had the keyboard when it was pressed.
// - On its way can be a tab, a pane, a folder, a session, a pasted text or a command from the files.
// - If a question comes between, the keys that wait are dropped. Only the question about closing
//   gets them, as they were typed after the wish to close.
// - If nothing is there to take a key, it is dropped, and so is what follows within half a second.
//
// WebKit sends a page its keys and what the pointer does through two queues. In a busy page one could
// overtake the other: a key would go to what had the focus before a click, or a click would take the focus
// from the keys typed before it. So a key waits until the page has seen the clicks before it, a click until
// the page has seen the keys before it, and what follows them waits as well.
//
// A click or a key can also have the page show something else, such as another terminal, and the next keys
// are meant for that. So they wait until the page has dealt with it, and until the change that the page then
// began has ended. The wish to close the window waits for all of this: the page asks about what would be
// lost, and the keys behind that wish wait for its question. For the main thread only.
class InputOrder {
  public:
    InputOrder(GtkWidget* window, GtkWidget* view, KeysForMovedTab& keys_for_moved_tab);

    InputOrder(const InputOrder&) = delete;
    ~InputOrder();

    // Whether this event, of the keyboard or the pointer or the wish to close, has to wait. It then comes
    // again by itself.
    bool keeps(const GdkEvent* event);

    // A tab begins to leave for another window, or has come to this one. What was typed for it goes along.
    void hold_keys();
    void take_keys();

    // What the page tells.
    void button_was_seen(); // a press or a release
    void key_was_seen();
    void marker_was_seen(std::uint64_t character);
    void change_began(); // of what gets the keys
    void change_ended();
    void page_was_loaded();

    // A key that follows the others to the page, which tells when it has seen it. No keyboard has these
    // characters. Each marker is the next of them: an input method can give one to the page twice, and the
    // second time must not count for a later one.
    static constexpr gunichar first_marker = 0xf800, last_marker = 0xf8ff;

  private:
    bool is_too_early(const GdkEvent* event) const;
    bool is_behind_others(const GdkEvent* event) const;
    void let_go();
    void let_first_go();
    void text_was_composed();
    void send_marker();
    void take_keys_as_seen();
    void limit_wait();

    GtkWidget* window_;
    GtkWidget* view_;
    KeysForMovedTab& keys_for_moved_tab_;
    gpointer input_method_; // only compared
    gulong composing_hooks_[2];
    std::deque<KeptEvent> waiting_;
    bool is_replaying_ = false;
    int unseen_buttons_ = 0; // presses and releases that the page has got and hasn't seen

    // Keys that the page has got, less those that it has seen. It never sees those that an input method
    // takes, so only the marker tells for certain that no key is on its way.
    int unseen_keys_ = 0;
    gunichar marker_ = first_marker; // the latest
    bool marker_is_sent_ = false;    // and not seen yet
    bool turn_is_unseen_ = false;    // the page may be about to begin a change of what gets the keys
    guint last_key_ = 0;             // that the page has got since the last click
    int changes_ = 0;                // that have begun and not ended
    guint timer_ = 0;
};

} // namespace velith::shell
