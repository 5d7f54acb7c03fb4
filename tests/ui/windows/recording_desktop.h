/*
 * Stands in for the desktop in tests: it keeps a table of windows in memory, changes it at once on
 * request and writes a line of text for what was asked or sent. Requests that go through ask have
 * no effect and leave no line when the label is not in the table. One mutex guards the table, the
 * floating labels and the lines, since tests and poll tasks both call in. The two hooks run
 * outside it, so they can call the desktop again.
 */
#pragma once

#include "ui/desktop.h"
#include "ui/detached_window.h"

#include <atomic>
#include <fmt/format.h>
#include <functional>
#include <map>
#include <mutex>
#include <set>

namespace velith::ui {

// Windows that do at once what they are asked, and a list of all that was asked and sent.
class RecordingDesktop : public Desktop {
  public:
    using Lines = std::vector<std::string>;

    RecordingDesktop() : Desktop(shell::App::without_windows()) {}

    Result<void, std::string> open(const shell::WindowDefinition& definition) override {
        // Runs before the window is in the table, and even when the opening is then refused. A
        // test can use it to act in the middle of an opening.
        if (while_opening)
            while_opening(definition.label);
        const std::lock_guard lock(mutex_);
        if (refuses_windows || windows_.contains(definition.label))
            return Fail(std::string("refused"));
        windows_[definition.label] = {.isVisible = definition.visible};
        if (definition.keepAbove)
            floating_.insert(definition.label);
        lines_.push_back(fmt::format("open {} {}", definition.url, text_of(definition.position)));
        return {};
    }

    Result<void, std::string> show_main_window() override {
        // Brings main back even when it was gone, which show cannot do. Both calls take the mutex
        // themselves, and it is not recursive, so it must not be held here.
        put("main", {.isVisible = true});
        note("show_main_window");
        return {};
    }

    std::vector<std::string> labels() const override {
        const std::lock_guard lock(mutex_);
        const auto labels = std::views::keys(windows_);
        return {labels.begin(), labels.end()};
    }

    std::optional<shell::WindowReport> report(Label label) const override {
        const std::lock_guard lock(mutex_);
        const auto found = windows_.find(label);
        return found == windows_.end() ? std::nullopt : std::optional(found->second);
    }

    void move(Label label, shell::Point corner) override { ask("move", label, text_of(corner)); }

    void show(Label label, std::optional<shell::Point> corner) override {
        // The effect runs only for a label that ask has found, so the index operator cannot create
        // a window here.
        ask("show", label, text_of(corner), [&] { windows_[label].isVisible = true; });
    }

    void hide(Label label) override {
        ask("hide", label, "", [&] { windows_[label].isVisible = false; });
    }

    Result<void, std::string> focus(Label label) override {
        ask("focus", label);
        return {};
    }

    void maximise(Label label) override { ask("maximise", label); }

    void start_dragging(Label label) override { ask("start_dragging", label); }

    void make_ordinary(Label label) override {
        ask("make_ordinary", label, "", [&] { floating_.erase(label); });
    }

    void prepare(Label label) override { ask("prepare", label); }

    void adopt(const DeferredWindowParams& plan) override {
        ask("adopt", plan.label, fmt::format("{}x{} {}", plan.width, plan.height, plan.url));
    }

    void destroy(Label label) override {
        bool was_there = false;
        // The hook waits until ask has released the mutex. A second destroy of the same label
        // finds nothing to erase and does not call the hook again.
        ask("destroy", label, "", [&] { was_there = windows_.erase(label); });
        if (was_there && destroyed)
            destroyed(label);
    }

    // Of a tab's record only its being there is noted.
    void send(const std::optional<std::string>& label, std::string_view event, JsonText payload) override {
        std::string text(payload.text.view());
        // Cuts from tabData up to windowX: {"a":1,"tabData":{...},"windowX":5} becomes
        // {"a":1,TAB,"windowX":5}. Without a windowX after it, the rest of the text goes too.
        if (const auto tab = text.find("\"tabData\""); tab != text.npos)
            text.replace(tab, text.find("\"windowX\"") - tab, "TAB,");
        // Must follow the search above, which needs the quotes. Tests therefore look for text such
        // as applied:true.
        std::erase(text, '"');
        note(fmt::format("{} to {} {}", event, label.value_or("all"), text));
        ends += event == "drag-end";
    }

    void put(Label label, shell::WindowReport report) {
        const std::lock_guard lock(mutex_);
        windows_[label] = report;
    }

    bool is_floating(Label label) const {
        const std::lock_guard lock(mutex_);
        return floating_.contains(label);
    }

    void note(std::string line) {
        const std::lock_guard lock(mutex_);
        lines_.push_back(std::move(line));
    }

    // Leaves an empty list behind, so each call answers only for what came since the one before.
    Lines take_lines() {
        const std::lock_guard lock(mutex_);
        return std::exchange(lines_, {});
    }

    // Atomic because tests set it without the mutex while a poll task may be opening a window.
    std::atomic<bool> refuses_windows = false;
    std::atomic<int> ends = 0;
    std::function<void(Label)> while_opening;
    std::function<void(Label)> destroyed;

  private:
    static std::string text_of(std::optional<shell::Point> corner) {
        return corner ? fmt::format("{},{}", corner->x, corner->y) : "";
    }

    // Looks up the label, runs the effect and writes the line under one lock, so lines stand in
    // the order of their effects. An effect must not call a method that locks.
    void ask(
        std::string_view request, Label label, const std::string& detail = "",
        const std::function<void()>& effect = [] {}) {
        const std::lock_guard lock(mutex_);
        if (!windows_.contains(label))
            return;
        effect();
        // The space goes in only with a detail: "move main 5,7", but "focus main" with nothing
        // after it.
        lines_.push_back(fmt::format("{} {}{}{}", request, label, detail.empty() ? "" : " ", detail));
    }

    mutable std::mutex mutex_;
    std::map<std::string, shell::WindowReport> windows_;
    std::set<std::string> floating_;
    Lines lines_;
};

} // namespace velith::ui
