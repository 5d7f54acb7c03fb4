#pragma once

#include "ui/desktop.h"
#include "utils/clock.h"
#include "utils/guarded.h"

#include <chrono>
#include <functional>
#include <optional>
#include <string>

namespace velith::ui {

// A spare window that was handed out. It is destroyed with this object, unless it is kept.
class TakenSpare {
  public:
    TakenSpare(Desktop& desktop, std::string id) : desktop_(&desktop), id_(std::move(id)) {}

    TakenSpare(TakenSpare&& other) noexcept
        : desktop_(std::exchange(other.desktop_, nullptr)), id_(std::move(other.id_)) {}

    ~TakenSpare();

    const std::string& id() const { return id_; }

    // False when its window has gone meanwhile.
    bool keep();

  private:
    Desktop* desktop_; // none once it is kept
    std::string id_;
};

// One hidden detached window that is built ahead of need: a tab that is pulled out then lands in a page that
// has loaded already.
class SpareWindow {
  public:
    using RunLater = std::function<void(std::function<void()> work)>;

    // Does the work after 1.5 s, on a task that nobody joins: building a spare window must not slow down what
    // the user has just begun in another one.
    static void after_delay(std::function<void()> work);

    explicit SpareWindow(Desktop& desktop, const Clock& clock = system_time(),
                         RunLater run_later = after_delay)
        : desktop_(desktop), clock_(clock), run_later_(std::move(run_later)) {}

    // Call it once, at start-up. No spare is built before that.
    void attach(std::function<bool()> is_dragging) { is_dragging_ = std::move(is_dragging); }

    // Sees to it that a spare is there or on its way, unless a drag is under way. Never waits.
    void ensure();
    // The page of this window has loaded, and can be told from now on that a tab moves in.
    void mark_ready(const std::string& label);
    // Hands the spare out, if there is one that is ready.
    std::optional<TakenSpare> take();
    void discard();

    bool is_spare(const std::string& label);
    // Whether no other window is open, the spare aside.
    bool is_last_window(const std::string& label);
    // Discards the spare when the last other window has gone, since it must not keep the program alive.
    void window_destroyed(const std::string& label);

  private:
    struct Spare {
        std::string id;
        std::chrono::steady_clock::time_point requested;
        bool is_built = false; // until then build() may still destroy the window, so it isn't handed out
        bool is_ready = false;
    };

    void build(const std::string& id);
    bool is_current(const std::string& id);
    bool mark_built(const std::string& id); // false when it was discarded meanwhile
    void forget(const std::string& id);

    Desktop& desktop_;
    const Clock& clock_;
    const RunLater run_later_;
    std::function<bool()> is_dragging_;
    Guarded<std::optional<Spare>> spare_{Rank::spare_window};
};

} // namespace velith::ui
