/*
 * Turns hexadecimal text in tests into bytes.
 */
#pragma once

#include "utils/bytes.h"

#include <stdexcept>

namespace velith::test {

inline Bytes from_hex(std::string_view text) {
    Bytes bytes;
    // Each pair makes one byte: "3f" gives 3 << 4 | 15, or 63. A last single digit is ignored;
    // capital letters throw.
    for (std::size_t i = 0; i + 1 < text.size(); i += 2) {
        const auto digit = [&](char c) {
            const auto value = std::string_view("0123456789abcdef").find(c);
            return value == std::string_view::npos ? throw std::invalid_argument("no hexadecimal digit")
                                                   : value;
        };
        bytes.push_back(static_cast<std::uint8_t>(digit(text[i]) << 4 | digit(text[i + 1])));
    }
    return bytes;
}

} // namespace velith::test
