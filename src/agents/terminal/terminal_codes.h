#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace velith::agents {

// A terminal's output without its escape sequences (ECMA-48) and control characters, but for tab and line
// feed. An unfinished sequence at the end is dropped.
std::string strip_terminal_codes(std::string_view output);
// The length of the output without a last character or escape sequence whose end hasn't come yet.
std::size_t finished_length(std::string_view output);

// Whether the user's line is unfinished after what their terminal has sent. Nothing if that doesn't touch the
// line, as the terminal's answers to programs.
std::optional<bool> leaves_line_unfinished(std::string_view sent);

} // namespace velith::agents
