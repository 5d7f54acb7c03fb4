#pragma once

#include "shell/config.h"

#include <string>

namespace velith::lib::environment {

// Tells every page which service it talks to, before its own scripts run; null for no record.
std::string init_script(const shell::EnvironmentRecord* record);

} // namespace velith::lib::environment
