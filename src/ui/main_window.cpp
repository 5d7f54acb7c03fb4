/*
 * Brings the main window forward, or opens it again from its built-in definition when the app no
 * longer has it. Only a missing definition, a failed build or a failed focus is reported; failures
 * to unminimise or show are dropped.
 */
#include "ui/main_window.h"

#include "utils/log.h"

#include <algorithm>

namespace velith::ui {

static Result<void, std::string> build_main_window(shell::App& app) {
    static const BuiltInWindows none;
    const auto* shared = app.state<BuiltInWindows>();
    // Without a registered configuration the static empty one stands in, so the search below fails
    // with an ordinary error.
    const auto& entries = (shared ? *shared : none).entries;
    const auto entry = std::ranges::find(entries, "main", &shell::WindowDefinition::label);
    if (entry == entries.end())
        return Fail(std::string("The app config has no main window"));
    log::info("[WINDOW] Building the main window again");
    // A copy, since the shared entries must keep their own decorations setting.
    auto definition = *entry;
    definition.decorations = false;
    if (const auto built = app.open(definition); !built)
        return Fail("Failed to build the main window: " + built.error());
    return {};
}

Result<void, std::string> show_main_window(shell::App& app) {
    auto window = app.window("main");
    if (!window)
        return build_main_window(app);
    (void)window->unminimise();
    (void)window->show();
    if (const auto focused = window->focus(); !focused)
        return Fail("Failed to focus the main window: " + focused.error());
    return {};
}

} // namespace velith::ui
