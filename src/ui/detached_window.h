#pragma once

#include "shell/app.h"
#include "utils/json_type.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Every window on the screen but the main one shows a window of the session model, whose id is part of its
// label.
namespace velith::ui {

class Desktop;

// Without an id it is the main window's label.
std::string window_label(const std::optional<std::string>& window_id);
// Nothing for a label that isn't a detached window's.
std::optional<std::string> detached_window_id(std::string_view label);

Result<std::string, std::string> detached_window_url(std::string_view id,
                                                     std::optional<std::string_view> window_type);
Result<shell::Window, std::string> get_detached_window(const shell::App& app, const std::string& id);

// The plan of a window that isn't built yet, in logical pixels.
struct DeferredWindowParams {
    std::string label;
    std::string url;
    shell::Point corner;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::optional<shell::Colour> background_color;
};

// What all detached windows have in common.
shell::WindowDefinition detached_definition(std::string label, std::string url, double width, double height);
// For a window that is being dragged: above the others, and not in the taskbar.
shell::WindowDefinition floating_definition(const DeferredWindowParams& plan);

// Waits until the main thread has built the window, but not until its page has loaded.
Result<void, std::string>
create_detached_os_window_with_visibility(Desktop& desktop, const DeferredWindowParams& plan, bool visible);

} // namespace velith::ui

// Pages give the colour of a new window as a text.
template <>
inline constexpr auto velith::json::kind_of<velith::shell::Colour> = velith::json::Type::Kind::text;
