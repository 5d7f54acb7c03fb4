/*
 * The base for tests of the session model, which runs on an app without windows. It writes down
 * each listed event with its payload in heard, and drawing() turns the state into one line of
 * text, so that a test can compare a whole layout with a string.
 */
#pragma once

#include "ui/session/events.h"
#include "ui/session/manager.h"
#include "utils/log.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace velith::ui::session {

struct Heard {
    std::string event;
    std::string payload;
};

// A model whose events are written down.
class Model : public testing::Test {
  protected:
    template <class... Events>
    struct Names {
        static constexpr std::string_view all[] = {Events::name...};
    };

    Model() {
        log::set_level(log::Level::warn);
        using All = Names<WindowCreated, WindowTypeSet, WindowClosed, TabCreated, TabUpdated, TabClosed,
                          ActiveTabChanged, TabReordered, TabMoved, PanesChanged>;
        // The name can be captured as a view because the array it comes from is static.
        for (const auto name : All::all)
            subscriptions_.push_back(app.listen(name, [this, name](const std::string& payload) {
                heard.push_back({std::string(name), payload});
            }));
    }

    // Without a window the tab goes to the main one. A failed ASSERT leaves only this helper, and
    // the test goes on.
    void add_tab(const std::string& id, const std::optional<std::string>& window = {},
                 TabType type = TabType::ssh) {
        ASSERT_TRUE(sessions.create_tab(window, config(id, type)));
    }

    static CreateTabConfig config(const std::string& id, TabType type = TabType::ssh) {
        return {.id = id, .title = id, .tabType = type};
    }

    // The windows with their tabs, the active one starred, and a divided tab as its tree: "|" stands between
    // columns, "/" between rows, with the first one's share when it isn't the half.
    static std::string drawing(const SessionState& state) {
        // Windows come in the order of their keys, so "W" stands before "main".
        std::string text;
        for (const auto& [key, window] : state.windows) {
            text += (text.empty() ? "" : "  ") + key + ":";
            for (const auto& id : window.tabIds) {
                text += window.activeTabId == id ? " *" : " ";
                const auto& tab = state.tabs.at(id);
                text += tab.panes ? id + "=" + drawing(tab.panes->root) : id;
                if (tab.panes && tab.panes->name)
                    text += "'" + *tab.panes->name + "'";
                if (tab.panes && tab.panes->broadcast)
                    text += "!";
            }
        }
        return text;
    }

    std::string drawing() const { return drawing(sessions.state()); }

    static std::string drawing(const PaneNode& node) {
        const auto* split = std::get_if<PaneSplit>(&node);
        if (!split)
            return std::get<PaneLeaf>(node).tabId;
        // Three digits are kept, so a share of two thirds reads 0.667.
        const auto share = split->ratio == 0.5 ? "" : fmt::format("{:.3g}", split->ratio);
        const auto* line = split->orientation == SplitOrientation::row ? "|" : "/";
        return "(" + drawing(*split->first) + share + line + drawing(*split->second) + ")";
    }

    // Declared before the manager, which is built with it.
    shell::App app = shell::App::without_windows();
    SessionManager sessions{app};
    std::vector<Heard> heard;

  private:
    // Declared last and so destroyed first: the listeners are gone before heard, to which they
    // write.
    std::vector<shell::Subscription> subscriptions_;
};

} // namespace velith::ui::session
