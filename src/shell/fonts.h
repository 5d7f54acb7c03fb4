#pragma once

#include <string>
#include <vector>

namespace velith::shell {

// The names of the computer's fonts with cells of even width, in alphabetical order.
std::vector<std::string> monospaced_fonts();

} // namespace velith::shell
