#pragma once

#include "error/app_error.h"
#include "sftp/types/open_input.h"
#include "ssh/connect/route_credentials.h"

// File sessions sign in without asking anything, so never with a security key.
namespace velith::sftp {

// The identity `override_identity_id`, which may be of any vault, replaces the host's own login.
Result<ssh::Login, AppError> build_auth_method(const hosts::DecryptedSshHost& host,
                                               const vault::VaultManager& vault,
                                               const std::optional<std::string>& override_identity_id);

// Finds all logins of a route, before anything connects.
Result<ssh::RouteCredentials, AppError> prepare_route_auth(const hosts::DecryptedSshHost& target,
                                                           const ssh::jump::Route& route,
                                                           const vault::VaultManager& vault,
                                                           const SftpOpenSessionInput& input);

bool has_parsed_key(const vault::VaultManager& vault, const ssh::Login& login);

} // namespace velith::sftp
