#pragma once

#include "shell/window.h"
#include "ui/detached_window.h"
#include "ui/drag/types.h"

#include <chrono>
#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>

namespace velith::ui::drag {

using shell::Point;
using Instant = std::chrono::steady_clock::time_point;

enum class DragMachineState : std::uint8_t {
    Idle,
    LocalReorder,   // within its own strip, which is the page's business
    FloatingWindow, // its own window follows the pointer
    Ghost,          // shown in the strip of another window
    PaneDock,       // offered to the panes of another window
};

// The window whose panes lie under the pointer.
struct PaneHover {
    std::string label;
    Point pointer; // from its corner
};

// What has to happen to the windows after the pointer was read.
struct DragAction {
    enum Kind : std::uint8_t {
        Nothing,
        MoveWindow,
        GhostEnter,
        GhostUpdate,
        GhostExitAndMove,
        GhostSwitch,
        PaneEnter,
        PaneUpdate,
        PaneExitAndMove,
        PaneExitGhostEnter,
    };

    Kind kind = Nothing;
    std::string target; // the label of the window that is entered or updated
    Point point;        // the pointer in the target; without a target the corner of the floating window
    std::optional<std::size_t> insert_index;
    std::optional<std::string> ghost_to_exit;
    std::optional<std::string> pane_to_exit;
};

// The window that carries the dragged tab.
struct Carrier {
    std::optional<std::string> id;                // none for the main window
    Point tab_offset;                             // from its corner to the pointer
    std::optional<DeferredWindowParams> deferred; // for one that was made for this drag
    bool is_opened = false;                       // it exists as a real window, not only in the model
    bool is_show_pending = false;                 // it is hidden, and shows with its next move
    std::optional<shell::WindowReport> at_start;  // its state before the drag; none if the drag made it

    std::string label() const { return window_label(id); }

    Point corner_at(Point pointer) const { return {pointer.x - tab_offset.x, pointer.y - tab_offset.y}; }
};

struct EndedDrag {
    DragEndPayload payload;
    std::optional<std::string> tab_id;
    Carrier floating;
    std::optional<std::string> ghost_window;
    std::optional<std::string> pane_window;
    std::optional<session::PanePlacement> placement;
};

// The memory of the one drag that can be under way. It touches no window and reads no clock: it is told what
// lies under the pointer, and answers what should happen.
class DragCoordinator {
  public:
    void start_local_reorder(session::Tab tab, std::optional<std::string> window_id, bool allow_mixed_tabs,
                             Point pointer, double grab_offset);
    void enter_floating_window(Carrier window);

    // Holds an insert index for 50 ms, so that the gap in a strip doesn't flicker.
    std::optional<session::DropTarget> stabilize_drop_target(std::optional<session::DropTarget> candidate,
                                                             Instant now);
    // `corner` is that of the drop target's window.
    DragAction update_position_over_panes(const std::optional<session::DropTarget>& target, Point corner,
                                          const std::optional<PaneHover>& hover, Point pointer);
    // Ignored unless the tab is over the panes of the window with this label.
    void set_pane_placement(const std::string& label, std::optional<session::PanePlacement> placement);

    // Leaves the coordinator idle, and asks the poll task to stop.
    EndedDrag finish(DragEndPayload payload);

    DragMachineState state() const { return state_; }

    // A reorder doesn't count: nothing tells the back end of its end.
    bool is_dragging() const { return state_ > DragMachineState::LocalReorder; }

    const std::optional<session::Tab>& tab() const { return tab_; }

    bool allows_mixed_tabs() const { return allow_mixed_tabs_; }

    double grab_offset() const { return grab_offset_; }

    // What the session model's hit test needs to know of the drag.
    session::DragState query(Point pointer) const;

    std::stop_token stop_token() const { return stop_.get_token(); }

    Carrier floating;

  private:
    struct StableTarget {
        std::string window; // "main" for the main window
        std::optional<std::size_t> index;
        Instant since;
    };

    DragAction enter_pane_dock(const PaneHover& hover, DragAction exits);

    DragMachineState state_ = DragMachineState::Idle;
    std::string target_; // the other window's label, in the states Ghost and PaneDock
    std::optional<session::Tab> tab_;
    bool allow_mixed_tabs_ = false;
    double grab_offset_ = 0;
    Point last_pointer_;
    std::optional<StableTarget> stable_;
    std::optional<session::PanePlacement> placement_;
    std::stop_source stop_;
};

} // namespace velith::ui::drag
