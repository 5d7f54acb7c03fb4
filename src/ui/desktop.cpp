/*
 * Turns requests that name a window by its label into calls on the shell's windows. No window
 * handle is kept between calls: the label is looked up anew, so a caller may go on using it after
 * the window has closed. Only opening, showing the main window and focusing report a failure to
 * the caller.
 */
#include "ui/desktop.h"

#include "ui/detached_window.h"
#include "ui/main_window.h"

namespace velith::ui {

Result<void, std::string> Desktop::open(const shell::WindowDefinition& definition) {
    TRY(app_.open(definition));
    return {};
}

// The qualified name picks the free function; the bare name would find this method instead.
Result<void, std::string> Desktop::show_main_window() {
    return ui::show_main_window(app_);
}

std::vector<std::string> Desktop::labels() const {
    return app_.labels();
}

// Empty both when the window is gone and when the shell can't report on it, so callers can't tell
// the two apart.
std::optional<shell::WindowReport> Desktop::report(Label label) const {
    if (const auto window = app_.window(label))
        if (const auto report = window->report())
            return *report;
    return std::nullopt;
}

void Desktop::move(Label label, shell::Point corner) {
    if (auto window = app_.window(label))
        (void)window->move(corner);
}

void Desktop::show(Label label, std::optional<shell::Point> corner) {
    if (auto window = app_.window(label))
        (void)(corner ? window->show_at(*corner) : window->show());
}

void Desktop::hide(Label label) {
    if (auto window = app_.window(label))
        (void)window->hide();
}

// A window that is gone counts as success, so an error here means that an existing window refused
// the focus.
Result<void, std::string> Desktop::focus(Label label) {
    auto window = app_.window(label);
    return window ? window->focus() : Result<void, std::string>();
}

// The shell call is a toggle and would restore a window that is already maximised, so the state is
// read first. Without a report nothing happens.
void Desktop::maximise(Label label) {
    const auto now = report(label);
    if (auto window = app_.window(label); window && now && !now->isMaximised)
        (void)window->toggle_maximise();
}

void Desktop::start_dragging(Label label) {
    if (auto window = app_.window(label))
        (void)window->start_dragging();
}

void Desktop::make_ordinary(Label label) {
    if (auto window = app_.window(label)) {
        (void)window->keep_above(false);
        (void)window->list_in_taskbar(true);
    }
}

void Desktop::prepare(Label label) {
    if (auto window = app_.window(label))
        (void)window->prepare();
}

// The plan's corner isn't applied here; the window gets its place when it is shown.
void Desktop::adopt(const DeferredWindowParams& plan) {
    auto window = app_.window(plan.label);
    if (!window)
        return;
    (void)window->resize(plan.width, plan.height);
    (void)window->set_restart_url(plan.url);
    if (plan.background_color)
        (void)window->set_background(*plan.background_color);
}

void Desktop::destroy(Label label) {
    if (auto window = app_.window(label))
        (void)window->destroy();
}

void Desktop::send(const std::optional<std::string>& label, std::string_view event, JsonText payload) {
    if (label)
        app_.emit_to(*label, event, payload);
    else
        app_.emit(event, payload);
}

} // namespace velith::ui
