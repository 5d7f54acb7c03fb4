#pragma once

#include "shell/window.h"
#include "utils/json.h"
#include "utils/result.h"

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace velith::shell {

class Dialogs;
class Notifications;
class Opener;
class Stores;

struct Paths {
    std::string identifier;      // names the folders below and the program on the desktop's bus
    std::filesystem::path data;  // local stores, databases
    std::filesystem::path logs;  // below data
    std::filesystem::path cache; // what may be lost
    std::filesystem::path config;
};

// Ends a back-end subscription when it goes.
class Subscription {
  public:
    Subscription() = default;

    explicit Subscription(std::function<void()> end) : end_(std::move(end)) {}

    Subscription(Subscription&& other) noexcept : end_(std::exchange(other.end_, nullptr)) {}

    Subscription& operator=(Subscription&& other) noexcept {
        std::swap(end_, other.end_);
        return *this;
    }

    ~Subscription() {
        if (end_)
            end_();
    }

  private:
    std::function<void()> end_;
};

class AppCore;

// The running program as features see it: cheap to copy, usable from any thread.
class App {
  public:
    explicit App(std::shared_ptr<AppCore> core) : core_(std::move(core)) {}

    // Without windows: for tests, and for tools that need shared objects and events only. Work for the main
    // thread runs in place.
    static App without_windows(Paths paths);

    // To all windows, and to the back end's own listeners. What is posted to one window arrives in the order
    // in which it was posted, answers to calls included.
    template <class T>
    Result<void, std::string> emit(std::string_view event, const T& payload) {
        return post_event(event, json::to_text(payload));
    }

    template <class T>
    Result<void, std::string> emit_to(std::string_view label, std::string_view event, const T& payload) {
        return post_event_to(label, event, json::to_text(payload));
    }

    void emit_bytes(std::string_view event, std::span<const std::uint8_t> bytes);

    // The handler gets the payload as JSON text. It runs on the main thread: keep it short.
    [[nodiscard]] Subscription listen(std::string_view event,
                                      std::function<void(const std::string& payload)> handler);

    // Shared objects, one of a type, alive until the program ends.
    template <class T>
    T* state() const {
        return static_cast<T*>(find_state(&state_key<T>));
    }

    template <class T, class... Arguments>
    T& manage(Arguments&&... arguments) {
        auto object = std::make_shared<T>(std::forward<Arguments>(arguments)...);
        T& managed = *object;
        add_state(&state_key<T>, __PRETTY_FUNCTION__, std::move(object));
        return managed;
    }

    Result<Window, std::string>
    open(const WindowDefinition& window); // waits for the main loop; refuses a used label
    std::optional<Window> window(std::string_view label) const;
    std::vector<std::string> labels() const;

    void post_to_main(std::function<void()> work); // in order; never in place, not even on the main thread
    const Paths& paths() const;

    Stores& stores() const { return *state<Stores>(); }

    Notifications& notifications() const { return *state<Notifications>(); }

    Dialogs& dialogs() const { return *state<Dialogs>(); }

    Opener& opener() const { return *state<Opener>(); }

    void exit(int code);
    void restart();

    AppCore& core() const { return *core_; }

  private:
    template <class T>
    static constexpr char state_key = 0;

    Result<void, std::string> post_event(std::string_view event,
                                         const Result<std::string, std::string>& payload);
    Result<void, std::string> post_event_to(std::string_view label, std::string_view event,
                                            const Result<std::string, std::string>& payload);
    void* find_state(const void* key) const;
    void add_state(const void* key, std::string_view type, std::shared_ptr<void> object);

    std::shared_ptr<AppCore> core_;
};

} // namespace velith::shell
