#pragma once

#include "sftp/elevation/shell_script.h"
#include "sftp/manager/session.h"

// Scripts on a session's host: through sudo or doas while it is elevated, else as the account that signed in.
namespace velith::sftp {

Result<elevation::ScriptEnd, AppError>
run_session_shell_script_raw(StoredSftpSession& session, std::string_view script, std::string_view label);

// A status other than 0 is a failure, with what the script printed for its text.
Result<std::string, AppError> run_session_shell_script(StoredSftpSession& session, std::string_view script,
                                                       std::string_view label);

} // namespace velith::sftp
