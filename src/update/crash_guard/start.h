#pragma once

#include "shell/stores.h"
#include "update/crash_guard/rollback.h"
#include "utils/clock.h"

namespace velith::update::crash_guard {

enum class Outcome : std::uint8_t { go_on, restart };

// Records this start, before any window. When an update has ended three runs in a row before they were
// confirmed, it installs the last version that ran well, which the caller then starts.
[[nodiscard]] Outcome start(const Installation& installation, shell::Stores& stores, Timeouts timeouts = {},
                            const Clock& clock = system_time());

} // namespace velith::update::crash_guard
