#pragma once

#include "hosts/types.h"
#include "ssh/types/login.h"

#include <span>

namespace velith::ssh {

// Hosts of these teams are signed in to with a security key only. Fails with the reason for the user.
Result<void, std::string> require_hardware_key(std::span<const std::string> team_ids,
                                               const hosts::DecryptedSshHost& host,
                                               const AuthMethodParams& method, bool for_files);

} // namespace velith::ssh
