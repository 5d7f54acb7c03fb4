#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <type_traits>

namespace velith::tasks {

// Runs the work on a thread of its own, from a pool that grows on demand. Work that waits costs a parked
// thread and nothing more.
void spawn(std::move_only_function<void()> work);

// Work that somebody owns: dropping the task asks it to stop and waits for its end.
class Task {
  public:
    Task() = default;
    explicit Task(std::move_only_function<void(std::stop_token)> work);
    Task(Task&&) noexcept = default;
    Task& operator=(Task&& other) noexcept;
    ~Task();

    void request_stop();
    void wait();
    bool is_running() const;
    // Lets it run on by itself, until it ends or the program does.
    void detach();

  private:
    struct State;
    std::shared_ptr<State> state_;
};

// Calls work(0) to work(count - 1) side by side, on one thread per core, and returns when all are done. For
// work that computes, not for work that waits.
void parallel(std::size_t count, const std::function<void(std::size_t)>& work);

// True when the whole time passed, false when the token was asked to stop.
bool wait_for(const std::stop_token& stop, std::chrono::steady_clock::duration time);

// A flag that threads can wait for.
class Event {
  public:
    void set();
    bool is_set() const;
    // False when the token was asked to stop or the deadline passed first.
    bool wait(const std::stop_token& stop = {},
              std::optional<std::chrono::steady_clock::time_point> deadline = {}) const;

  private:
    mutable std::mutex mutex_;
    mutable std::condition_variable_any changed_;
    bool set_ = false;
};

// Runs work that can't be interrupted on a thread of its own, and waits for its result. When the token is
// asked to stop or the deadline passes first, it returns nothing and the work runs on.
template <class Work, class Value = std::invoke_result_t<Work>>
std::optional<Value> result_of(Work work, const std::stop_token& stop,
                               std::optional<std::chrono::steady_clock::time_point> deadline = {}) {
    struct Errand {
        std::optional<Value> value;
        Event done;
    };

    auto errand = std::make_shared<Errand>();
    spawn([errand, work = std::move(work)]() mutable {
        errand->value.emplace(work());
        errand->done.set();
    });
    return errand->done.wait(stop, deadline) ? std::move(errand->value) : std::nullopt;
}

// Gives a token that is asked to stop together with another one, and when the time is over.
class TimeLimit {
  public:
    TimeLimit(const std::stop_token& stop, std::chrono::steady_clock::duration time);

    std::stop_token token() const { return source_.get_token(); }

  private:
    std::stop_source source_;
    std::stop_callback<std::function<void()>> follow_;
    Task clock_;
};

// Asked to stop when the program ends. Every Task's token follows it.
std::stop_token program_end();
// Asks everything to stop and waits for it, but no longer than this. True when nothing runs any more.
bool end_program(std::chrono::steady_clock::duration timeout);

} // namespace velith::tasks
