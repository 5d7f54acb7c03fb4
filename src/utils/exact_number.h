#pragma once

#include <cstdint>

namespace velith {

// The largest whole number that pages keep exactly: JavaScript rounds larger ones.
inline constexpr std::int64_t most_exact = (std::int64_t{1} << 53) - 1;

} // namespace velith
