#pragma once

#include "sftp/client/client.h"
#include "sftp/elevation/probe.h"
#include "ssh/connection/connection.h"

// A file server that runs as root. It ends with its client: when that is closed, or nobody holds it any more.
namespace velith::sftp::elevation {

// One attempt. A tool that ends without running the server is `Refused`.
Result<std::shared_ptr<SftpClient>, ElevationError>
start_sftp(ssh::SshConnection& connection, const std::string& command_line, const ElevationTool& tool,
           std::optional<PasswordPrompt> prompt = {}, std::chrono::milliseconds timeout = start_deadline);

Result<HostProbe, ElevationError> probe_host(ssh::SshConnection& connection);

struct ElevatedSftp {
    std::shared_ptr<SftpClient> sftp;
    ElevationTool tool;
};

// Tries each of the host's tools without a password, and then sudo with the password.
Result<ElevatedSftp, ElevationError> open_elevated_sftp(ssh::SshConnection& connection,
                                                        const HostProbe& probe,
                                                        const std::optional<SecureString>& password);

} // namespace velith::sftp::elevation
