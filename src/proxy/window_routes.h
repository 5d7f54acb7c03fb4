#pragma once

#include "utils/result.h"

#include <string>
#include <string_view>

namespace velith::cloud_proxy {

// A detached window may read data and change entries. Only the main window may sign in, or change the
// account, its keys and its teams.
Result<void, std::string> check_window_route(std::string_view label, std::string_view method,
                                             std::string_view url);

} // namespace velith::cloud_proxy
