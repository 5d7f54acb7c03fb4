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
class PatientMutex {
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
        {
            std::lock_guard inner(mutex_);
            held_ = false;
        }
        freed_.notify_one();
    }

  private:
    std::mutex mutex_;
    std::condition_variable_any freed_;
    bool held_ = false;
};

// The way to a guarded value, for as long as it lives. It belongs to the thread that took it.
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

// A value and its mutex: the only way to the value is lock().
template <class T>
class Guarded {
    struct Unlock {
        Guarded* owner;

        void operator()() const {
            note_unlocked(owner->rank_);
            owner->mutex_.unlock();
        }
    };

  public:
    using Lock = Locked<T, Unlock>;

    template <class... Arguments>
    explicit Guarded(Rank rank, Arguments&&... arguments)
        : rank_(rank), value_{std::forward<Arguments>(arguments)...} {}

    Guarded(const Guarded&) = delete;

    Lock lock() {
        note_locked(rank_);
        mutex_.lock();
        return Lock(&value_, Unlock{this});
    }

    std::optional<Lock> try_lock() {
        if (!mutex_.try_lock())
            return std::nullopt;
        note_locked(rank_);
        return Lock(&value_, Unlock{this});
    }

    // Nothing when the token was asked to stop or the deadline passed first.
    std::optional<Lock> lock(const std::stop_token& stop,
                             std::optional<std::chrono::steady_clock::time_point> deadline = {}) {
        note_locked(rank_);
        if (mutex_.lock(stop, deadline))
            return Lock(&value_, Unlock{this});
        note_unlocked(rank_);
        return std::nullopt;
    }

  private:
    Rank rank_;
    PatientMutex mutex_;
    T value_;
};

// A guarded value that threads can wait on until it has changed as they need it.
template <class T>
class Watched {
    struct Unlock {
        Watched* owner;

        void operator()() const {
            note_unlocked(owner->rank_);
            owner->mutex_.unlock();
        }
    };

  public:
    using Lock = Locked<T, Unlock>;

    template <class... Arguments>
    explicit Watched(Rank rank, Arguments&&... arguments)
        : rank_(rank), value_{std::forward<Arguments>(arguments)...} {}

    Watched(const Watched&) = delete;

    Lock lock() {
        note_locked(rank_);
        mutex_.lock();
        return Lock(&value_, Unlock{this});
    }

    // For whoever has just changed the value; best while the lock is held.
    void notify() { changed_.notify_all(); }

    // Gives the lock away until the value is as wanted. False when the token was asked to stop or the
    // deadline passed first.
    template <class Wanted>
    bool wait(Lock& held, const std::stop_token& stop,
              std::optional<std::chrono::steady_clock::time_point> deadline, Wanted wanted) {
        auto fits = [&] { return wanted(*held); };
        return deadline ? changed_.wait_until(mutex_, stop, *deadline, fits)
                        : changed_.wait(mutex_, stop, fits);
    }

  private:
    Rank rank_;
    std::mutex mutex_;
    std::condition_variable_any changed_;
    T value_;
};

// The same for a value that many threads read at once.
template <class T>
class SharedGuarded {
    struct UnlockWrite {
        SharedGuarded* owner;

        void operator()() const {
            note_unlocked(owner->rank_);
            owner->mutex_.unlock();
        }
    };

    struct UnlockRead {
        SharedGuarded* owner;

        void operator()() const {
            note_unlocked(owner->rank_);
            owner->mutex_.unlock_shared();
        }
    };

  public:
    using ReadLock = Locked<const T, UnlockRead>;
    using WriteLock = Locked<T, UnlockWrite>;

    template <class... Arguments>
    explicit SharedGuarded(Rank rank, Arguments&&... arguments)
        : rank_(rank), value_{std::forward<Arguments>(arguments)...} {}

    SharedGuarded(const SharedGuarded&) = delete;

    ReadLock read() {
        note_locked(rank_);
        mutex_.lock_shared();
        return ReadLock(&value_, UnlockRead{this});
    }

    std::optional<ReadLock> try_read() {
        if (!mutex_.try_lock_shared())
            return std::nullopt;
        note_locked(rank_);
        return ReadLock(&value_, UnlockRead{this});
    }

    WriteLock write() {
        note_locked(rank_);
        mutex_.lock();
        return WriteLock(&value_, UnlockWrite{this});
    }

  private:
    Rank rank_;
    std::shared_mutex mutex_;
    T value_;
};

} // namespace velith
