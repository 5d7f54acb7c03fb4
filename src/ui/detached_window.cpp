/*
 * Names the windows that hold detached tabs, forms the addresses of their pages and builds them
 * through Desktop. A plan becomes a floating definition, which is the common definition plus the
 * settings for a drag, and that is what gets opened. The label is the link between a window on the
 * screen and its id in the session model.
 */
#include "ui/detached_window.h"

#include "ui/desktop.h"
#include "ui/session/manager.h"
#include "utils/log.h"
#include "utils/text.h"

#include <chrono>
#include <fmt/format.h>

namespace velith::ui {

static constexpr std::string_view prefix = "detached-";

// The id "a1" gives "detached-a1".
std::string window_label(const std::optional<std::string>& window_id) {
    return window_id ? std::string(prefix) + *window_id : "main";
}

// The reverse of window_label for detached windows: "detached-a1" gives "a1", and "main" gives
// nothing.
std::optional<std::string> detached_window_id(std::string_view label) {
    return label.starts_with(prefix) ? std::optional<std::string>(label.substr(prefix.size())) : std::nullopt;
}

Result<std::string, std::string> detached_window_url(std::string_view id,
                                                     std::optional<std::string_view> window_type) {
    // The id goes into the address without escaping, so characters with a meaning there have to be
    // refused first.
    if (id.empty() || !text::is_url_safe(id))
        return Fail(fmt::format("Invalid window id: {:?}", id));
    if (!window_type)
        return fmt::format("/detached?window={}", id);
    // Only the check matters here. The parsed type is dropped, and the text goes into the address
    // as it was given.
    TRY(session::window_type_from_query(*window_type));
    return fmt::format("/detached?window={}&type={}", id, *window_type);
}

Result<shell::Window, std::string> get_detached_window(const shell::App& app, const std::string& id) {
    const auto label = window_label(id);
    if (auto window = app.window(label))
        return *std::move(window);
    return Fail(fmt::format("Window {} not found", label));
}

shell::WindowDefinition detached_definition(std::string label, std::string url, double width, double height) {
    return {.label = std::move(label),
            .url = std::move(url),
            .width = width,
            .height = height,
            .minWidth = 800,
            .minHeight = 500,
            .decorations = false};
}

shell::WindowDefinition floating_definition(const DeferredWindowParams& plan) {
    auto definition = detached_definition(plan.label, plan.url, plan.width, plan.height);
    definition.position = plan.corner;
    definition.keepAbove = true;
    definition.inTaskbar = false;
    definition.backgroundColor = plan.background_color;
    return definition;
}

Result<void, std::string>
create_detached_os_window_with_visibility(Desktop& desktop, const DeferredWindowParams& plan, bool visible) {
    using namespace std::chrono;
    auto definition = floating_definition(plan);
    definition.visible = visible;
    // The page learns from its address that it starts hidden. With "/detached?window=a1" the flag
    // is joined by "&". It is added to the definition alone, so the plan keeps the plain address.
    if (!visible)
        definition.url += plan.url.contains('?') ? "&startHidden=1" : "?startHidden=1";
    // The time covers the wait for the main thread as well as the building.
    const auto start = steady_clock::now();
    if (const auto built = desktop.open(definition); !built) {
        log::error("[drag::commands] Failed to create detached window: {}", built.error());
        return Fail("Failed to create detached window: " + built.error());
    }
    log::info("[drag::commands] Built detached window {} in {} ms", plan.label,
              duration_cast<milliseconds>(steady_clock::now() - start).count());
    return {};
}

} // namespace velith::ui
