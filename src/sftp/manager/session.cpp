#include "sftp/manager/session.h"

#include "utils/log.h"

namespace velith::sftp {

StoredSftpSession::StoredSftpSession(SftpSessionInfo info, std::shared_ptr<SftpClient> sftp,
                                     std::shared_ptr<ssh::SshConnection> ssh, ssh::jump::JumpChain jump_chain,
                                     ssh::HostKeyContext key_context)
    : key_context(std::move(key_context)), root_login(info.privilegeMode == SftpPrivilegeMode::Elevated),
      sftp(std::move(sftp)), ssh(std::move(ssh)), current_dir(Rank::sftp_session, info.remoteHome),
      info(Rank::sftp_session, std::move(info)), jump_chain_(std::move(jump_chain)) {
    if (root_login)
        this->sftp->guard_paths(0);
    tell_of_server(*this->sftp);
}

std::shared_ptr<SftpClient> StoredSftpSession::active_sftp() {
    const auto backend = elevated_backend();
    return backend ? backend->sftp : sftp;
}

SftpSessionInfo StoredSftpSession::set_elevated(std::shared_ptr<ElevatedBackend> backend) {
    if (backend)
        tell_of_server(*backend->sftp);
    // The old backend is destroyed outside the locks, since the end of a client waits for its threads.
    const auto before = std::exchange(*elevated_.lock(), backend);
    const auto described = info.lock();
    described->privilegeMode =
        backend || root_login ? SftpPrivilegeMode::Elevated : SftpPrivilegeMode::Standard;
    described->elevatedVia = {};
    if (backend)
        described->elevatedVia = backend->access.tool.method;
    return *described;
}

void StoredSftpSession::tell_of_server(SftpClient& client) {
    const SftpSessionInfo described = *info.lock();
    // Its key tells a machine, whatever address leads there.
    client.set_server(ssh ? ssh->server_key() : described.hostname);
    if (ssh)
        client.set_last_heard([ssh = ssh] { return ssh->last_heard(); });
}

void StoredSftpSession::hang_up(const std::string& description) {
    // The clients are closed first, to end all calls that wait: a silent host can delay the disconnect below.
    if (const auto backend = elevated_backend())
        backend->sftp->close();
    sftp->close();
    if (ssh && !ssh->close(description))
        log::warn("[SFTP] The host did not take the disconnect in time; closed on this side");
    jump_chain_.close();
}

} // namespace velith::sftp
