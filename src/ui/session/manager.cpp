/*
 * Keeps the windows, tabs and bounds of the session in one SessionState and tells the pages about
 * changes. Windows are stored under a key: their id, or "main" for the main window, which has
 * none. An operation checks what it needs, alters the state, calls raise_version and only then
 * broadcasts, as the event takes its number from the state. Pane operations leave the work to
 * functions of the same name in the namespace and pass the result through finish_pane_change.
 * Bounds stand apart: registering them neither raises the version nor sends an event.
 */
#include "ui/session/manager.h"

#include "ui/session/events.h"
#include "ui/session/tab_strip.h"
#include "utils/clock.h"
#include "utils/id.h"
#include "utils/log.h"

#include <algorithm>
#include <fmt/ranges.h>
#include <limits>
#include <ranges>
#include <utility>

namespace velith::ui::session {

namespace {

const std::string main_window = "main";

// Returns a reference into the argument or to main_window, so the argument must outlive it.
const std::string& key_of(const std::optional<std::string>& window_id) {
    return window_id ? *window_id : main_window;
}

std::int64_t now_in_seconds() {
    return system_time().utc_ms() / 1000;
}

// For the log.
std::string shown(const PanePlacement& placement) {
    // The side's underlying value is the index, so the words must keep the order of its
    // enumerators.
    constexpr std::string_view sides[] = {"Left", "Right", "Top", "Bottom"};
    const auto with_side = [&](std::string_view kind, const auto& place) {
        return fmt::format("{} {{ target: {:?}, side: {} }}", kind, place.target,
                           sides[std::to_underlying(place.side)]);
    };
    if (const auto* beside = std::get_if<PlaceBeside>(&placement))
        return with_side("Beside", *beside);
    if (const auto* edge = std::get_if<PlaceAtEdge>(&placement))
        return with_side("Edge", *edge);
    return fmt::format("Swap {{ target: {:?} }}", std::get<PlaceBySwap>(placement).target);
}

// config.id is not read here: the caller settles the id first, since the config may come without
// one.
Tab tab_from_config(std::string id, CreateTabConfig config) {
    return {
        .id = std::move(id),
        .title = std::move(config.title),
        .type = config.tabType,
        .status = config.status,
        .sshSessionId = std::move(config.sshSessionId),
        .sftpSessionId = std::move(config.sftpSessionId),
        .hostId = std::move(config.hostId),
        .metadata = std::move(config.metadata),
        .createdAt = now_in_seconds(),
    };
}

} // namespace

SessionManager::SessionManager(shell::App app) : app_(std::move(app)) {
    // The main window is there from the start and gets no id, so events about it carry a null one.
    state_.windows.emplace(main_window, Window{.label = main_window, .createdAt = now_in_seconds()});
}

// The pointer leads into the map and holds only until that window is removed.
SessionManager::Answer<Window*> SessionManager::window(const std::string& key) {
    const auto found = state_.windows.find(key);
    if (found == state_.windows.end())
        return Fail(UiError::WindowNotFound(key));
    return &found->second;
}

void SessionManager::raise_version() {
    // Stays at the highest value instead of wrapping to 0, so a version never goes down.
    if (state_.version != std::numeric_limits<std::uint64_t>::max())
        ++state_.version;
}

template <class Event>
void SessionManager::broadcast_event_with_version(Event event) {
    // Overwrites whatever version the event came with. Events of one operation share a number:
    // from version 7, closing a tab with two panes sends three TabClosed events, all with 8.
    event.version = state_.version;
    app_.emit(Event::name, event);
}

SessionManager::Answer<void> SessionManager::finish_pane_change(Answer<PaneChange> result) {
    // A refused change returns here, before the version is raised or a page is told.
    auto change = TRY(std::move(result));
    PanesChanged event{.removedTabIds = std::move(change.removed_tabs)};
    // The change names only keys and ids. The copies are taken from the state as it is now, and an
    // entry that no longer exists is left out.
    for (const auto& key : change.windows)
        if (const auto window = state_.windows.find(key); window != state_.windows.end())
            event.windows.push_back(window->second);
    for (const auto& id : change.tabs)
        if (const auto tab = state_.tabs.find(id); tab != state_.tabs.end())
            event.tabs.push_back(tab->second);
    raise_version();
    broadcast_event_with_version(std::move(event));
    return {};
}

SessionManager::Answer<std::string> SessionManager::create_window(std::optional<WindowType> type) {
    return create_window_with_id(id::generate(), type);
}

SessionManager::Answer<std::string> SessionManager::create_window_with_id(Id id,
                                                                          std::optional<WindowType> type) {
    // "main" is refused too, since the constructor put it in the map.
    if (state_.windows.contains(id))
        return Fail(UiError::InvalidWindowState(fmt::format("Window {} already exists", id)));
    log::debug("[SessionManager] create_window: Creating window {}", id);
    const Window window{.id = id,
                        .label = "detached-" + id,
                        .createdAt = now_in_seconds(),
                        .windowType = type.value_or(WindowType::connection)};
    state_.windows.emplace(id, window);
    raise_version();
    broadcast_event_with_version(WindowCreated{window});
    log::info("[SessionManager] create_window: Created window {}", id);
    return id;
}

SessionManager::Answer<void> SessionManager::close_window(Id id) {
    log::debug("[SessionManager] close_window: Closing window {}", id);
    // An absent window id resolves to this entry, so it has to stay.
    if (id == main_window)
        return Fail(UiError::InvalidWindowState("Cannot close main window"));
    // extract takes the entry out of the map but keeps the window alive in closed, whose tab list
    // is needed below. Closing a window a second time succeeds and sends nothing.
    const auto closed = state_.windows.extract(id);
    if (!closed) {
        log::debug("[SessionManager] close_window: Window {} already closed (no-op)", id);
        return {};
    }
    const bool had_bounds = state_.bounds.erase(id) > 0;
    log::info("[SessionManager] close_window: Removed window '{}' and its bounds (bounds_existed: {}). "
              "Remaining windows: {}, Remaining bounds: {}",
              id, had_bounds, std::views::keys(state_.windows), std::views::keys(state_.bounds));

    // The loop walks the window's own list while tab_ids grows, as appending to the vector being
    // walked would invalidate its iterators. Panes are looked up before anything is erased,
    // because a layout is stored in its tab.
    auto tab_ids = closed.mapped().tabIds;
    for (const auto& tab_id : closed.mapped().tabIds)
        std::ranges::copy(pane_tab_ids(state_, tab_id), std::back_inserter(tab_ids));
    for (const auto& tab_id : tab_ids)
        state_.tabs.erase(tab_id);
    raise_version();
    broadcast_event_with_version(WindowClosed{id, std::move(tab_ids)});
    log::info("[SessionManager] close_window: Closed window {}", id);
    return {};
}

SessionManager::Answer<void> SessionManager::set_window_type(OptionalId id, WindowType type) {
    Window* changed = TRY(window(key_of(id)));
    changed->windowType = type;
    raise_version();
    broadcast_event_with_version(WindowTypeSet{*changed});
    log::info("[SessionManager] set_window_type: Updated window {}", log::shown(id));
    return {};
}

SessionManager::Answer<Window> SessionManager::get_window(OptionalId id) const {
    const auto found = state_.windows.find(key_of(id));
    if (found == state_.windows.end())
        return Fail(UiError::WindowNotFound(key_of(id)));
    return found->second;
}

// An unknown window gives an empty list, and an id with no stored tab is skipped. The order is
// that of the strip.
std::vector<Tab> SessionManager::get_window_tabs(OptionalId id) const {
    std::vector<Tab> tabs;
    if (const auto window = state_.windows.find(key_of(id)); window != state_.windows.end())
        for (const auto& tab_id : window->second.tabIds)
            if (const auto tab = state_.tabs.find(tab_id); tab != state_.tabs.end())
                tabs.push_back(tab->second);
    return tabs;
}

std::optional<Tab> SessionManager::get_tab(Id id) const {
    const auto tab = state_.tabs.find(id);
    return tab == state_.tabs.end() ? std::nullopt : std::optional(tab->second);
}

SessionManager::Answer<Tab> SessionManager::create_tab(OptionalId window_id, CreateTabConfig config) {
    const auto id = id::or_generate(config.id);
    log::debug("[SessionManager] create_tab: Creating tab {} in window {}", id, log::shown(window_id));
    // The window is looked up before the tab is stored, so a refusal leaves no tab without a
    // window.
    const auto home = window(key_of(window_id));
    if (!home) {
        log::error("[SessionManager] create_tab: Window not found: {}", key_of(window_id));
        return Fail(home.error());
    }
    const auto tab = tab_from_config(id, std::move(config));
    state_.tabs.insert_or_assign(id, tab);
    insert_into(**home, id, std::nullopt);
    // A window without an active tab takes the new one, and no ActiveTabChanged goes out for this.
    // Otherwise the active tab stays.
    if (!(*home)->activeTabId)
        (*home)->activeTabId = id;
    raise_version();
    broadcast_event_with_version(TabCreated{tab, window_id});
    log::info("[SessionManager] create_tab: Created tab {} in window {}", id, log::shown(window_id));
    return tab;
}

SessionManager::Answer<Tab> SessionManager::update_tab(Id id, TabUpdates updates) {
    const auto found = state_.tabs.find(id);
    if (found == state_.tabs.end())
        return Fail(UiError::TabNotFound(id));
    Tab& tab = found->second;
    // Writes only the fields that came with a value. The version rises and the event goes out even
    // if none did.
    const auto apply = [](auto& update, auto& value) {
        if (update)
            value = *std::move(update);
    };
    apply(updates.title, tab.title);
    apply(updates.tabType, tab.type);
    apply(updates.status, tab.status);
    apply(updates.sshSessionId, tab.sshSessionId);
    apply(updates.sftpSessionId, tab.sftpSessionId);
    apply(updates.hostId, tab.hostId);
    apply(updates.metadata, tab.metadata);
    raise_version();
    broadcast_event_with_version(TabUpdated{tab});
    return tab;
}

SessionManager::Answer<void> SessionManager::close_tab(Id id) {
    log::debug("[SessionManager] close_tab: Closing tab {}", id);
    if (!state_.tabs.contains(id)) {
        log::error("[SessionManager] close_tab: Tab not found: {}", id);
        return Fail(UiError::TabNotFound(id));
    }
    // If owner->tab_id is another tab, id is a pane inside it, and the layout has to be changed as
    // well. session:: is needed there because the plain name would find the member function.
    const auto owner = find_owner(state_, id);
    if (owner && owner->tab_id != id)
        return finish_pane_change(session::close_pane(state_, id));

    // Read while the tab is still stored, because its layout goes with it.
    const auto panes = pane_tab_ids(state_, id);
    for (const auto& pane : panes)
        state_.tabs.erase(pane);
    state_.tabs.erase(id);
    std::optional<std::string> window_id;
    std::optional<ActiveTabChanged> new_active;
    if (owner) {
        Window& home = state_.windows.at(owner->window);
        window_id = home.id;
        // When remove_from returns true, the window's new active tab is announced too, after the
        // closings.
        if (remove_from(home, id))
            new_active = ActiveTabChanged{window_id, home.activeTabId};
    }
    raise_version();

    broadcast_event_with_version(TabClosed{id, std::optional(window_id)});
    for (const auto& pane : panes)
        broadcast_event_with_version(TabClosed{pane});
    if (new_active)
        broadcast_event_with_version(*new_active);
    log::info("[SessionManager] close_tab: Closed tab {}", id);
    return {};
}

SessionManager::Answer<void> SessionManager::set_active_tab(OptionalId window_id, OptionalId id) {
    const auto& key = key_of(window_id);
    // If resolve_active gives an id, that one is checked, stored and announced in place of the one
    // asked for. A null id skips the check and leaves the window with no active tab.
    const auto owner = id ? resolve_active(state_, key, *id) : std::nullopt;
    const auto& active = owner ? owner : id;
    Window* home = TRY(window(key));
    if (active && !lists(*home, *active))
        return Fail(UiError::InvalidTabState("Tab not in window"));
    home->activeTabId = active;
    raise_version();
    broadcast_event_with_version(ActiveTabChanged{window_id, active});
    return {};
}

SessionManager::Answer<void> SessionManager::reorder_tab(OptionalId window_id, Id id, json::Length index) {
    Window* home = TRY(window(key_of(window_id)));
    if (!lists(*home, id))
        return Fail(UiError::InvalidTabState("Tab not in window"));
    // The index counts places in the strip without the tab: moving A to 1 in A, B, C gives B, A,
    // C. Erasing directly, without remove_from, leaves the active tab as it was.
    home->tabIds.erase(home->tabIds.begin() + static_cast<std::ptrdiff_t>(position_in(*home, id)));
    insert_into(*home, id, index);
    raise_version();
    broadcast_event_with_version(TabReordered{window_id, id, index});
    return {};
}

SessionManager::Answer<void> SessionManager::move_tab(Id id, OptionalId to_window_id,
                                                      std::optional<json::Length> index) {
    log::debug("[SessionManager] move_tab: Moving tab {} to window {} at index {}", id,
               log::shown(to_window_id),
               log::shown(index ? std::optional<std::size_t>(*index) : std::nullopt));
    if (!state_.tabs.contains(id))
        return Fail(UiError::TabNotFound(id));
    const auto from = window_key_of(state_, id);
    if (!from)
        return Fail(UiError::InvalidTabState("Tab not in any window"));
    Window* target = TRY(window(key_of(to_window_id)));

    Window& source = state_.windows.at(*from);
    // Source and target may be the same window. Removing the active tab may then announce another
    // one first, and the entry for the target puts the moved tab back, so the order of the entries
    // matters.
    std::vector<ActiveTabChanged> new_active;
    if (remove_from(source, id))
        new_active.push_back({source.id, source.activeTabId});
    insert_into(*target, id, index);
    if (target->activeTabId != id) {
        target->activeTabId = id;
        new_active.push_back({to_window_id, id});
    }
    raise_version();

    // TabMoved goes first, so that a page applying the events in turn has the tab in its new
    // window before it is named active there.
    broadcast_event_with_version(TabMoved{id, source.id, to_window_id, index});
    for (const auto& change : new_active)
        broadcast_event_with_version(change);
    log::info("[SessionManager] move_tab: Moved tab {} to window {}", id, log::shown(to_window_id));
    return {};
}

SessionManager::Answer<Tab> SessionManager::split_pane(Id id, SplitOrientation orientation,
                                                       std::optional<bool> new_first,
                                                       CreateTabConfig config) {
    const auto new_id = id::or_generate(config.id);
    const auto tab = tab_from_config(new_id, std::move(config));
    // The split gets an id of its own, apart from the new tab's. An absent new_first counts as
    // false.
    TRY(finish_pane_change(
        session::split_pane(state_, id, orientation, new_first.value_or(false), tab, id::generate())));
    log::info("[SessionManager] split_pane: Split {} with new pane {}", id, new_id);
    return tab;
}

SessionManager::Answer<void> SessionManager::close_pane(Id id) {
    const auto owner = find_owner(state_, id);
    // With a layout, even the id of the tab in the strip goes to session::close_pane, while
    // close_tab would remove that tab with all its panes. With no owner or no layout it is an
    // ordinary tab or an unknown one, and close_tab deals with both.
    const auto layout_holder = owner ? get_tab(owner->tab_id) : std::nullopt;
    if (!layout_holder || !layout_holder->panes)
        return close_tab(id);
    return finish_pane_change(session::close_pane(state_, id));
}

SessionManager::Answer<void> SessionManager::place_pane(Id id, const PanePlacement& placement) {
    TRY(finish_pane_change(session::place_pane(state_, id, placement, id::generate())));
    log::info("[SessionManager] place_pane: Placed {} ({})", id, shown(placement));
    return {};
}

SessionManager::Answer<void> SessionManager::move_pane_to_tab(Id id, OptionalId to_window_id,
                                                              std::optional<json::Length> index) {
    return finish_pane_change(session::move_pane_to_tab(state_, id, key_of(to_window_id), index));
}

SessionManager::Answer<void> SessionManager::set_pane_name(Id id, OptionalId name) {
    return finish_pane_change(session::set_pane_name(state_, id, name));
}

SessionManager::Answer<void> SessionManager::set_pane_ratio(Id id, Id split_id, double ratio) {
    return finish_pane_change(session::set_pane_ratio(state_, id, split_id, ratio));
}

SessionManager::Answer<void> SessionManager::set_pane_broadcast(Id id, bool enabled) {
    return finish_pane_change(session::set_pane_broadcast(state_, id, enabled));
}

void SessionManager::register_window_bounds(OptionalId window_id, WindowBounds bounds) {
    const auto& key = key_of(window_id);
    log::trace("[SessionManager] register_window_bounds: Registering bounds for window '{}' at ({}, {}), "
               "tab_count={}",
               key, bounds.x, bounds.y, bounds.tabPositions.size());
    for (std::size_t i = 0; const auto& tab : bounds.tabPositions)
        log::trace("[SessionManager]   Registering Tab[{}]: id={}, x={}, width={}", i++, tab.tabId, tab.x,
                   tab.width);
    // Runs before the insertion, so bounds registered for an unknown window stay until the next
    // call. The search for a drop target skips them.
    std::erase_if(state_.bounds, [&](const auto& entry) {
        const bool is_orphaned = !state_.windows.contains(entry.first);
        if (is_orphaned)
            log::debug("[SessionManager] Cleaning up orphaned bounds for non-existent window '{}'",
                       entry.first);
        return is_orphaned;
    });
    state_.bounds.insert_or_assign(key, std::move(bounds));
    if (on_bounds_registered)
        on_bounds_registered();
}

Result<WindowType, std::string> window_type_from_query(std::string_view text) {
    // The words are the ones used in JSON, so both spellings stay in step. The match is exact, and
    // case counts.
    for (const auto& word : json::words<WindowType>)
        if (word.text == text)
            return word.value;
    return Fail(fmt::format("Unknown window type: {:?}", text));
}

} // namespace velith::ui::session
