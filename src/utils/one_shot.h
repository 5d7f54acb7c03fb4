#pragma once

#include "utils/guarded.h"
#include "utils/result.h"

#include <memory>

namespace velith {

// Why a wait for a one-shot value ended without it.
enum class NoValue : std::uint8_t {
    dropped, // the sender is gone: none will come
    not_yet, // the deadline passed or the token was asked to stop
};

// One value that one thread sends and others wait for. Copies of it wait for the same value.
template <class T>
class OneShot {
    struct State {
        std::optional<T> value;
        bool is_over = false;
    };

  public:
    // Dropping it without a value wakes those who wait.
    class Sender {
      public:
        Sender(Sender&&) noexcept = default;

        ~Sender() { finish(std::nullopt); }

        void send(T value) { finish(std::move(value)); }

      private:
        friend OneShot;

        explicit Sender(std::shared_ptr<Watched<State>> state) : state_(std::move(state)) {}

        void finish(std::optional<T> value) {
            if (const auto state = std::exchange(state_, nullptr)) {
                const auto held = state->lock();
                *held = {std::move(value), true};
                state->notify();
            }
        }

        std::shared_ptr<Watched<State>> state_;
    };

    // Call it once.
    Sender sender() { return Sender(state_); }

    // Gives a value that is there even if the deadline has passed.
    Result<T, NoValue> wait(const std::stop_token& stop,
                            std::chrono::steady_clock::time_point deadline) const {
        auto held = state_->lock();
        state_->wait(held, stop, deadline, [](const State& now) { return now.is_over; });
        if (held->value)
            return *held->value;
        return Fail(held->is_over ? NoValue::dropped : NoValue::not_yet);
    }

    // Doesn't wait.
    Result<T, NoValue> peek() const { return wait({}, std::chrono::steady_clock::now()); }

  private:
    std::shared_ptr<Watched<State>> state_ = std::make_shared<Watched<State>>(Rank::tasks);
};

} // namespace velith
