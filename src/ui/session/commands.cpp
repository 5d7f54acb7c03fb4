/*
 * Offers the session manager's operations as commands and declares the events of the session. Most
 * commands are built from a pointer to a member function: run deduces its parameters, body wraps
 * it in a callable that locks the manager for the call, and answer gives the outcome a uniform
 * result type. Registering window bounds has a function of its own with the same leading
 * parameter.
 */
#include "ui/session/commands.h"

#include "ui/session/events.h"
#include "ui/session/manager.h"

#include <functional>
#include <utility>

namespace velith::ui::session {

namespace {

using Sessions = Guarded<SessionManager>;

// Chosen for operations that can fail: their result passes through unchanged, instead of being
// wrapped a second time.
template <class T>
Result<T, UiError> answer(Result<T, UiError> result) {
    return result;
}

// For operations that can't fail. T is deduced as a plain value, so a returned reference is copied
// here.
template <class T>
Result<T, UiError> answer(T value) {
    return value;
}

// The parameter types are spelled out, which gives the callable one fixed signature instead of a
// generic one.
template <class... Parameters>
auto body(auto operation) {
    return [operation](Sessions& sessions, Parameters... parameters) {
        // The temporary lock lasts until the end of this whole expression, so the answer is built,
        // and a referenced state copied, before the manager is released.
        return answer(std::invoke(operation, *sessions.lock(), std::forward<Parameters>(parameters)...));
    };
}

// A command is one operation of the manager, under its lock.
template <class Answer, class... Parameters>
auto run(Answer (SessionManager::*operation)(Parameters...)) {
    return body<Parameters...>(operation);
}

// A const member function has a different pointer type, so queries need this second overload.
template <class Answer, class... Parameters>
auto run(Answer (SessionManager::*query)(Parameters...) const) {
    return body<Parameters...>(query);
}

// Succeeds each time; the result type is there for the command's signature.
Result<void, std::string>
register_window_bounds(Sessions& sessions, const std::optional<std::string>& window_id, WindowBounds bounds) {
    sessions.lock()->register_window_bounds(window_id, std::move(bounds));
    return {};
}

// Each event type must have a static name that a std::string can be built from.
template <class... Events>
void declare_events(shell::Commands& commands) {
    (commands.declare_event<Events>(std::string(Events::name)), ...);
}

} // namespace

// The members are passed by name alone, so overloading one in the manager would make its line here
// ambiguous.
void register_commands(shell::Commands& commands) {
    commands.add("session_get_state", run(&SessionManager::state));
    commands.add("session_create_window", run(&SessionManager::create_window));
    commands.add("session_close_window", run(&SessionManager::close_window));
    commands.add("session_set_window_type", run(&SessionManager::set_window_type));
    commands.add("session_get_window", run(&SessionManager::get_window));
    commands.add("session_get_window_tabs", run(&SessionManager::get_window_tabs));
    commands.add("session_get_tab", run(&SessionManager::get_tab));
    commands.add("session_create_tab", run(&SessionManager::create_tab));
    commands.add("session_update_tab", run(&SessionManager::update_tab));
    commands.add("session_close_tab", run(&SessionManager::close_tab));
    commands.add("session_set_active_tab", run(&SessionManager::set_active_tab));
    commands.add("session_reorder_tab", run(&SessionManager::reorder_tab));
    commands.add("session_move_tab", run(&SessionManager::move_tab));
    commands.add("session_split_pane", run(&SessionManager::split_pane));
    commands.add("session_close_pane", run(&SessionManager::close_pane));
    commands.add("session_place_pane", run(&SessionManager::place_pane));
    commands.add("session_move_pane_to_tab", run(&SessionManager::move_pane_to_tab));
    commands.add("session_set_pane_name", run(&SessionManager::set_pane_name));
    commands.add("session_set_pane_ratio", run(&SessionManager::set_pane_ratio));
    commands.add("session_set_pane_broadcast", run(&SessionManager::set_pane_broadcast));
    commands.add("session_register_window_bounds", register_window_bounds);

    declare_events<WindowCreated, WindowTypeSet, WindowClosed, TabCreated, TabUpdated, TabClosed,
                   ActiveTabChanged, TabReordered, TabMoved, PanesChanged>(commands);
}

} // namespace velith::ui::session
