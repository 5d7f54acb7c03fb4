#pragma once

#include "utils/result.h"

#include <functional>
#include <string>
#include <string_view>

namespace velith::ssh {

// A mandatory update may block new long-running work. The updater sets its check here at start-up; until then
// everything is allowed.
struct UpdateGate {
    std::function<Result<void, std::string>(std::string_view activity)> check;

    Result<void, std::string> allows(std::string_view activity) const {
        return check ? check(activity) : Result<void, std::string>();
    }
};

} // namespace velith::ssh
