#pragma once

#include "shell/app.h"
#include "shell/config.h"

#include <functional>
#include <string>

namespace velith::lib {

// What runs when a window closes and when the program ends. make_shared_state sets them all.
struct Hooks {
    std::function<void(const std::string& label)> window_destroyed;
    std::function<bool(const std::string& label, bool keeps_crashing)> page_crashed; // true: window closed
    std::function<void()> close_session_logs;                                        // waits 2 s at most
    std::function<void()> end_transfers;                                             // waits 5 s at most
    std::function<void()> remove_edit_copies;
    std::function<void()> confirm_run;
};

// What the steps of start-up work on.
struct StartUp {
    shell::App app;
    const shell::AppConfig& config;
    std::string log_file; // the name of this run's log file
    std::string program;  // velith's own path, read before an update can replace the file
    Hooks hooks;
};

// Runs before GTK is initialised.
void make_shared_state(StartUp& start_up);
// Runs once the windows are there, and before their pages can call the back end.
void set_up(StartUp& start_up);

} // namespace velith::lib
