#pragma once

#include "shell/commands.h"

#include <string>

namespace velith::shell {

// TypeScript declarations of the program's own commands and of its events, for the page's calls to be checked
// against.
std::string page_types(const Commands& commands);

} // namespace velith::shell
