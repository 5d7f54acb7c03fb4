#pragma once

#include "ssh/connection/connection.h"

namespace velith::sftp::elevation {

// OpenSSH gives a connection ten channels. Two belong to the file servers, and some are still being closed.
inline constexpr std::size_t most_scripts_at_once = 6;

// The right to run one script on a connection. Making one waits until there is room.
class ScriptTurn {
  public:
    explicit ScriptTurn(const ssh::SshConnection& connection);
    ScriptTurn(const ScriptTurn&) = delete;
    ~ScriptTurn();

    // For a script whose channel was refused, since a server may allow fewer channels than OpenSSH does.
    // Waits for the end of another script on the connection. False when there is none to wait for.
    bool wait_for_another();

  private:
    const ssh::SshConnection* connection_;
    std::uint64_t ends_seen_ = 0;
};

} // namespace velith::sftp::elevation
