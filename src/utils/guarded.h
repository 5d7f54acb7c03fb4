#pragma once

#include "utils/lock_order.h"

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <stop_token>
#include <utility>

namespace velith {

// A mutex that can be waited for with a stop token and a deadline.
class InterruptibleMutex {
  public:
    void lock() {
        std::unique_lock inner(mutex_);
        freed_.wait(inner, [&] { return !held_; });
        held_ = true;
    }

    bool try_lock() {
        std::lock_guard inner(mutex_);
        return !std::exchange(held_, true);
    }

    bool lock(const std::stop_token& stop, std::optional<std::chrono::steady_clock::time_point> deadline) {
        std::unique_lock inner(mutex_);
        auto free = [&] { return !held_; };
        bool taken =
            deadline ? freed_.wait_until(inner, stop, *deadline, free) : freed_.wait(inner, stop, free);
        if (taken)
            held_ = true;
        return taken;
    }

    void unlock() {
        std::lock_guard inner(mutex_);
        held_ = false;
        freed_.notify_one(); // before `inner` is released: the next owner may destroy this object
    }

  private:
    std::mutex mutex_;
    std::condition_variable_any freed_;
    bool held_ = false;
};

// Gives access to a guarded value and holds its lock for as long as it lives. It belongs to the thread that
// took it.
template <class T, class Unlock>
class Locked {
  public:
    Locked(T* value, Unlock unlock) : value_(value), unlock_(std::move(unlock)) {}

    Locked(Locked&& other) noexcept
        : value_(std::exchange(other.value_, nullptr)), unlock_(std::move(other.unlock_)) {}

    Locked& operator=(Locked&& other) noexcept {
        if (this != &other) {
            unlock();
            value_ = std::exchange(other.value_, nullptr);
            unlock_ = std::move(other.unlock_);
        }
        return *this;
    }

    ~Locked() { unlock(); }

    T* operator->() const { return value_; }

    T& operator*() const { return *value_; }

    void unlock() {
        if (std::exchange(value_, nullptr))
            unlock_();
    }

  private:
    T* value_;
    Unlock unlock_;
};

namespace detail {

// What all guarded values have: a mutex with its rank, and the value.
template <class T, class Mutex>
class Guard {
  public:
    template <class... Arguments>
    explicit Guard(Rank rank, Arguments&&... arguments)
        : rank_(rank), value_{std::forward<Arguments>(arguments)...} {}

    Guard(const Guard&) = delete;

  protected:
    template <void (Mutex::*free)()>
    struct Unlock {
        Guard* owner;

        void operator()() const {
            note_unlocked(owner->rank_);
            (owner->mutex_.*free)();
        }
    };

    using Exclusive = Locked<T, Unlock<&Mutex::unlock>>;

    Exclusive exclusive() {
        note_locked(rank_);
        mutex_.lock();
        return Exclusive(&value_, {this});
    }

    Rank rank_;
    Mutex mutex_;
    T value_;
};

} // namespace detail

// A value and its mutex: the only way to the value is lock().
template <class T>
class Guarded : detail::Guard<T, InterruptibleMutex> {
    using Base = detail::Guard<T, InterruptibleMutex>;

  public:
    using Base::Base;
    using Lock = Base::Exclusive;

    Lock lock() { return this->exclusive(); }

    std::optional<Lock> try_lock() {
        if (!this->mutex_.try_lock())
            return std::nullopt;
        note_locked(this->rank_);
        return Lock(&this->value_, {this});
    }

    // Nothing when the token was asked to stop or the deadline passed first.
    std::optional<Lock> lock(const std::stop_token& stop,
                             std::optional<std::chrono::steady_clock::time_point> deadline = {}) {
        note_locked(this->rank_);
        if (this->mutex_.lock(stop, deadline))
            return Lock(&this->value_, {this});
        note_unlocked(this->rank_);
        return std::nullopt;
    }
};

// A guarded value that threads can wait on until it has changed as they need it.
template <class T>
class Watched : detail::Guard<T, std::mutex> {
    using Base = detail::Guard<T, std::mutex>;

  public:
    using Base::Base;
    using Lock = Base::Exclusive;

    Lock lock() { return this->exclusive(); }

    // Wakes the waiting threads. Call it after changing the value, best while the lock is held.
    void notify() { changed_.notify_all(); }

    // Releases the lock until the condition holds. False when the token was asked to stop or the deadline
    // passed first.
    template <class Wanted>
    bool wait(Lock& held, const std::stop_token& stop,
              std::optional<std::chrono::steady_clock::time_point> deadline, Wanted wanted) {
        auto fits = [&] { return wanted(*held); };
        return deadline ? changed_.wait_until(this->mutex_, stop, *deadline, fits)
                        : changed_.wait(this->mutex_, stop, fits);
    }

  private:
    std::condition_variable_any changed_;
};

// Like Guarded, for a value that many threads read at once.
template <class T>
class SharedGuarded : detail::Guard<T, std::shared_mutex> {
    using Base = detail::Guard<T, std::shared_mutex>;

  public:
    using Base::Base;
    using ReadLock = Locked<const T, typename Base::template Unlock<&std::shared_mutex::unlock_shared>>;
    using WriteLock = Base::Exclusive;

    ReadLock read() {
        note_locked(this->rank_);
        this->mutex_.lock_shared();
        return ReadLock(&this->value_, {this});
    }

    std::optional<ReadLock> try_read() {
        if (!this->mutex_.try_lock_shared())
            return std::nullopt;
        note_locked(this->rank_);
        return ReadLock(&this->value_, {this});
    }

    WriteLock write() { return this->exclusive(); }
};

} // namespace velith
