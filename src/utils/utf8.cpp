#include "utils/utf8.h"

#include <cstdint>

namespace velith {

Utf8Step first_code_point(std::string_view text) {
    const auto byte = [&](std::size_t i) -> std::uint8_t { return i < text.size() ? text[i] : 0; };
    const std::uint8_t lead = byte(0);
    if (lead < 0x80)
        return {lead, 1};
    if (lead < 0xc2 || lead > 0xf4)
        return {invalid_utf8, 1};
    const std::size_t length = lead < 0xe0 ? 2 : lead < 0xf0 ? 3 : 4;
    // The second byte's range shuts out long forms, surrogates and what lies beyond U+10FFFF.
    const std::uint8_t low = lead == 0xe0 ? 0xa0 : lead == 0xf0 ? 0x90 : 0x80;
    const std::uint8_t high = lead == 0xed ? 0x9f : lead == 0xf4 ? 0x8f : 0xbf;
    if (byte(1) < low || byte(1) > high)
        return {invalid_utf8, 1};
    char32_t code_point = (lead & (0x7f >> length)) << 6 | (byte(1) & 0x3f);
    for (std::size_t i = 2; i < length; ++i) {
        if ((byte(i) & 0xc0) != 0x80)
            return {invalid_utf8, i};
        code_point = code_point << 6 | (byte(i) & 0x3f);
    }
    return {code_point, length};
}

char* put_utf8(char* out, char32_t code_point) {
    if (code_point < 0x80) {
        *out++ = static_cast<char>(code_point);
    } else if (code_point < 0x800) {
        *out++ = static_cast<char>(0xC0 | code_point >> 6);
        *out++ = static_cast<char>(0x80 | (code_point & 0x3F));
    } else if (code_point < 0x10000) {
        *out++ = static_cast<char>(0xE0 | code_point >> 12);
        *out++ = static_cast<char>(0x80 | (code_point >> 6 & 0x3F));
        *out++ = static_cast<char>(0x80 | (code_point & 0x3F));
    } else {
        *out++ = static_cast<char>(0xF0 | code_point >> 18);
        *out++ = static_cast<char>(0x80 | (code_point >> 12 & 0x3F));
        *out++ = static_cast<char>(0x80 | (code_point >> 6 & 0x3F));
        *out++ = static_cast<char>(0x80 | (code_point & 0x3F));
    }
    return out;
}

} // namespace velith
