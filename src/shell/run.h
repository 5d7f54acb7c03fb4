#pragma once

#include "shell/app.h"
#include "shell/assets.h"
#include "shell/dispatcher.h"
#include "shell/security_policy.h"

typedef struct _WebKitWebContext WebKitWebContext;
typedef struct _WebKitWebView WebKitWebView;

namespace velith::shell {

// What only the program for tests has: it lets a driver take over the first window.
struct Automation {
    std::string page_script;
    std::function<void(WebKitWebContext*, std::function<WebKitWebView*()> first_view)> start;
};

// What start-up hands to the shell.
struct Setup {
    std::string program;                   // the executable's path, for a restart
    std::vector<std::string> command_line; // the arguments with which a restart starts it
    std::vector<WindowDefinition> windows; // opened at once
    std::string page_script;               // runs in every window before the page's own scripts
    const AssetTable* assets = nullptr;
    std::optional<CspPolicy> policy;
    std::string development_server; // pages come from there, if it is given
    std::optional<Automation> automation;

    // All these functions run on the main thread.
    std::function<void()> desktop_found;  // there is a display, and no window yet
    std::function<void(Invocation)> call; // a page calls a command
    std::function<void()> ready;          // the windows are there, no page has called yet
    std::function<void(const std::string& label)> window_destroyed; // it is gone from the list of windows
    // Returns true when it has dealt with the crash itself. Otherwise the page is loaded again, or the
    // program ends if the page keeps crashing.
    std::function<bool(const std::string& label, bool keeps_crashing)> page_crashed;
    std::function<void()> ending; // the windows are still there
    std::function<void()> ended;  // runs last, when the tasks have ended
};

// Opens the windows, runs the main loop until the program ends, and never returns.
[[noreturn]] void run(App app, Setup setup);

// Replaces this process by the program that is at that path now. The process keeps its id.
[[noreturn]] void start_again(const std::string& program, std::vector<std::string> command_line);

} // namespace velith::shell
