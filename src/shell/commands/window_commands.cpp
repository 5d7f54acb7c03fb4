/*
 * Lets a page control and question windows: its own, or another one by label. `chosen` finds the
 * window, and the templates `tell` and `ask` turn a request of Window or a member of WindowReport
 * into a command. Unsaved work takes another path: a page reports it through `note_unsaved` to the
 * PageWindow behind its link, where `has_unsaved` and `is_working` look it up.
 */
#include "shell/commands.h"
#include "shell/page_window.h"
#include "shell/shell_commands.h"

namespace velith::shell {

namespace {

using Label = std::optional<std::string>;
using Request = Result<void, std::string> (Window::*)();

// The window of that label, or the calling one.
Result<Window, std::string> chosen(App& app, Window& caller, const Label& label) {
    // Only a missing label means the caller. A label that fits no window is an error, so that a
    // request such as `close` doesn't hit the calling window by mistake.
    if (!label)
        return caller;
    auto window = app.window(*label);
    if (!window)
        return Fail("there is no window " + *label);
    return *window;
}

template <Request request>
Result<void, std::string> tell(App& app, Window& caller, const Label& label) {
    return (TRY(chosen(app, caller, label)).*request)();
}

// The result has the type of the member that is asked for. The expression in decltype yields a
// reference, which remove_cvref_t strips. The inner TRY ends the command when there is no such
// window, the outer one when the report fails.
template <auto member>
auto ask(App& app, Window& caller, const Label& label)
    -> Result<std::remove_cvref_t<decltype(WindowReport().*member)>, std::string> {
    return TRY(TRY(chosen(app, caller, label)).report()).*member;
}

Result<void, std::string> start_dragging(Window& window) {
    return window.start_dragging();
}

Result<void, std::string> note_unsaved(Window& window, const std::optional<std::string>& losses,
                                       bool is_saving, bool is_working) {
    // The link may hold no PageWindow. The note is then dropped, and the page still gets a
    // success.
    if (auto* page = window.link()->window)
        page->note_unsaved(losses, is_saving, is_working);
    return {};
}

// Also of a window whose page hangs: it told before.
Result<bool, std::string> has_unsaved(App& app, Window& caller, const Label& label) {
    const auto* page = TRY(chosen(app, caller, label)).link()->window;
    // A window without a PageWindow counts as having nothing unsaved; `is_working` treats it the
    // same way.
    return page && page->losses();
}

Result<bool, std::string> is_working(App& app, Window& caller, const Label& label) {
    const auto* page = TRY(chosen(app, caller, label)).link()->window;
    return page && page->is_working();
}

} // namespace

void register_window_commands(Commands& commands) {
    // For commands whose one argument is the label. The two registered directly below take none or
    // others, and act on the calling window.
    auto add = [&](const char* name, auto function) {
        commands.add("plugin:window|" + std::string(name), {"label"}, function, Mode::in_place);
    };
    add("show", tell<&Window::show>);
    add("close", tell<&Window::close>);
    add("minimize", tell<&Window::minimise>);
    add("toggle_maximize", tell<&Window::toggle_maximise>);
    // A second name for the same request.
    add("internal_toggle_maximize", tell<&Window::toggle_maximise>);
    add("is_fullscreen", ask<&WindowReport::isFullscreen>);
    add("is_maximized", ask<&WindowReport::isMaximised>);
    add("outer_position", ask<&WindowReport::position>);
    add("outer_size", ask<&WindowReport::size>);
    add("scale_factor", ask<&WindowReport::scaleFactor>);
    add("has_unsaved", has_unsaved);
    add("is_working", is_working);
    commands.add("plugin:window|start_dragging", {}, start_dragging, Mode::in_place);
    commands.add("plugin:window|note_unsaved", {"losses", "isSaving", "isWorking"}, note_unsaved,
                 Mode::in_place);
}

} // namespace velith::shell
