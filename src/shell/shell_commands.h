#pragma once

namespace velith::shell {

class Commands;

// What pages ask of the shell itself: "plugin:window|show" and its like.
void register_shell_commands(Commands& commands);

void register_event_commands(Commands& commands);
void register_window_commands(Commands& commands);
void register_dialog_commands(Commands& commands);
void register_store_commands(Commands& commands);
void register_clipboard_commands(Commands& commands);
void register_http_commands(Commands& commands);
void register_desktop_commands(Commands& commands);

} // namespace velith::shell
