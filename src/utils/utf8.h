#pragma once

#include <cstddef>
#include <string_view>

// UTF-8 of RFC 3629.
namespace velith {

inline constexpr char32_t invalid_utf8 = 0xffffffff;

struct Utf8Step {
    char32_t code_point;
    std::size_t length;
};

// The first code point and how many bytes it takes. Of a bad sequence it takes as many bytes as could have
// begun a good one, at least one.
Utf8Step first_code_point(std::string_view text);

// The length of the valid sequence at the start of the text, or 0 when none begins there.
inline std::size_t utf8_length(std::string_view text) {
    const auto [code_point, length] = first_code_point(text);
    return code_point == invalid_utf8 ? 0 : length;
}

// Writes at most four bytes and gives the place behind them.
char* put_utf8(char* out, char32_t code_point);

} // namespace velith
