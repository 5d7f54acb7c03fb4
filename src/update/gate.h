#pragma once

#include "utils/clock.h"
#include "utils/result.h"

#include <filesystem>
#include <string>
#include <string_view>

namespace velith::update {

// Refuses new work, such as an "SSH session", while a mandatory update is overdue. Reads the update record at
// each call; a damaged one blocks nothing.
Result<void, std::string> ensure_mandatory_update_gate_allows(const std::filesystem::path& data,
                                                              std::string_view action,
                                                              const Clock& clock = system_time());

} // namespace velith::update
