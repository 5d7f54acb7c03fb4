#pragma once

#include "sftp/elevation/command_line.h"

#include <optional>
#include <vector>

namespace velith::sftp::elevation {

// The paths of sudo, doas and the SFTP server on a host.
struct HostProbe {
    std::optional<std::string> sudo;
    std::optional<std::string> doas;
    std::optional<std::string> sftp_server;

    // In the order in which they are tried.
    std::vector<ElevationTool> tools() const;

    bool operator==(const HostProbe&) const = default;
};

std::string probe_script();
// Accepts only plain absolute paths, since they end up in a command line. Everything else is ignored.
HostProbe parse_probe(std::string_view output);

} // namespace velith::sftp::elevation
