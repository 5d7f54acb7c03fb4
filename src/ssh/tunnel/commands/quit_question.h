#pragma once

#include "shell/dialogs.h"
#include "ssh/tunnel/manager.h"

namespace velith::ssh::tunnel {

// Asks before the program quits while forwards run. Only pages without a question of their own need it:
// velith's own page names the forwards when it asks about quitting.
class QuitQuestion {
  public:
    using Ask = std::function<std::size_t(const shell::Question&, const shell::Window&)>;

    QuitQuestion(TunnelManager& tunnels, Ask ask) : tunnels_(tunnels), ask_(std::move(ask)) {}

    // Whether the window may close; waits for the user when they have to be asked.
    bool confirm(const shell::Window& window);

    // Whether the program ends when this window closes. A hidden spare window doesn't keep it running.
    std::function<bool(const shell::Window&)> is_last_window = [](const shell::Window&) { return true; };

  private:
    TunnelManager& tunnels_;
    Ask ask_;
    std::atomic<bool> is_open_ = false;
};

} // namespace velith::ssh::tunnel
