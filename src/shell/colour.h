#pragma once

#include "utils/json_reader.h"

#include <cstdint>

namespace velith {
namespace shell {

// In JSON "#rrggbb".
struct Colour {
    std::uint8_t red = 0;
    std::uint8_t green = 0;
    std::uint8_t blue = 0;
    std::uint8_t alpha = 255;

    bool operator==(const Colour&) const = default;
};

} // namespace shell

template <>
struct json::ReadAs<shell::Colour> {
    static bool read(Reader& reader, shell::Colour& colour);
};

} // namespace velith
