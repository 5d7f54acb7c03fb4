/*
 * Fills the table of commands that pages can call by name. Modules add their own to the one
 * Commands object that is passed to them in turn. Three commands are added here directly, and two
 * of those are defined here as small functions.
 */
#include "lib/commands.h"

#include "accounts/commands/commands.h"
#include "agents/commands/commands.h"
#include "cache/commands/commands.h"
#include "fido2/commands/commands.h"
#include "fingerprints/commands/commands.h"
#include "folders/commands/commands.h"
#include "hosts/commands/commands.h"
#include "kt/commands/commands.h"
#include "lib/system_info.h"
#include "local_fs/commands/commands.h"
#include "proxy/commands/commands.h"
#include "sftp/commands/commands.h"
#include "sharing/commands/commands.h"
#include "shell/fonts.h"
#include "shell/shell_commands.h"
#include "ssh/commands/commands.h"
#include "ssh/config_export/commands.h"
#include "ssh/config_import/commands.h"
#include "ssh/tunnel/commands/commands.h"
#include "ssh_keys/commands/commands.h"
#include "sync/commands/commands.h"
#include "teams/commands/commands.h"
#include "ui/commands.h"
#include "ui/drag/commands.h"
#include "ui/session/commands.h"
#include "update/commands/commands.h"
#include "utils/bytes.h"
#include "utils/random.h"
#include "vault/backup/commands.h"
#include "vault/commands/commands.h"

namespace velith::lib {

static Result<Bytes, std::string> generate_random_bytes(json::Length length) {
    // Checked before the buffer is allocated, so that a call can't make the program reserve memory
    // without bound. A length of 1'048'576, which is 1 MiB, still passes, and 1'048'577 fails.
    if (length > 1'048'576)
        return Fail(std::string("length is too large"));
    // The buffer starts as zeros and is returned only after the system's random bytes have been
    // written over them.
    Bytes bytes(length);
    random::fill_os_random(bytes);
    return bytes;
}

// Fixes the command's result type here, whatever type the shell's own function returns.
static Result<std::vector<std::string>, std::string> system_monospaced_fonts() {
    return shell::monospaced_fonts();
}

// A module's commands are added only by its line here, so a new module needs a line of its own.
void register_commands(shell::Commands& commands) {
    shell::register_shell_commands(commands);
    ssh::keys::register_commands(commands);
    ssh::register_commands(commands);
    ssh::tunnel::register_commands(commands);
    ssh::config_import::register_commands(commands);
    ssh::config_export::register_commands(commands);
    fido2::register_commands(commands);
    // The string is the name that a page passes to call. Changing it breaks the pages that use it,
    // while the C++ function can be renamed freely.
    commands.add("system_os_label", system_os_label);
    commands.add("system_monospaced_fonts", system_monospaced_fonts);
    commands.add("generate_random_bytes", generate_random_bytes);
    accounts::register_commands(commands);
    cache::register_commands(commands);
    cloud_proxy::register_commands(commands);
    ui::session::register_commands(commands);
    ui::register_commands(commands);
    ui::drag::register_commands(commands);
    hosts::register_commands(commands);
    folders::register_commands(commands);
    fingerprints::register_commands(commands);
    kt::register_commands(commands);
    teams::register_commands(commands);
    sharing::register_commands(commands);
    vault::register_commands(commands);
    vault::backup::register_commands(commands);
    sync::register_commands(commands);
    sftp::register_commands(commands);
    local_fs::register_commands(commands);
    agents::register_commands(commands);
    update::register_commands(commands);
}

} // namespace velith::lib
