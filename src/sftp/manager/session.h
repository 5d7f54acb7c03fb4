#pragma once

#include "sftp/client/client.h"
#include "sftp/elevation/run_script.h"
#include "sftp/types/session.h"
#include "ssh/jump/chain.h"
#include "utils/guarded.h"

namespace velith::sftp {

// A second file server on the session's connection, started as root through sudo or doas.
struct ElevatedBackend {
    elevation::RootAccess access;
    std::shared_ptr<SftpClient> sftp;
};

enum class SftpRootKind : std::uint8_t { Standard, RootLogin, Elevated };

// An open file session, on a connection of its own. Whoever works with it keeps it alive, also after it was
// hung up: then his requests fail.
class StoredSftpSession {
  public:
    // One that is elevated from the start has signed in as root. A client over some other stream comes
    // without a connection.
    StoredSftpSession(SftpSessionInfo info, std::shared_ptr<SftpClient> sftp,
                      std::shared_ptr<ssh::SshConnection> ssh = nullptr,
                      ssh::jump::JumpChain jump_chain = {});

    // The one that file operations must use.
    std::shared_ptr<SftpClient> active_sftp();

    std::shared_ptr<ElevatedBackend> elevated_backend() { return *elevated.lock(); }

    SftpRootKind root_kind();

    // Once, by whoever took it out of the manager. Waits 5 s at most for each host of the route.
    void hang_up(const std::string& description);

    const bool root_login;
    const std::shared_ptr<SftpClient> sftp;
    const std::shared_ptr<ssh::SshConnection> ssh;
    Guarded<std::string> current_dir;
    Guarded<SftpSessionInfo> info;
    Guarded<std::shared_ptr<ElevatedBackend>> elevated{Rank::sftp_session};
    PatientMutex elevation_lock; // held while the session is switched to root

  private:
    ssh::jump::JumpChain jump_chain_;
};

} // namespace velith::sftp
