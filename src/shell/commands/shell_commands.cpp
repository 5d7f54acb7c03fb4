/*
 * Fills one registry with the commands of all groups, by calling the register function of each
 * group in turn.
 */
#include "shell/shell_commands.h"

namespace velith::shell {

void register_shell_commands(Commands& commands) {
    register_event_commands(commands);
    register_window_commands(commands);
    register_dialog_commands(commands);
    register_store_commands(commands);
    register_clipboard_commands(commands);
    register_http_commands(commands);
    register_desktop_commands(commands);
}

} // namespace velith::shell
