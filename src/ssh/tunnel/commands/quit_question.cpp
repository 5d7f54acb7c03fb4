#include "ssh/tunnel/commands/quit_question.h"

#include <fmt/format.h>

namespace velith::ssh::tunnel {

bool QuitQuestion::is_needed() const {
    const bool is_last_window = app_.labels().size() <= 1;
    return is_last_window && confirmed_ != tunnels_.started() && tunnels_.forward_count() > 0;
}

bool QuitQuestion::may_close(const shell::Window& window) {
    if (window.label().starts_with("detached-") || !is_needed())
        return true;
    if (!is_open_.exchange(true))
        tasks::spawn([this, window] {
            if (ask(window))
                app_.exit(0);
        });
    return false;
}

bool QuitQuestion::confirm(const shell::Window& window) {
    return !is_needed() || (!is_open_.exchange(true) && ask(window));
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
