#pragma once

#include "error/ui_error.h"
#include "shell/app.h"
#include "ui/session/panes.h"
#include "ui/session/types.h"
#include "utils/guarded.h"
#include "utils/json_reader.h"
#include "utils/result.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace velith::ui::session {

// The one owner of the session model, which lives as long as the program and is never saved. An operation
// that changes the model raises its version by one and tells all windows; one that is refused does neither.
//
// The program shares it as Guarded<SessionManager>. Whoever calls an operation holds the lock until it is
// done, so that events leave in the order of their versions. An absent window id means the main window.
class SessionManager {
  public:
    using Id = const std::string&;
    using OptionalId = const std::optional<std::string>&;
    template <class T>
    using Answer = Result<T, UiError>;

    explicit SessionManager(shell::App app);

    const SessionState& state() const { return state_; }

    Answer<std::string> create_window(std::optional<WindowType> type);
    Answer<std::string> create_window_with_id(Id id, std::optional<WindowType> type);
    Answer<void> close_window(Id id);
    Answer<void> set_window_type(OptionalId id, WindowType type);
    Answer<Window> get_window(OptionalId id) const;
    std::vector<Tab> get_window_tabs(OptionalId id) const;
    std::optional<Tab> get_tab(Id id) const;

    Answer<Tab> create_tab(OptionalId window_id, CreateTabConfig config);
    Answer<Tab> update_tab(Id id, TabUpdates updates);
    Answer<void> close_tab(Id id);

    Answer<void> set_active_tab(OptionalId window_id, OptionalId id);
    Answer<void> reorder_tab(OptionalId window_id, Id id, json::Length index);
    Answer<void> move_tab(Id id, OptionalId to_window_id, std::optional<json::Length> index);

    Answer<Tab> split_pane(Id id, SplitOrientation orientation, std::optional<bool> new_first,
                           CreateTabConfig config);
    Answer<void> close_pane(Id id);
    Answer<void> place_pane(Id id, const PanePlacement& placement);
    Answer<void> move_pane_to_tab(Id id, OptionalId to_window_id, std::optional<json::Length> index);
    Answer<void> set_pane_name(Id id, OptionalId name);
    Answer<void> set_pane_ratio(Id id, Id split_id, double ratio);
    Answer<void> set_pane_broadcast(Id id, bool enabled);

    void register_window_bounds(OptionalId window_id, WindowBounds bounds);

    // Called under the lock, so it must not wait.
    std::function<void()> on_bounds_registered;

  private:
    Answer<Window*> window(const std::string& key);
    void raise_version();
    template <class Event>
    void broadcast_event_with_version(Event event);
    Answer<void> finish_pane_change(Answer<PaneChange> change);

    shell::App app_;
    SessionState state_;
};

// "connection", "file-editor" or "mixed", from the address of a window's page.
Result<WindowType, std::string> window_type_from_query(std::string_view text);

} // namespace velith::ui::session
