#pragma once

#include "update/updater.h"

namespace velith::update::crash_guard {

struct RollbackPlan {
    std::string from_version;
    std::string to_version;
    std::string channel;
    std::string ring;
    std::optional<std::string> tester_id;
    std::optional<std::string> diagnostics_id;
    std::uint32_t crashes = 0;
};

struct RollbackError {
    enum class Kind : std::uint8_t { Retryable, Permanent };

    Kind kind;
    std::string message;
};

struct Timeouts {
    std::chrono::milliseconds report = std::chrono::seconds(5);
    std::chrono::milliseconds request = std::chrono::seconds(180);
};

// The address at which the release service is asked for the version to go back to.
Result<Url, std::string> endpoint(std::string_view base, const RollbackPlan& plan);

// Installs the older version. With `may_report`, and if the plan has a diagnostics id, the crashes are
// reported to the release service first.
Result<void, RollbackError> roll_back(const Installation& installation, const RollbackPlan& plan,
                                      bool may_report, std::int64_t time, Timeouts timeouts);

} // namespace velith::update::crash_guard
