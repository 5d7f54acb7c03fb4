#pragma once

#include "error/ui_error.h"
#include "ui/session/pane_tree.h"
#include "utils/result.h"

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

// What happens to panes, as functions on the model: each checks everything before it writes, so a refusal
// leaves the model as it was.
namespace velith::ui::session {

// Which records a change has touched, each once.
struct PaneChange {
    std::vector<std::string> windows;
    std::vector<std::string> tabs;
    std::vector<std::string> removed_tabs;

    void window(const std::string& key);
    void tab(const std::string& id);
};

struct Owner {
    std::string tab_id;
    std::string window; // whose strip lists the owner
};

std::optional<std::string> window_key_of(const SessionState& state, const std::string& tab_id);
// A tab of a strip owns itself, a pane belongs to the tab that holds its layout.
std::optional<Owner> find_owner(const SessionState& state, const std::string& tab_id);
// The tab to activate in the window's strip for `tab_id`, which may be a pane inside it. Nothing when that
// tab is in another window.
std::optional<std::string> resolve_active(const SessionState& state, const std::string& window,
                                          const std::string& tab_id);
// The other tabs in the tab's own layout.
std::vector<std::string> pane_tab_ids(const SessionState& state, const std::string& tab_id);

Result<PaneChange, UiError> split_pane(SessionState& state, const std::string& tab_id,
                                       SplitOrientation orientation, bool new_first, Tab new_tab,
                                       std::string split_id);

struct Extraction {
    PaneChange change;
    Owner owner;          // of the pane, before it was taken out
    std::size_t position; // of the owner in the strip
};

// Takes the pane out of its layout; its tab is then in no strip and no layout.
Result<Extraction, UiError> extract_pane(SessionState& state, const std::string& tab_id);
Result<PaneChange, UiError> close_pane(SessionState& state, const std::string& tab_id);
Result<PaneChange, UiError> move_pane_to_tab(SessionState& state, const std::string& tab_id,
                                             const std::string& window, std::optional<std::size_t> index);

Result<PaneChange, UiError> place_pane(SessionState& state, const std::string& tab_id,
                                       const PanePlacement& placement, std::string split_id);

// `tab_id` may be any pane of the layout that is meant.
Result<PaneChange, UiError> set_pane_name(SessionState& state, const std::string& tab_id,
                                          const std::optional<std::string>& name);
Result<PaneChange, UiError> set_pane_ratio(SessionState& state, const std::string& tab_id,
                                           const std::string& split_id, double ratio);
Result<PaneChange, UiError> set_pane_broadcast(SessionState& state, const std::string& tab_id, bool enabled);

} // namespace velith::ui::session
