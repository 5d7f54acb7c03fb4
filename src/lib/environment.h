#pragma once

#include "shell/config.h"

#include <string>

namespace velith::lib::environment {

// The script that tells every page which service it talks to, before the page's own scripts run. `record` is
// null when the build has no environment.
std::string init_script(const shell::EnvironmentRecord* record);

// The service that updates come from. An identifier without an environment of its own gets production's.
const std::string& release_api_url(const shell::AppConfig& config);

} // namespace velith::lib::environment
