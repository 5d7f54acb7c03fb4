#pragma once

#include <string>
#include <string_view>

namespace velith::shell {

// The page's side of the shell: window.__VELITH_SHELL__. It runs before the page's own scripts, in the top
// frame only, and alone knows the key that makes a message count: a message doesn't tell which frame sent it.
std::string page_script(std::string_view root, std::string_view key, std::string_view label);

} // namespace velith::shell
