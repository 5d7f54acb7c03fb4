#pragma once

#include "sftp/manager/manager.h"
#include "sftp/types/open_input.h"
#include "shell/app.h"

namespace velith::sftp {

// What is open goes on where the host shows the key that it had before. Elsewhere it goes on if the person
// says so.

// Connects to a host of the vault, asking the user where needed, and stores the file session in `sessions`.
// Until the file server has answered it can be cancelled by its connection id. A failure leaves nothing open.
Result<SftpSessionInfo, AppError> open_session_from_input(const shell::App& app, SftpSessionManager& sessions,
                                                          const SftpOpenSessionInput& input);

struct NoFileServer {
    enum class Step { channel, request, start }; // that has failed

    Step step;
    std::string why; // in words for the user
};

// Starts the host's file server, for people and for agents.
Result<std::shared_ptr<SftpClient>, NoFileServer>
start_file_server(ssh::SshConnection& connection, const std::stop_token& stop, ssh::Deadline deadline = {});

} // namespace velith::sftp
