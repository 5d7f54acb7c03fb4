#pragma once

#include <string_view>

namespace velith {

// Ends the process for a fault nobody can handle, such as a broken invariant.
[[noreturn]] void fatal(std::string_view message);

} // namespace velith
