#pragma once

#include "sftp/elevation/outcome.h"
#include "sftp/manager/manager.h"
#include "shell/app.h"

// Switching a session to root and back, one switch at a time. What is under way goes on with the rights that
// it began with.
namespace velith::sftp {

// Asks about the host's key, under the session's id, unless it is confirmed: a login by key leads here
// without.
Result<void, AppError> confirm_host_key(const shell::App& app, SftpSessionManager& sessions,
                                        const std::string& session_id);

// The session keeps the password only when it becomes root through sudo. With any outcome but "elevated" the
// session stays as it was.
Result<elevation::SftpElevationOutcome, AppError> enable_elevation(SftpSessionManager& sessions,
                                                                   const std::string& session_id,
                                                                   std::optional<SecureString> password);

Result<SftpSessionInfo, AppError> disable_elevation(SftpSessionManager& sessions,
                                                    const std::string& session_id);

} // namespace velith::sftp
