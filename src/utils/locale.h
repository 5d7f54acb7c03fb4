#pragma once

#include <string>

namespace velith {

// The user's locale, by the environment that the desktop has given. Empty unless its letters are in UTF-8.
std::string utf8_locale();

} // namespace velith
