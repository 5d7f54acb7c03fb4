#pragma once

#include "shell/app.h"
#include "shell/events.h"

#include <atomic>
#include <map>

namespace velith::shell {

// What all copies of an App share.
struct AppCore {
    // A list that only grows, so that looking something up takes no lock.
    struct ManagedObject {
        const void* key;
        std::shared_ptr<void> object;
        ManagedObject* next;
    };

    explicit AppCore(Paths paths);
    AppCore(const AppCore&) = delete;
    ~AppCore();

    const Paths paths;
    Events events;
    std::atomic<ManagedObject*> managed = nullptr;
    SharedGuarded<std::map<std::string, Window, std::less<>>> windows{Rank::windows};

    // Set before the main loop runs; without them there are no windows.
    std::function<Result<Window, std::string>(const WindowDefinition&)> open_window;
    std::function<void(int code, bool restart)> leave;
};

} // namespace velith::shell
