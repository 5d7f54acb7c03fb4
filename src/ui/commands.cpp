/*
 * Carries out the page's requests about windows: opening detached ones and file editors, finding
 * the window under a point, and moving, showing, focusing or closing them. register_commands binds
 * each function to the name the page calls it by. Requests that name a window by id mostly go
 * through get_detached_window, while those about the calling window take it as a parameter.
 * Failures come back as texts, and many are logged here too, since the shell's error alone doesn't
 * say what was tried.
 */
#include "ui/commands.h"

#include "ui/attention.h"
#include "ui/detached_window.h"
#include "ui/main_window.h"
#include "ui/spare.h"
#include "utils/log.h"

#include <algorithm>
#include <fmt/format.h>

namespace velith::ui {

// What the page sends when a tab is pulled out into a window of its own. The pointer and its
// offset within the window together give the window's corner.
struct DetachedWindowInput {
    std::string tabId; // the id of the window, in spite of its name
    double x = 0;      // of the pointer
    double y = 0;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    double tabOffsetX = 0; // from the window's corner to the pointer
    double tabOffsetY = 0;
    std::optional<std::string> windowType;
};
BOOST_DESCRIBE_STRUCT(DetachedWindowInput, (),
                      (tabId, x, y, width, height, tabOffsetX, tabOffsetY, windowType))

struct WindowAtPositionResult {
    // Has to be read before windowId, which is empty both for the main window and when nothing was
    // found.
    bool found = false;
    std::optional<std::string> windowId; // none for the main window
};
BOOST_DESCRIBE_STRUCT(WindowAtPositionResult, (), (found, windowId))

namespace {

using Done = Result<void, std::string>;
using Id = const std::string&;
using Length = std::optional<double>;
using shell::App;

// Puts what was tried in front of the shell's error text.
Done worded(std::string_view tried, const Done& request) {
    // Success passes through unchanged. An error "gone" under "Failed to show window" becomes
    // "Failed to show window: gone".
    return request ? Done() : Fail(fmt::format("{}: {}", tried, request.error()));
}

Result<std::string, std::string> create_detached_window(App& app, Id id,
                                                        std::optional<shell::Colour> colour) {
    log::info("[WINDOW] Creating detached window with ID: {}", id);
    auto definition = detached_definition(window_label(id), "/detached?window=" + id, 1000, 700);
    definition.backgroundColor = colour;
    // The label is made from the id and identifies the window, so a second request for the same id
    // is refused before anything is opened.
    if (app.window(definition.label)) {
        log::warn("[WINDOW] Window for tab {} already exists", id);
        return Fail(fmt::format("Window for tab {} already exists", id));
    }
    if (const auto built = app.open(definition); !built) {
        log::error("[WINDOW] Failed to create detached window for tab {}: {}", id, built.error());
        return Fail("Failed to create window: " + built.error());
    }
    log::info("[WINDOW] Successfully created detached window: {}", definition.label);
    return definition.label;
}

Done create_detached_window_at_position(App& app, const DetachedWindowInput& input) {
    log::info("[WINDOW] Creating detached window for tab {} at ({}, {}) with size {}x{}, tab offset ({}, {})",
              input.tabId, input.x, input.y, input.width, input.height, input.tabOffsetX, input.tabOffsetY);
    // The corner is the pointer less its offset, which keeps the tab under the pointer: a pointer
    // at (500, 300) with an offset of (40, 10) puts the corner at (460, 290). If no URL can be
    // made for the window type, TRY returns here and no window opens.
    const DeferredWindowParams plan{.label = window_label(input.tabId),
                                    .url = TRY(detached_window_url(input.tabId, input.windowType)),
                                    .corner = {input.x - input.tabOffsetX, input.y - input.tabOffsetY},
                                    .width = input.width,
                                    .height = input.height};
    if (const auto built = app.open(floating_definition(plan)); !built) {
        log::error("[WINDOW] Failed to create detached window: {}", built.error());
        return Fail("Failed to create detached window: " + built.error());
    }
    log::info("[WINDOW] Successfully created detached window: {}", plan.label);
    return {};
}

// The point is in physical pixels. Hidden windows count as well.
Result<WindowAtPositionResult, std::string>
get_window_at_position(App& app, double x, double y, const std::optional<std::string>& excluded) {
    // The first match in the order of app.labels() is the answer, also where windows overlap.
    for (const auto& label : app.labels()) {
        const auto id = detached_window_id(label);
        const auto window = app.window(label);
        // A detached window is skipped when its id is the excluded one. A label without such an id
        // counts only if it is "main", so the main window can't be excluded, and other windows of
        // the program are never reported.
        if (!window || (id ? id == excluded : label != "main"))
            continue;
        // One window that can't report its place ends the whole search with an error, even if a
        // later one would have matched.
        const auto report = window->report();
        if (!report)
            return Fail("Failed to get window position: " + report.error());
        const double across = x - report->position.x;
        const double down = y - report->position.y;
        // Both edges belong to the window: with its left edge at 100 and a width of 800, each x
        // from 100 to 900 is inside.
        if (across >= 0 && across <= report->size.width && down >= 0 && down <= report->size.height) {
            log::info("[WINDOW] Found window at position ({}, {}): {}", x, y, log::shown(id));
            return WindowAtPositionResult{true, id};
        }
    }
    log::info("[WINDOW] No window found at position ({}, {})", x, y);
    return WindowAtPositionResult();
}

Done open_file_editor_window(App& app, Id id, Length source_x, Length source_y, Length source_width,
                             Length source_height, std::optional<shell::Colour> colour) {
    log::info("[WINDOW] Opening file editor window for window ID: {}", id);
    // The new window takes the size of its source, but at least 800 by 500. A source of 600 by 900
    // gives 800 by 900, and without a source size it is 1100 by 750.
    auto definition = detached_definition(
        window_label(id), fmt::format("/detached?window={}&type=file-editor", id),
        std::max(source_width.value_or(1100), 800.0), std::max(source_height.value_or(750), 500.0));
    // Shifted so that the source's corner stays visible: a source at (200, 100) gives (230, 130).
    // If either coordinate is missing, the position stays as detached_definition has left it.
    if (source_x && source_y)
        definition.position = shell::Point{*source_x + 30, *source_y + 30};
    definition.backgroundColor = colour;
    if (app.window(definition.label))
        return Fail(fmt::format("Window {} already exists", definition.label));
    if (const auto built = app.open(definition); !built)
        return Fail("Failed to create window: " + built.error());
    log::info("[WINDOW] Successfully opened file editor window: {}", definition.label);
    return {};
}

// Works on the window it is given and takes no id. The check on the label keeps the main window
// from being destroyed this way.
Done close_detached_window(shell::Window& window) {
    if (!detached_window_id(window.label()))
        return Fail(std::string("Only a detached window closes itself here"));
    log::info("[WINDOW] Closing detached window: {}", window.label());
    const auto closed = worded("Failed to close window", window.destroy());
    if (closed)
        log::info("[WINDOW] Successfully closed detached window");
    else
        log::error("[WINDOW] {}", closed.error());
    return closed;
}

// Turns a floating window into an ordinary one: it no longer stays above the others, and the task
// bar lists it. If the first step fails, the second isn't tried.
Done finalize_detached_window(App& app, Id id) {
    log::info("[WINDOW] Finalizing detached window {}", id);
    auto window = TRY(get_detached_window(app, id));
    TRY(worded("Failed to set always_on_top", window.keep_above(false)));
    TRY(worded("Failed to set skip_taskbar", window.list_in_taskbar(true)));
    log::info("[WINDOW] Successfully finalized detached window");
    return {};
}

// The shared path of focus, show and hide, which differ only in the Window method passed as
// request. The verb goes into both texts, but only the log names the window. An id without a
// detached window returns early, with the error of get_detached_window.
Done tell(App& app, Id id, std::string_view verb, Done (shell::Window::*request)()) {
    auto window = TRY(get_detached_window(app, id));
    const auto told = (window.*request)();
    if (!told)
        log::error("[WINDOW] Failed to {} window {}: {}", verb, window.label(), told.error());
    return worded(fmt::format("Failed to {} window", verb), told);
}

Done focus_detached_window(App& app, Id id) {
    // TRY leaves on failure, so the line below is logged only for a window that took the request.
    TRY(tell(app, id, "focus", &shell::Window::focus));
    log::info("[WINDOW] Focused detached window {}", window_label(id));
    return {};
}

Done show_detached_window(App& app, Id id) {
    return tell(app, id, "show", &shell::Window::show);
}

Done hide_detached_window(App& app, Id id) {
    return tell(app, id, "hide", &shell::Window::hide);
}

// Takes the pointer and its offset, like the creation at a position: x 640 with an offset of 40
// moves the left edge to 600. Only failures are logged.
Done update_detached_window_position(App& app, Id id, double x, double y, double offset_x, double offset_y) {
    const auto moved = TRY(get_detached_window(app, id)).move({x - offset_x, y - offset_y});
    if (!moved)
        log::error("[WINDOW] Failed to update window position: {}", moved.error());
    return worded("Failed to update position", moved);
}

Done hold_keys_for_tab(shell::Window& window) {
    return window.hold_keys();
}

Done take_keys_for_tab(shell::Window& window) {
    return window.take_keys();
}

// The label is taken from the window itself and not from the page's input, so a page can report
// only its own window as ready.
Done spare_window_ready(SpareWindow& spare, const shell::Window& window) {
    spare.mark_ready(window.label());
    return {};
}

} // namespace

// These names are what the page calls, so renaming one means changing the page as well. The last
// two functions are defined outside this file's unnamed namespace, but are registered in the same
// way.
void register_commands(shell::Commands& commands) {
    commands.add("create_detached_window", create_detached_window);
    commands.add("create_detached_window_at_position", create_detached_window_at_position);
    commands.add("get_window_at_position", get_window_at_position);
    commands.add("open_file_editor_window", open_file_editor_window);
    commands.add("close_detached_window", close_detached_window);
    commands.add("finalize_detached_window", finalize_detached_window);
    commands.add("focus_detached_window", focus_detached_window);
    commands.add("show_detached_window", show_detached_window);
    commands.add("hide_detached_window", hide_detached_window);
    commands.add("update_detached_window_position", update_detached_window_position);
    commands.add("spare_window_ready", spare_window_ready);
    commands.add("hold_keys_for_tab", hold_keys_for_tab);
    commands.add("take_keys_for_tab", take_keys_for_tab);
    commands.add("call_attention", call_attention);
    commands.add("show_main_window", show_main_window);
}

} // namespace velith::ui
