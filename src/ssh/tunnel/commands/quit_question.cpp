#include "ssh/tunnel/commands/quit_question.h"

#include <fmt/format.h>

namespace velith::ssh::tunnel {

bool QuitQuestion::confirm(const shell::Window& window) {
    const auto count = tunnels_.forward_count();
    if (count == 0 || !is_last_window(window))
        return true;
    if (is_open_.exchange(true))
        return false;
    const shell::Question question{
        .kind = shell::Question::Kind::warning,
        .title = "Quit velith?",
        .message = count == 1 ? "1 port forward is running. Quitting stops it."
                              : fmt::format("{} port forwards are running. Quitting stops them.", count),
        .buttons = {"Cancel", "Quit"},
        .preselected = 0,
    };
    const bool quits = ask_(question, window) == 1;
    is_open_ = false;
    return quits;
}

} // namespace velith::ssh::tunnel
