#pragma once

#include "ssh/connection/connection.h"
#include "ssh/os_detect/probes.h"

namespace velith::ssh {

// Asks a host for its system, beside whatever else its connection does. Nothing when the answer says nothing
// known; a failure is the text for the page.
Result<std::optional<hosts::DetectedOs>, std::string> detect_os(SshConnection& connection,
                                                                std::string_view session_id);

} // namespace velith::ssh
