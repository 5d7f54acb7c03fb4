#pragma once

#include <string>
#include <string_view>

namespace velith::agents {

// A terminal's output without its escape sequences (ECMA-48) and control characters, but for tab and line
// feed. An unfinished sequence at the end is dropped.
std::string strip_terminal_codes(std::string_view output);
// The length of the output without a last character or escape sequence whose end hasn't come yet.
std::size_t finished_length(std::string_view output);

} // namespace velith::agents
