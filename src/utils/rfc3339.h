#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace velith {

// Seconds since 1970 of a time as RFC 3339 writes it: "2027-01-31T12:00:00.5+01:00". The offset is required,
// fractions are dropped, and a leap second is refused.
std::optional<std::int64_t> parse_rfc3339(std::string_view text);

} // namespace velith
