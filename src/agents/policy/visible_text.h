#pragma once

#include <string>
#include <string_view>

// What an agent sends, for the person who judges it: invisible and control characters, piles of combining
// marks, and long runs of blanks or blank lines become markers in ⟨⟩, so that nothing can hide. What only
// looks like a marker, a key or a quote is spelled out too. This text is only shown, never run.
namespace velith::agents {

// For commands, paths and the contents of files.
std::string visible_text(std::string_view text);
// For what is typed into a terminal: one line, with symbols for keys.
std::string visible_input(std::string_view text);

} // namespace velith::agents
