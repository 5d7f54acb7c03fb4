#pragma once

namespace velith::text {

// Unicode's general category Mark (Mn, Mc and Me).
bool is_combining_mark(char32_t code_point);

} // namespace velith::text
