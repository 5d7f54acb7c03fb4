#pragma once

#include "ssh/connection/connection.h"
#include "ssh/os_detect/probes.h"

namespace velith::ssh {

// Detects a host's operating system on a channel of its own. Nothing when the answer isn't recognised; a
// failure is the text for the page.
Result<std::optional<hosts::DetectedOs>, std::string> detect_os(SshConnection& connection,
                                                                std::string_view session_id);

} // namespace velith::ssh
