#pragma once

#include "shell/config.h"

#include <string>

namespace velith::lib::environment {

// Tells every page which service it talks to, before its own scripts run; null for no record.
std::string init_script(const shell::EnvironmentRecord* record);

// Where updates come from: for an identifier of neither build, from where those of production do.
const std::string& release_api_url(const shell::AppConfig& config);

} // namespace velith::lib::environment
