#pragma once

#include "shell/access.h"
#include "shell/commands.h"
#include "utils/guarded.h"

#include <deque>
#include <functional>
#include <string>

namespace velith::shell {

// One call as it came from a page.
struct Invocation {
    std::string command;
    WipedString arguments; // JSON text, as the page wrote it
    Window window;
    bool is_local = true; // the page is one of the program's own
    // Takes the command's answer, once, on any thread. The answer's guard is released when this returns.
    std::move_only_function<void(Answer)> answer;
};

// Checks whether a page may make its call, finds the command's function and runs it.
class Dispatcher {
  public:
    Dispatcher(App app, const Commands& commands, const AccessAuthority& access)
        : app_(std::move(app)), commands_(commands), access_(access) {}

    // For the main thread, in order of arrival.
    void dispatch(Invocation invocation);

  private:
    struct Queue {
        std::deque<std::move_only_function<void()>> calls;
        bool is_running = false;
    };

    void run(const Command& command, Invocation invocation);
    void run_in_order(std::move_only_function<void()> call);

    App app_;
    const Commands& commands_;
    const AccessAuthority& access_;
    std::shared_ptr<Guarded<Queue>> queue_ = std::make_shared<Guarded<Queue>>(Rank::store_order);
};

} // namespace velith::shell
