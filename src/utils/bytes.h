/*
 * Small helpers for raw bytes: views that switch between text and bytes without a copy, and
 * functions that append numbers or hex digits to whatever container has push_back. The views own
 * nothing, so the memory behind them must outlive them and stay in place.
 */
#pragma once

#include <concepts>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace velith {

using Bytes = std::vector<std::uint8_t>;
using ByteView = std::span<const std::uint8_t>;

inline ByteView as_bytes(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

inline std::string_view as_text(ByteView bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// The highest byte first.
template <class Out, std::integral Number>
void append_big_endian(Out& out, Number value) {
    // The number's type decides how many bytes are written: a std::uint16_t of 0x1234 gives 0x12,
    // 0x34, while a plain 1 is an int and gives four. The shift is signed so that the loop can end
    // below zero.
    for (int shift = 8 * (sizeof(Number) - 1); shift >= 0; shift -= 8)
        out.push_back(static_cast<std::uint8_t>(value >> shift));
}

// The lowest byte first.
template <class Out, std::integral Number>
void append_little_endian(Out& out, Number value) {
    for (std::size_t shift = 0; shift < 8 * sizeof(Number); shift += 8)
        out.push_back(static_cast<std::uint8_t>(value >> shift));
}

// Two lower-case digits a byte.
template <class Text>
void append_hex(Text& text, ByteView bytes) {
    for (const std::uint8_t byte : bytes) {
        // The high half comes first: 0xAF gives 10 and 15, so "af".
        text.push_back("0123456789abcdef"[byte >> 4]);
        text.push_back("0123456789abcdef"[byte & 15]);
    }
}

inline std::string to_hex(ByteView bytes) {
    std::string text;
    text.reserve(bytes.size() * 2);
    append_hex(text, bytes);
    return text;
}

} // namespace velith
