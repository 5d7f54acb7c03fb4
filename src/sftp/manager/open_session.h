#pragma once

#include "sftp/manager/manager.h"
#include "sftp/types/open_input.h"
#include "shell/app.h"

namespace velith::sftp {

// Connects to a host of the vault, asking the user where needed, and stores the file session in `sessions`.
// Until the file server has answered it can be cancelled by its connection id. A failure leaves nothing open.
Result<SftpSessionInfo, AppError> open_session_from_input(const shell::App& app, SftpSessionManager& sessions,
                                                          const SftpOpenSessionInput& input);

} // namespace velith::sftp
