#pragma once

#include "shell/config.h"

#include <string>

namespace velith::lib::environment {

// Tells every page which service it talks to, before its own scripts run; null for no record.
std::string init_script(const shell::EnvironmentRecord* record);

// The service that updates come from. An identifier without an environment of its own gets production's.
const std::string& release_api_url(const shell::AppConfig& config);

} // namespace velith::lib::environment
