/*
 * Registers the commands through which a page reaches beyond its own document: opening addresses,
 * ending or restarting the program, keeping window places, logging and asking for deep links. A
 * command is a free function or lambda; its first parameters are shell objects such as App or
 * Opener, and those after them match the names given to `add`, in the same order. A change to one
 * list therefore needs the same change to the other.
 */
#include "shell/access.h"
#include "shell/commands.h"
#include "shell/deep_links.h"
#include "shell/opener.h"
#include "shell/page_window.h"
#include "shell/saved_windows.h"
#include "shell/shell_commands.h"
#include "utils/log.h"

#include <algorithm>

namespace velith::shell {

namespace {

// TRY leaves with the error of a failed check, so a refused address doesn't get as far as the
// opener.
Result<void, std::string> open_url(AccessAuthority& access, Opener& opener, const std::string& url,
                                   const std::optional<std::string>& with) {
    TRY(access.check_opening(url, with));
    return opener.open_url(url);
}

Result<void, std::string> reveal(Opener& opener, const std::string& path) {
    return opener.reveal(path);
}

// A page that gives no code ends the program with 0, the status for success.
Result<void, std::string> exit(App& app, const std::optional<std::int32_t>& code) {
    app.exit(code.value_or(0));
    return {};
}

Result<void, std::string> restart(App& app) {
    app.restart();
    return {};
}

// Levels from 1, trace, to 5, error.
Result<void, std::string> write_log(Window& window, std::uint8_t level, const std::string& message,
                                    const std::optional<std::string>& location) {
    constexpr log::Level levels[] = {log::Level::trace, log::Level::debug, log::Level::info, log::Level::warn,
                                     log::Level::error};
    // Clamping keeps the index inside the table whatever number the page sends: 0 becomes trace, 9
    // becomes error, and 3 picks levels[2], info.
    const auto chosen = levels[std::clamp<int>(level, 1, 5) - 1];
    std::string line = "[Page " + window.label() + "] " + message;
    // A missing location and an empty one both leave out the parentheses; otherwise a line reads
    // "[Page main] saved (app.js:3)".
    if (location && !location->empty())
        line += " (" + *location + ')';
    log::write(chosen, line);
    return {};
}

// The work is a template argument, so that each use is an ordinary function of App, which `add`
// takes like the others.
template <void (PageWindow::*work)()>
Result<void, std::string> for_each_window(App& app) {
    // The lookup by label can come back empty, and a link may hold no PageWindow. Such windows are
    // passed over, and the command still succeeds.
    for (const auto& label : app.labels())
        if (auto window = app.window(label); window && window->link()->window)
            (window->link()->window->*work)();
    return {};
}

Result<std::optional<DeepLinks::Links>, std::string> current_links(DeepLinks& links) {
    return links.current();
}

} // namespace

void register_desktop_commands(Commands& commands) {
    commands.add("plugin:opener|open_url", {"url", "with"}, open_url);
    commands.add("plugin:opener|reveal_item_in_dir", {"path"}, reveal);
    commands.add("plugin:process|exit", {"code"}, exit);
    commands.add("plugin:process|restart", {}, restart);
    commands.add("plugin:window-state|filename", {},
                 []() -> Result<std::string, std::string> { return SavedWindows::file_name; });
    commands.add("plugin:window-state|save_window_state", {}, for_each_window<&PageWindow::save_place>,
                 Mode::in_place);
    commands.add("plugin:window-state|restore_state", {}, for_each_window<&PageWindow::restore_place>,
                 Mode::in_place);
    commands.add("plugin:log|log", {"level", "message", "location"}, write_log, Mode::in_place);
    commands.declare_event<DeepLinks::Links>("deep-link://new-url");
    // A page that didn't listen yet when the event went out can ask here for the links that came
    // last.
    commands.add("plugin:deep-link|get_current", {}, current_links);
    commands.add("plugin:notification|is_permission_granted", {},
                 []() -> Result<bool, std::string> { return true; });
}

} // namespace velith::shell
