#pragma once

#include "sftp/elevation/shell_script.h"
#include "sftp/manager/session.h"

namespace velith::sftp {

// Scripts on a session's host, with the rights that the session had when this was made. A script is written
// for who will run it: one that is safe only for an ordinary account must not run as root because the session
// has been elevated meanwhile.
class SessionShell {
  public:
    explicit SessionShell(StoredSftpSession& session);

    SftpRootKind root_kind() const { return root_kind_; }

    // Whether files are deleted and their permissions changed by scripts, as root does it. But where root may
    // only sign in to transfer files, no script runs.
    bool needs_root_scripts() const {
        return backend_ || (root_kind_ == SftpRootKind::RootLogin && runs_commands_);
    }

    // A status other than 0 is a failure, with what the script printed for its text.
    Result<std::string, AppError> run(std::string_view script, std::string_view label) const;
    // The same without sudo or doas.
    Result<std::string, AppError> run_as_login(std::string_view script, std::string_view label) const;

  private:
    std::shared_ptr<ssh::SshConnection> ssh_;
    std::shared_ptr<ElevatedBackend> backend_;
    SftpRootKind root_kind_;
    bool runs_commands_;
};

} // namespace velith::sftp
