#pragma once

#include "shell/app.h"
#include "shell/config.h"

#include <functional>
#include <string>

namespace velith::lib {

// What features decide when a window closes and when the program ends; nothing until one fills it in.
struct Hooks {
    std::function<bool(shell::Window&)> may_close; // false holds the window back
    std::function<void(const std::string& label)> window_destroyed;
    std::function<void()> close_session_logs; // waits 2 s at most
    std::function<void()> confirm_run;
};

// What the steps of start-up work on.
struct StartUp {
    shell::App app;
    const shell::AppConfig& config;
    std::string log_file; // the current one's name
    std::string program;  // its path, also after an update has replaced it
    Hooks hooks;
};

// Before the desktop is asked for anything.
void make_shared_state(StartUp& start_up);
// Once the windows are there, and before their pages can call.
void set_up(StartUp& start_up);

} // namespace velith::lib
