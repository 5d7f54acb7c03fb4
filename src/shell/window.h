#pragma once

#include "shell/colour.h"
#include "utils/result.h"

#include <boost/describe/class.hpp>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

namespace velith::shell {

// Positions and sizes on the screen, in physical pixels.
struct Position {
    std::int32_t x = 0;
    std::int32_t y = 0;

    bool operator==(const Position&) const = default;
};

struct Size {
    std::uint32_t width = 0;
    std::uint32_t height = 0;

    bool operator==(const Size&) const = default;
};

BOOST_DESCRIBE_STRUCT(Position, (), (x, y))
BOOST_DESCRIBE_STRUCT(Size, (), (width, height))

// What a window last reported of itself.
struct WindowReport {
    Position position;      // of the outer top-left corner
    Size size;              // with its frame
    double scaleFactor = 1; // physical pixels in a logical one
    bool isVisible = false;
    bool isFocused = false;
    bool isMaximised = false;
    bool isMinimised = false;
    bool isFullscreen = false;
    bool isOnShownDesktop = true; // false on a virtual desktop that is out of sight
    bool isPlaceKnown = true;     // under Wayland no program learns where its windows are

    bool operator==(const WindowReport&) const = default;
};

// In logical pixels.
struct Point {
    double x = 0;
    double y = 0;

    bool operator==(const Point&) const = default;
};

// What a window is built from. Sizes and the position are logical pixels; width and height are those of the
// content.
struct WindowDefinition {
    std::string label = "main";
    std::string url = "index.html"; // a path of the embedded front end, with its query
    std::string title = "velith";
    double width = 800;
    double height = 600;
    std::optional<double> minWidth;
    std::optional<double> minHeight;
    std::optional<Point> position; // the desktop places the window when there is none
    bool visible = true;
    bool resizable = true;
    bool decorations = true;
    bool keepAbove = false;
    bool inTaskbar = true;
    std::optional<Colour> backgroundColor; // of the window and of its page before it has drawn
};

class PageWindow;
struct WindowLink;

// A handle on one window, cheap to copy, usable from any thread. Requests are carried out by the main thread
// in the order in which they were made, so nothing here waits. All fail once the window is gone.
class Window {
  public:
    explicit Window(std::shared_ptr<WindowLink> link, std::uint64_t load = 0);

    const std::string& label() const;

    // The load of the window's page that made the call; 0 if this handle doesn't come from a call.
    std::uint64_t load() const { return load_; }

    // The token is asked to stop when the page that made the call is gone.
    std::stop_token page_end() const;

    Result<void, std::string> show();
    Result<void, std::string> show_at(Point position); // also where it hangs over the edge of the screen
    Result<void, std::string> hide();
    // Lets a hidden window draw its page once where nobody sees it, which makes the first `show` much faster.
    Result<void, std::string> prepare();
    Result<void, std::string> minimise();
    Result<void, std::string> unminimise();
    Result<void, std::string> toggle_maximise();
    Result<void, std::string> focus();
    // Moves the window's outer top-left corner to the position. This replaces an earlier move that the main
    // thread hasn't carried out yet.
    Result<void, std::string> move(Point position);
    Result<void, std::string> resize(double width, double height);
    Result<void, std::string> keep_above(bool on);
    Result<void, std::string> list_in_taskbar(bool on);
    Result<void, std::string> set_background(Colour colour);
    Result<void, std::string> set_restart_url(std::string url); // what is loaded when the page has crashed
    Result<void, std::string> request_attention();              // until the window gets the focus
    Result<void, std::string> start_dragging();
    Result<void, std::string> hold_keys(); // holds the keys typed in any window until one takes them
    Result<void, std::string> take_keys();
    Result<void, std::string> close();   // as its close button does: a page that listens for it decides
    Result<void, std::string> destroy(); // at once, without a question

    Result<WindowReport, std::string> report() const;

    const std::shared_ptr<WindowLink>& link() const { return link_; }

  private:
    Result<void, std::string> request(std::function<void(PageWindow&)> work) const;

    std::shared_ptr<WindowLink> link_;
    std::uint64_t load_;
};

} // namespace velith::shell
