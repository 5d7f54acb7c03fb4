#include "ssh/tunnel/commands/quit_question.h"

#include <fmt/format.h>

namespace velith::ssh::tunnel {

QuitQuestion::QuitQuestion(shell::App app, TunnelManager& tunnels, Ask ask)
    : tunnels_(tunnels), ask_(std::move(ask)),
      cancelling_(app.listen("window-kept", [this](const std::string&) { confirmed_ = 0; })) {}

bool QuitQuestion::is_needed(const shell::Window& window) const {
    return is_last_window(window) && confirmed_ != tunnels_.started() && tunnels_.forward_count() > 0;
}

bool QuitQuestion::may_close(const shell::Window& window) {
    if (window.label().starts_with("detached-") || !is_needed(window))
        return true;
    if (!is_open_.exchange(true))
        tasks::spawn([this, window = shell::Window(window)] mutable {
            // Closing, not exiting: the page may still have to ask about unsaved text.
            if (ask(window))
                (void)window.close();
        });
    return false;
}

bool QuitQuestion::confirm(const shell::Window& window) {
    return !is_needed(window) || (!is_open_.exchange(true) && ask(window));
}

bool QuitQuestion::ask(const shell::Window& window) {
    const auto started = tunnels_.started();
    const auto count = tunnels_.forward_count();
    const shell::Question question{
        .kind = shell::Question::Kind::warning,
        .title = "Quit velith?",
        .message = count == 1 ? "1 port forward is running. Quitting stops it."
                              : fmt::format("{} port forwards are running. Quitting stops them.", count),
        .buttons = {"Cancel", "Quit"},
        .preselected = 0,
    };
    const bool quits = ask_(question, window) == 1;
    if (quits)
        confirmed_ = started;
    is_open_ = false;
    return quits;
}

} // namespace velith::ssh::tunnel
