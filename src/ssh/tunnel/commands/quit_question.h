#pragma once

#include "shell/dialogs.h"
#include "ssh/tunnel/manager.h"

namespace velith::ssh::tunnel {

// Forwards end with the program, and nobody sees them: whoever quits is told.
class QuitQuestion {
  public:
    using Ask = std::function<std::size_t(const shell::Question&, const shell::Window&)>;

    QuitQuestion(shell::App app, TunnelManager& tunnels, Ask ask)
        : app_(std::move(app)), tunnels_(tunnels), ask_(std::move(ask)) {}

    // For a window that is about to close, on the main thread. False holds it back; the user may then quit in
    // the dialog.
    bool may_close(const shell::Window& window);
    // Whether the window may close; waits for the user when they have to be asked.
    bool confirm(const shell::Window& window);

  private:
    bool is_needed() const;
    bool ask(const shell::Window& window);

    shell::App app_;
    TunnelManager& tunnels_;
    Ask ask_;
    std::atomic<bool> is_open_ = false;
    // How many forwards had been started by then: a new one is asked about again.
    std::atomic<std::uint64_t> confirmed_ = 0;
};

} // namespace velith::ssh::tunnel
