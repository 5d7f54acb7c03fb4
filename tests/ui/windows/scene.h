/*
 * Puts together what the drag tests run on: a session model, a recording desktop, a spare window
 * and the drag commands, with a clock and a pointer that the test moves. A poll task asks Hand for
 * the pointer and blocks until there is a reading, either a single one from give or a standing one
 * from rest_at. Scene counts the drags that started in poll_tasks, and Hand compares that number
 * with the readers it has seen begin and go. Poll tasks use the fixture's members, so TearDown
 * waits for them before these are destroyed.
 */
#pragma once

#include "support/moved_clock.h"
#include "ui/drag/commands.h"
#include "ui/stranded_tabs.h"
#include "ui/windows/recording_desktop.h"
#include "utils/log.h"

#include <condition_variable>
#include <gtest/gtest.h>
#include <thread>

namespace velith::ui::drag {

using namespace std::chrono_literals;

// The pointer of a test. The poll task gets each reading only when the test gives it.
class Hand {
  public:
    std::unique_ptr<Pointer> pointer() { return std::make_unique<Reader>(*this); }

    // Returns once the poll task has acted on it, and asks for the next one or has ended.
    void give(Point position, bool is_down) {
        std::unique_lock lock(mutex_);
        // Needs a poll task: with none running, this waits until one asks for a reading.
        changed_.wait(lock, [&] { return waiting_ > 0; });
        next_ = Reading{position, is_down};
        changed_.notify_all();
        // With one task, waiting_ and readers_ are both 1 when it asks again and both 0 when it
        // has ended, so one comparison covers both outcomes.
        changed_.wait(lock, [&] { return !next_ && waiting_ == readers_; });
    }

    // From now on the poll tasks read at their own pace; without a reading they wait again.
    void rest_at(std::optional<std::pair<Point, bool>> reading) {
        const std::lock_guard lock(mutex_);
        resting_ = reading;
        changed_.notify_all();
    }

    // Until that many poll tasks have begun, and none is left.
    void wait_for_end_of(int tasks) {
        std::unique_lock lock(mutex_);
        // No readers alone would not do: a task that was started but has not yet made its pointer
        // also leaves readers_ at 0. begun_ counts from the start of the test, so the number
        // passed in must as well.
        changed_.wait(lock, [&] { return begun_ == tasks && readers_ == 0; });
    }

    std::atomic<int> readings = 0;

  private:
    using Reading = std::pair<Point, bool>;

    // One reader lives as long as its poll task uses it, so making and destroying it is what tells
    // Hand of the task's begin and end.
    class Reader : public Pointer {
      public:
        explicit Reader(Hand& hand) : hand_(hand) { count(1); }

        ~Reader() override { count(-1); }

        Point get_global_cursor_position() override {
            std::unique_lock lock(hand_.mutex_);
            ++hand_.waiting_;
            hand_.changed_.notify_all();
            hand_.changed_.wait(lock, [&] { return hand_.next_ || hand_.resting_; });
            --hand_.waiting_;
            // A given reading goes first and is used once, while the resting one stays for the
            // next call.
            reading_ = hand_.next_ ? *std::exchange(hand_.next_, std::nullopt) : *hand_.resting_;
            ++hand_.readings;
            return reading_.first;
        }

        // Answers from the reading that the last position came from, so the two belong together.
        // The position has to be asked for first.
        bool is_left_mouse_button_down() override { return reading_.second; }

      private:
        void count(int more) {
            const std::lock_guard lock(hand_.mutex_);
            hand_.readers_ += more;
            hand_.begun_ += more > 0;
            hand_.changed_.notify_all();
        }

        Hand& hand_;
        Reading reading_;
    };

    std::mutex mutex_;
    std::condition_variable changed_;
    std::optional<Reading> next_;
    std::optional<Reading> resting_;
    int begun_ = 0;
    int readers_ = 0;
    int waiting_ = 0;
};

// A model, its windows and a hand, put together as start-up does it. Windows are 800 by 500, their strips 48
// high, and their tabs 100 wide.
class Scene : public testing::Test {
  protected:
    using Lines = RecordingDesktop::Lines;

    Scene() {
        log::set_level(log::Level::error);
        spare.attach([this] { return drags.coordinator.lock()->is_dragging(); });
        // The desktop calls this without holding its mutex, so the rescue and the spare can both
        // make requests of it.
        desktop.destroyed = [this](const std::string& label) {
            if (const auto id = detached_window_id(label))
                rescue_stranded_tabs(model, desktop, *id);
            spare.window_destroyed(label);
        };
        for (const char* event : {"session-tab-moved", "session-panes-changed", "session-window-closed"})
            subscriptions_.push_back(app_.listen(event, [this, event](const auto&) { desktop.note(event); }));
    }

    void TearDown() override { end_poll_tasks(); }

    void end_poll_tasks() {
        // With the button up, poll tasks can finish by themselves. The reading is withdrawn
        // afterwards, so that a later drag waits for give again.
        hand.rest_at({{{1, 1}, false}});
        hand.wait_for_end_of(poll_tasks);
        hand.rest_at({});
    }

    void add_window(const std::optional<std::string>& id, Point corner, const Lines& tabs,
                    session::TabType type = session::TabType::ssh) {
        const bool is_editor = type == session::TabType::file_editor;
        if (id)
            ASSERT_TRUE(model.lock()->create_window_with_id(
                *id, is_editor ? session::WindowType::file_editor : session::WindowType::connection));
        for (const auto& tab : tabs)
            ASSERT_TRUE(model.lock()->create_tab(id, {.id = tab, .tabType = type}));
        // Goes straight into the table, so it leaves no line and works even while the desktop
        // refuses windows.
        desktop.put(window_label(id), {.position = {int(corner.x), int(corner.y)}, .isVisible = true});
        // Comes last because the bounds list the tabs that the window has by now.
        register_bounds(id, corner);
    }

    void register_bounds(const std::optional<std::string>& id, Point corner) {
        const auto sessions = model.lock();
        session::WindowBounds bounds{corner.x, corner.y, 800, 500, 48};
        for (const auto& tab : sessions->get_window_tabs(id))
            bounds.tabPositions.push_back({tab.id, corner.x + 100.0 * bounds.tabPositions.size(), 100});
        sessions->register_window_bounds(id, bounds);
    }

    // The pointer is at 20, 10 of the new window.
    Result<std::string, std::string> detach(const std::string& tab, Point pointer,
                                            session::DetachTabInput input = {}) {
        input.tabId = tab;
        input.screenX = pointer.x;
        input.screenY = pointer.y;
        input.tabOffsetX = 20;
        input.tabOffsetY = 10;
        input.windowWidth = 900;
        input.windowHeight = 600;
        const auto id = drag_detach_tab(drags, spare, input);
        // Counts only a detach that succeeded. A refused one counted here would leave
        // wait_for_end_of waiting for a task that does not come.
        poll_tasks += id.has_value();
        return id;
    }

    void carry(const std::string& tab, const std::optional<std::string>& window) {
        poll_tasks += drag_start(drags, tab, window, 0, 0, 0, false, true, 20, 10).has_value();
    }

    // Lets the delay of its build pass. Answers its label, or an empty one when there is no spare.
    std::string build_spare() {
        // Empties the list before running it, so a build that queues another does not disturb the
        // loop, and the new one waits for the next call.
        for (const auto& build : std::exchange(builds, {}))
            build();
        for (const auto& label : desktop.labels())
            if (spare.is_spare(label))
                return label;
        return "";
    }

    std::string make_spare() {
        // Only queues the build. The next call runs it, and mark_ready then speaks for the page,
        // which does not exist here.
        spare.ensure();
        const auto label = build_spare();
        spare.mark_ready(label);
        return label;
    }

  private:
    // Members are made in this order and destroyed in reverse: the model uses app_, the spare uses
    // the desktop and clock, and drags uses the model, desktop and clock.
    shell::App app_ = shell::App::without_windows();
    std::vector<shell::Subscription> subscriptions_;

  protected:
    support::MovedClock clock;
    RecordingDesktop desktop;
    Guarded<session::SessionManager> model{Rank::session_model, app_};
    Hand hand;
    int poll_tasks = 0;
    std::vector<std::function<void()>> builds;
    SpareWindow spare{desktop, clock, [this](auto build) { builds.push_back(build); }};
    Drags drags{model, desktop, [this] { return hand.pointer(); }, clock, 0ms};
};

} // namespace velith::ui::drag
