#pragma once

namespace velith::text {

// Unicode's general category Mark (Mn, Mc and Me).
bool is_combining_mark(char32_t code_point);

// Whether Unicode has a character there. For others a font may draw anything, or nothing.
bool is_assigned(char32_t code_point);

} // namespace velith::text
