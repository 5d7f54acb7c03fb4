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
    std::string identifier;      // names the folders below and the program on the session bus
    std::filesystem::path data;  // local stores, databases
    std::filesystem::path logs;  // inside data
    std::filesystem::path cache; // what may be lost
    std::filesystem::path config;
};

// The user's own folders for this program. The function doesn't create them.
Paths user_paths(const std::string& identifier);

// Holds a subscription of the back end to an event, which ends when this object is destroyed.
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

struct AppCore;

// The running program as features see it: cheap to copy, usable from any thread.
class App {
  public:
    explicit App(std::shared_ptr<AppCore> core) : core_(std::move(core)) {}

    // For tests and tools: shared objects and events work, no window opens, and work for the main thread runs
    // in place.
    static App without_windows(Paths paths = {});

    // Sends an event to all windows and to the back end's own listeners. What is posted to one window arrives
    // in the order in which it was posted, answers to calls included. Nothing is written when nobody listens.
    template <class T>
    void emit(std::string_view event, const T& payload) {
        post_event(event, std::nullopt, [&] { return json::to_text(payload); });
    }

    template <class T>
    void emit_to(std::string_view label, std::string_view event, const T& payload) {
        post_event(event, label, [&] { return json::to_text(payload); });
    }

    // Sends an event with raw bytes to all windows and listeners. False when no page listens.
    bool emit_bytes(std::string_view event, std::span<const std::uint8_t> bytes);

    // Calls the handler for each such event that goes to all windows, with its payload as JSON text. It runs
    // on the main thread: keep it short.
    [[nodiscard]] Subscription listen(std::string_view event,
                                      std::function<void(const std::string& payload)> handler);

    // Shared objects, one of a type, alive until the program ends.
    template <class T>
    T* state() const {
        return static_cast<T*>(find_state(&state_key<T>));
    }

    // Making a second one of a type ends the program.
    template <class T, class... Arguments>
    T& manage(Arguments&&... arguments) {
        auto object = std::make_shared<T>(std::forward<Arguments>(arguments)...);
        T& managed = *object;
        add_state(&state_key<T>, json::type_name<T>(), std::move(object));
        return managed;
    }

    // Waits for the main loop, so hold no lock that the main thread may want. A label in use is refused.
    Result<Window, std::string> open(const WindowDefinition& definition);
    std::optional<Window> window(std::string_view label) const;
    std::vector<std::string> labels() const;

    // Runs the work on the main thread, in the order in which it was posted.
    void post_to_main(std::function<void()> work) const;

    const Paths& paths() const;

    Stores& stores() const { return *state<Stores>(); }

    Notifications& notifications() const { return *state<Notifications>(); }

    Dialogs& dialogs() const { return *state<Dialogs>(); }

    Opener& opener() const { return *state<Opener>(); }

    // The program's normal way out.
    void exit(int code) const;
    void restart() const;

    AppCore& core() const { return *core_; }

  private:
    template <class T>
    static constexpr char state_key = 0;

    void post_event(std::string_view event, std::optional<std::string_view> label,
                    const std::function<std::string()>& payload);
    void* find_state(const void* key) const;
    void add_state(const void* key, std::string_view type, std::shared_ptr<void> object);

    std::shared_ptr<AppCore> core_;
};

} // namespace velith::shell
