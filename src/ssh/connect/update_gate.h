#pragma once

#include "utils/result.h"

#include <functional>
#include <string>
#include <string_view>

namespace velith::ssh {

// An update that has to be installed may hold back whatever would run for long. Whoever installs updates says
// so here, at start-up; until then everything may begin.
struct UpdateGate {
    std::function<Result<void, std::string>(std::string_view activity)> check;

    Result<void, std::string> allows(std::string_view activity) const {
        return check ? check(activity) : Result<void, std::string>();
    }
};

} // namespace velith::ssh
