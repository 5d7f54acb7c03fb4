#pragma once

#include "sftp/client/client.h"
#include "sftp/elevation/run_script.h"
#include "sftp/types/root_kind.h"
#include "sftp/types/session.h"
#include "ssh/jump/chain.h"
#include "ssh/types/login.h"
#include "utils/guarded.h"

namespace velith::sftp {

// A second file server on the session's connection, started as root through sudo or doas.
struct ElevatedBackend {
    elevation::RootAccess access;
    std::shared_ptr<SftpClient> sftp;
};

// An open file session, on a connection of its own. A caller's pointer keeps it alive after it was hung up;
// its requests then fail.
class StoredSftpSession {
  public:
    // A session whose info says "elevated" has signed in as root. `ssh` is null for a client over some other
    // stream.
    StoredSftpSession(SftpSessionInfo info, std::shared_ptr<SftpClient> sftp,
                      std::shared_ptr<ssh::SshConnection> ssh = nullptr, ssh::jump::JumpChain jump_chain = {},
                      ssh::HostKeyContext key_context = {});

    // The client that file operations must use: root's, while the session is elevated.
    std::shared_ptr<SftpClient> active_sftp();

    std::shared_ptr<ElevatedBackend> elevated_backend() { return *elevated_.lock(); }

    // Both return the session's new info. The file server of root ends when its last user releases it.
    SftpSessionInfo set_elevated(std::shared_ptr<ElevatedBackend> backend);

    SftpSessionInfo clear_elevation() { return set_elevated(nullptr); }

    // Called once, by the caller that took it out of the manager. Waits 5 s at most for each host of the
    // route.
    void hang_up(const std::string& description);

    const ssh::HostKeyContext key_context;
    const bool root_login;
    bool runs_commands = true; // set before the session is stored
    const std::shared_ptr<SftpClient> sftp;
    const std::shared_ptr<ssh::SshConnection> ssh;
    Guarded<std::string> current_dir;
    Guarded<SftpSessionInfo> info;
    Guarded<std::monostate> elevation_lock{
        Rank::elevation}; // held while the session is switched to root or back

  private:
    void tell_of_server(SftpClient& client);

    Guarded<std::shared_ptr<ElevatedBackend>> elevated_{Rank::sftp_session};
    ssh::jump::JumpChain jump_chain_;
};

} // namespace velith::sftp
