#pragma once

#include "sftp/elevation/command_line.h"
#include "ssh/connection/connection.h"

namespace velith::sftp::elevation {

// How an account becomes root. Only sudo is given a password.
struct RootAccess {
    ElevationTool tool;
    std::optional<SecureString> password = {};
};

struct ScriptLimits {
    std::size_t output;
    std::chrono::milliseconds time; // from the moment that the shell is there
    std::chrono::milliseconds start = start_deadline;
};

// For short questions to a host.
inline constexpr ScriptLimits probe_limits{64 * 1024, std::chrono::seconds(30)};

// A shell program that prints the marker, then reads a script from its input and runs it. So no script stands
// in a command line, where all of the host's users could read it.
std::string script_program(std::string_view ready_marker);

// Runs the script on a channel of its own, as root or else as the account that signed in, and gives all that
// it printed, as UTF-8. Scripts on one connection take turns, and the limits count from a script's turn.
Result<std::string, ElevationError> run_script(ssh::SshConnection& connection, const RootAccess* root,
                                               std::string_view script, const ScriptLimits& limits);

} // namespace velith::sftp::elevation
