#pragma once

#include "utils/result.h"

#include <optional>
#include <string>
#include <string_view>

namespace velith::lib {

// A short name of the operating system, as its users know it. The first answer holds for the whole run.
Result<std::string, std::string> system_os_label();

// PRETTY_NAME of an os-release file.
std::optional<std::string> os_release_pretty_name(std::string_view os_release);

// The version is empty when it isn't known.
std::string os_label(std::string_view type, std::string_view version,
                     const std::optional<std::string>& pretty_name);

} // namespace velith::lib
