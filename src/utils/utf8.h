#pragma once

#include <cstddef>
#include <string_view>

namespace velith {

// The length of the valid UTF-8 sequence at the start of the text, or 0 when none begins there.
std::size_t utf8_length(std::string_view text);

} // namespace velith
