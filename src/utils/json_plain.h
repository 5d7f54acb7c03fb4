#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>

namespace velith::json {

// How much of the text's beginning is ASCII that JSON writes without an escape. Long texts are mostly Base64
// from end to end, so this goes eight bytes at a time.
inline std::size_t plain_length(std::string_view text) {
    constexpr std::uint64_t each = 0x0101010101010101;
    // The top bit of a byte says that it, or one before it, is less than the limit.
    const auto has_less = [](std::uint64_t values, std::uint8_t limit) {
        return (values - each * limit) & ~values;
    };
    std::size_t length = 0;
    for (; length + 8 <= text.size(); length += 8) {
        std::uint64_t bytes = 0;
        std::memcpy(&bytes, text.data() + length, 8);
        const auto special = bytes | has_less(bytes, 0x20) | has_less(bytes ^ each * '"', 1) |
                             has_less(bytes ^ each * '\\', 1);
        if (special & each * 0x80)
            break;
    }
    const auto is_plain = [](unsigned char c) { return c >= 0x20 && c < 0x80 && c != '"' && c != '\\'; };
    while (length < text.size() && is_plain(text[length]))
        ++length;
    return length;
}

} // namespace velith::json
