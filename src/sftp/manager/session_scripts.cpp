#include "sftp/manager/session_scripts.h"

namespace velith::sftp {

Result<elevation::ScriptEnd, AppError>
run_session_shell_script_raw(StoredSftpSession& session, std::string_view script, std::string_view label) {
    const auto backend = session.elevated_backend();
    return elevation::run_shell_script_raw(*session.ssh, backend ? &backend->access : nullptr, script, label);
}

Result<std::string, AppError> run_session_shell_script(StoredSftpSession& session, std::string_view script,
                                                       std::string_view label) {
    return elevation::shell_output(TRY(run_session_shell_script_raw(session, script, label)), label);
}

} // namespace velith::sftp
