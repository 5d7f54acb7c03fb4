#include "sftp/manager/session_shell.h"

namespace velith::sftp {

SessionShell::SessionShell(StoredSftpSession& session)
    : ssh_(session.ssh), backend_(session.elevated_backend()),
      root_kind_(backend_             ? SftpRootKind::Elevated
                 : session.root_login ? SftpRootKind::RootLogin
                                      : SftpRootKind::Standard),
      runs_commands_(session.runs_commands) {}

Result<std::string, AppError> SessionShell::run(std::string_view script, std::string_view label) const {
    const auto change = PathChange::anywhere();
    const auto* root = backend_ ? &backend_->access : nullptr;
    return elevation::run_shell_script(*ssh_, root, script, label);
}

Result<std::string, AppError> SessionShell::run_as_login(std::string_view script,
                                                         std::string_view label) const {
    const auto change = PathChange::anywhere();
    return elevation::run_shell_script(*ssh_, nullptr, script, label);
}

} // namespace velith::sftp
