#include "utils/tasks.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <system_error>
#include <thread>

namespace velith::tasks {

namespace {

using namespace std::chrono_literals;
using Work = std::move_only_function<void()>;

class Pool {
  public:
    // most: how many threads there may be at once.
    explicit Pool(std::size_t most) : most_(most) {}

    void run(Work work) {
        std::unique_lock lock(mutex_);
        queue_.push_back(std::move(work));
        if (idle_ >= queue_.size() || threads_ >= most_) {
            lock.unlock(); // the woken thread would only wait for the lock
            wake_.notify_one();
            return;
        }
        try {
            std::thread([this] { serve(); }).detach();
            ++threads_;
        } catch (const std::system_error&) {
            // The system gives no more threads. The work waits for one of ours, unless there is none.
            if (threads_ > 0)
                return;
            queue_.pop_back();
            throw;
        }
    }

    bool wait_until_idle(std::chrono::steady_clock::duration timeout) {
        std::unique_lock lock(mutex_);
        return settled_.wait_for(lock, timeout, [&] { return busy_ == 0 && queue_.empty(); });
    }

  private:
    void serve() {
        std::unique_lock lock(mutex_);
        for (;;) {
            ++idle_;
            bool found = wake_.wait_for(lock, 20s, [&] { return !queue_.empty(); });
            --idle_;
            if (!found)
                break;
            Work work = std::move(queue_.front());
            queue_.pop_front();
            ++busy_;
            lock.unlock();
            work();
            work = nullptr;
            lock.lock();
            --busy_;
            if (busy_ == 0 && queue_.empty())
                settled_.notify_all();
        }
        --threads_;
    }

    std::mutex mutex_;
    std::condition_variable wake_;
    std::condition_variable settled_;
    std::deque<Work> queue_;
    std::size_t most_;
    std::size_t threads_ = 0;
    std::size_t idle_ = 0;
    std::size_t busy_ = 0;
};

// The pools are never destroyed, since their threads may outlive the statics.
Pool& waiting_pool() {
    static auto* pool = new Pool(static_cast<std::size_t>(-1));
    return *pool;
}

std::size_t cores() {
    return std::max(1u, std::thread::hardware_concurrency());
}

Pool& data_pool() {
    static auto* pool = new Pool(cores());
    return *pool;
}

std::stop_source& program() {
    static auto* source = new std::stop_source;
    return *source;
}

} // namespace

void spawn(Work work) {
    waiting_pool().run(std::move(work));
}

struct Task::State {
    std::stop_source source;
    Event ended;
};

Task::Task(std::move_only_function<void(std::stop_token)> work) : state_(std::make_shared<State>()) {
    spawn([state = state_, work = std::move(work)]() mutable {
        std::stop_callback follow(program_end(), [&] { state->source.request_stop(); });
        work(state->source.get_token());
        work = nullptr;
        state->ended.set();
    });
}

Task& Task::operator=(Task&& other) noexcept {
    if (this != &other) {
        request_stop();
        wait();
        state_ = std::move(other.state_);
    }
    return *this;
}

Task::~Task() {
    request_stop();
    wait();
}

void Task::request_stop() {
    if (state_)
        state_->source.request_stop();
}

void Task::wait() {
    if (state_)
        state_->ended.wait();
}

bool Task::is_running() const {
    return state_ && !state_->ended.is_set();
}

void Task::detach() {
    state_ = nullptr;
}

void parallel(std::size_t count, const std::function<void(std::size_t)>& work) {
    struct Batch {
        std::atomic<std::size_t> next = 0;
        std::size_t count;
        const std::function<void(std::size_t)>* work;
        Event done;
        std::atomic<std::size_t> finished = 0;
    };

    if (count == 0)
        return;
    auto batch = std::make_shared<Batch>();
    batch->count = count;
    batch->work = &work;
    // A helper that starts after all work is taken touches nothing of the caller's.
    auto help = [](Batch& batch) {
        for (std::size_t i; (i = batch.next++) < batch.count;) {
            (*batch.work)(i);
            if (++batch.finished == batch.count)
                batch.done.set();
        }
    };
    try {
        for (std::size_t i = 1; i < std::min(count, cores()); ++i)
            data_pool().run([batch, help] { help(*batch); });
    } catch (const std::system_error&) {
        // The system gives no more threads. The helpers that run already use the caller's data, so this
        // function must not return before they are done.
    }
    help(*batch); // the caller works too, so a full pool can't hold it up
    batch->done.wait();
}

bool wait_for(const std::stop_token& stop, std::chrono::steady_clock::duration time) {
    std::mutex mutex;
    std::condition_variable_any never;
    std::unique_lock lock(mutex);
    never.wait_for(lock, stop, time, [] { return false; });
    return !stop.stop_requested();
}

void Event::set() {
    std::lock_guard lock(mutex_);
    set_ = true;
    changed_.notify_all(); // before the lock is released: whoever waited may then destroy the event
}

bool Event::is_set() const {
    std::lock_guard lock(mutex_);
    return set_;
}

bool Event::wait(const std::stop_token& stop,
                 std::optional<std::chrono::steady_clock::time_point> deadline) const {
    std::unique_lock lock(mutex_);
    auto set = [&] { return set_; };
    return deadline ? changed_.wait_until(lock, stop, *deadline, set) : changed_.wait(lock, stop, set);
}

TimeLimit::TimeLimit(const std::stop_token& stop, std::chrono::steady_clock::duration time)
    : follow_(stop, [this] { source_.request_stop(); }), clock_([this, time](const std::stop_token& stop) {
          if (wait_for(stop, time))
              source_.request_stop();
      }) {}

std::stop_token program_end() {
    return program().get_token();
}

bool end_program(std::chrono::steady_clock::duration timeout) {
    program().request_stop();
    return waiting_pool().wait_until_idle(timeout);
}

} // namespace velith::tasks
