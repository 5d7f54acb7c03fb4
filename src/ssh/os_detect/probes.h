#pragma once

#include "hosts/detected_os.h"

// Which system a host runs, by what it prints when asked.
namespace velith::ssh {

inline constexpr char unix_probe[] =
    "sh -c 'cat /etc/os-release 2>/dev/null || cat /usr/lib/os-release 2>/dev/null; echo; "
    "echo __VELITH_UNAME__; uname -sr 2>/dev/null'";
inline constexpr char windows_probe[] = "cmd /c ver";

std::optional<hosts::DetectedOs> parse_unix_probe(std::string_view output);
std::optional<hosts::DetectedOs> parse_windows_probe(std::string_view output);

} // namespace velith::ssh
