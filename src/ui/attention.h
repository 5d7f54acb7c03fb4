#pragma once

#include "shell/app.h"

#include <string>

// Telling the user of something that happened in a window of velith while they look at another program.
namespace velith::ui {

// Marks the window in the task bar unless it has the focus. True when the user sees nothing of that: no
// window of velith has the focus, or this one is closed.
bool mark_in_task_bar(const shell::App& app, const std::string& label);

// Also shows a notification of the desktop when the user sees nothing else. Each window has one at a time.
Result<void, std::string> call_attention(const shell::App& app, const shell::Window& window,
                                         const std::string& title, const std::string& body);

// Has a click on such a notification bring its window forward. Once, on the main thread.
void follow_notifications(const shell::App& app);

} // namespace velith::ui
