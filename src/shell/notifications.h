#pragma once

#include "utils/guarded.h"
#include "utils/result.h"

#include <cstdint>
#include <functional>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

typedef struct _GDBusConnection GDBusConnection;
typedef struct _GVariant GVariant;

// A client of freedesktop.org's Desktop Notifications, on the session bus.
namespace velith::shell {

// The desktop's notifications. Callers number theirs as they like; a second one with a number that is still
// shown takes the place of the first.
class Notifications {
  public:
    using Listener = std::function<void(std::int32_t id, std::string_view action)>;

    Notifications(); // on the main thread
    Notifications(const Notifications&) = delete;
    ~Notifications();

    // False without a session bus.
    bool is_available() const { return bus_ != nullptr; }

    // Waits for the desktop.
    Result<void, std::string> show(std::int32_t id, std::string_view title, std::string_view body);
    void take_back(std::span<const std::int32_t> ids);

    // Hears, on the main thread, of every click as "tap", and as "closed" when somebody else closed one.
    void listen(Listener listener);

  private:
    void take_signal(std::string_view name, GVariant* parameters);

    GDBusConnection* bus_ = nullptr;
    unsigned subscription_ = 0;
    Guarded<std::map<std::int32_t, std::uint32_t>> shown_{Rank::notifications}; // the desktop's ids by ours
    std::vector<Listener> listeners_;
};

} // namespace velith::shell
