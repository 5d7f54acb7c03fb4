#pragma once

#include "hosts/types.h"
#include "ssh/types/login.h"

#include <span>

namespace velith::ssh {

// Refuses to sign in to a host of these teams without a security key, and refuses all its file sessions
// (`for_files`), which can't use one. A password that comes with the security key isn't to sign in alone, so
// `method` is marked for that. The error is a text for the user.
Result<void, std::string> require_hardware_key(std::span<const std::string> team_ids,
                                               const hosts::DecryptedSshHost& host, AuthMethodParams& method,
                                               bool for_files);

} // namespace velith::ssh
