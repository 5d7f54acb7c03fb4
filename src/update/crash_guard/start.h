#pragma once

#include "shell/stores.h"
#include "update/crash_guard/rollback.h"
#include "utils/clock.h"

namespace velith::update::crash_guard {

enum class Outcome : std::uint8_t { go_on, restart };

// Records this start. Call it before any window opens. If the last three runs of a new version all ended
// before they counted as healthy, it installs the last version that ran well, which the caller then starts.
[[nodiscard]] Outcome start(const Installation& installation, shell::Stores& stores, Timeouts timeouts = {},
                            const Clock& clock = system_time());

} // namespace velith::update::crash_guard
