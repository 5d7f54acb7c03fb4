#pragma once

#include "shell/dialogs.h"
#include "ssh/tunnel/manager.h"

namespace velith::ssh::tunnel {

// Asks before the program quits while forwards run, since they are easily forgotten.
class QuitQuestion {
  public:
    using Ask = std::function<std::size_t(const shell::Question&, const shell::Window&)>;

    QuitQuestion(shell::App app, TunnelManager& tunnels, Ask ask);

    // For a window that is about to close, on the main thread. False holds it back; the user may then quit in
    // the dialog.
    bool may_close(const shell::Window& window);
    // Whether the window may close; waits for the user when they have to be asked.
    bool confirm(const shell::Window& window);

    // Whether the program ends with this window. Not every other one counts.
    std::function<bool(const shell::Window&)> is_last_window = [](const shell::Window&) { return true; };

  private:
    bool is_needed(const shell::Window& window) const;
    bool ask(const shell::Window& window);

    TunnelManager& tunnels_;
    Ask ask_;
    std::atomic<bool> is_open_ = false;
    // How many forwards had been started by then: a new one is asked about again.
    std::atomic<std::uint64_t> confirmed_ = 0;
    // The page asks about unsaved text after us. Whoever cancels there hasn't agreed to a later close.
    shell::Subscription cancelling_;
};

} // namespace velith::ssh::tunnel
