/*
 * Picks how strongly to call the user to a window: not at all if it has the focus, by its mark in
 * the task bar, or by a desktop notification as well. A click on the notification leads back to
 * the window through an id computed from its label.
 */
#include "ui/attention.h"

#include "shell/notifications.h"

#include <algorithm>

namespace velith::ui {

namespace {

bool has_focus(const std::optional<shell::Window>& window) {
    return window && window->report().value_or(shell::WindowReport()).isFocused;
}

// Below zero, where no agent's notification is.
std::int32_t notification_of(std::string_view label) {
    // The remainder is 0 to 2147483646, so the id is -1 to -2147483647 and fits. A label gives the
    // same id throughout a run.
    return -1 - static_cast<std::int32_t>(std::hash<std::string_view>()(label) % INT32_MAX);
}

} // namespace

bool mark_in_task_bar(const shell::App& app, const std::string& label) {
    auto window = app.window(label);
    if (window && !has_focus(window))
        (void)window->request_attention();
    return !window || std::ranges::none_of(app.labels(),
                                           [&](const auto& other) { return has_focus(app.window(other)); });
}

Result<void, std::string> call_attention(const shell::App& app, const shell::Window& window,
                                         const std::string& title, const std::string& body) {
    auto* desktop = app.state<shell::Notifications>();
    // The mark comes first in the condition, so it is made even where notifications aren't
    // available.
    if (!mark_in_task_bar(app, window.label()) || !desktop || !desktop->is_available())
        return {};
    return desktop->show(notification_of(window.label()), title, body);
}

void follow_notifications(const shell::App& app) {
    if (auto* desktop = app.state<shell::Notifications>())
        desktop->listen([app](std::int32_t id, std::string_view action) {
            // A hash can't be turned back into a label, so the listed labels are hashed again and
            // compared.
            for (const auto& label : app.labels())
                if (action == "tap" && notification_of(label) == id)
                    if (auto window = app.window(label))
                        (void)window->focus();
        });
}

} // namespace velith::ui
