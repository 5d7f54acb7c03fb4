/*
 * Turns bytes into Base64 text and back, in buffers that the caller provides. Both directions use
 * the same constant tables, picked by the alphabet: encoding looks up symbols, decoding looks up
 * values. Decoding is strict about symbols, length, padding and unused bits, so each sequence of
 * bytes has just one accepted text in an alphabet. When it fails, the buffer may already hold some
 * decoded bytes.
 */
#include "utils/base64.h"

#include <array>

namespace velith::base64 {

namespace {

struct Table {
    std::array<char, 64> symbols;
    std::array<std::uint8_t, 256> values; // 64 for what isn't in the alphabet
    bool padded;
};

constexpr Table make_table(char last_but_one, char last, bool padded) {
    Table table{{}, {}, padded};
    std::size_t next = 0;
    // The three ranges fill places 0 to 61 (26 + 26 + 10), which leaves the last two for the
    // symbols that differ between the alphabets.
    for (const auto& [from, to] : {std::pair{'A', 'Z'}, {'a', 'z'}, {'0', '9'}})
        for (char symbol = from; symbol <= to; ++symbol)
            table.symbols[next++] = symbol;
    table.symbols[62] = last_but_one;
    table.symbols[63] = last;
    // Must come before the loop, which then overwrites the 64 valid entries. "=" keeps 64 and so
    // is refused inside the text.
    table.values.fill(64);
    for (std::uint8_t value = 0; value < 64; ++value)
        table.values[static_cast<std::uint8_t>(table.symbols[value])] = value;
    return table;
}

// The order has to match the enumerators of Alphabet, whose values are the indexes.
constexpr Table tables[] = {make_table('+', '/', true), make_table('-', '_', false)};

std::unexpected<CryptoError> fault(std::string description) {
    return Fail(CryptoError::Base64Decode(std::move(description)));
}

std::unexpected<CryptoError> fault(std::string what, std::string_view text, std::size_t offset) {
    return fault(what + " " + std::to_string(static_cast<std::uint8_t>(text[offset])) + ", offset " +
                 std::to_string(offset) + ".");
}

} // namespace

std::size_t encode_into(char* const text, std::span<const std::uint8_t> bytes, Alphabet alphabet) {
    const auto& [symbols, values, padded] = tables[static_cast<std::size_t>(alphabet)];
    char* out = text;
    const auto* in = bytes.data();
    const auto rest = bytes.size() % 3;
    for (const auto* whole = in + (bytes.size() - rest); in != whole; in += 3) {
        const std::uint32_t group = in[0] << 16 | in[1] << 8 | in[2];
        *out++ = symbols[group >> 18];
        *out++ = symbols[group >> 12 & 63];
        *out++ = symbols[group >> 6 & 63];
        *out++ = symbols[group & 63];
    }
    if (rest) {
        // A missing byte counts as zero. The single byte 0xFF gives the values 63 and 48, so
        // "/w==" in the standard alphabet and "_w" in the URL one.
        const std::uint32_t group = in[0] << 16 | (rest == 2 ? in[1] << 8 : 0);
        *out++ = symbols[group >> 18];
        *out++ = symbols[group >> 12 & 63];
        if (rest == 2)
            *out++ = symbols[group >> 6 & 63];
        for (auto missing = rest; padded && missing < 3; ++missing)
            *out++ = '=';
    }
    return out - text;
}

Result<std::size_t, CryptoError> decode_into(std::uint8_t* const bytes, std::string_view text,
                                             Alphabet alphabet) {
    const auto& [symbols, values, padded] = tables[static_cast<std::size_t>(alphabet)];
    auto length = text.size();
    // Takes off two "=" at most. In "A===" the third one stays and is reported as symbol 61 at
    // offset 1.
    while (padded && length > 0 && text.size() - length < 2 && text[length - 1] == '=')
        --length;

    auto* out = bytes;
    std::uint32_t group = 0;
    for (std::size_t i = 0; i < length; ++i) {
        const auto value = values[static_cast<std::uint8_t>(text[i])];
        if (value == 64)
            return fault("Invalid symbol", text, i);
        // The group is never reset: older bits move up and out, and the casts to one byte cut off
        // what is left of them.
        group = group << 6 | value;
        if (i % 4 == 3) {
            *out++ = static_cast<std::uint8_t>(group >> 16);
            *out++ = static_cast<std::uint8_t>(group >> 8);
            *out++ = static_cast<std::uint8_t>(group);
        }
    }

    const auto rest = length % 4;
    // A single symbol left over carries 6 bits, too few for a byte.
    if (rest == 1)
        return fault("Invalid input length: " + std::to_string(text.size()));
    // The padding must fill the last group exactly: "/w=" fails, as two symbols need two "=".
    if (text.size() - length != (padded && rest ? 4 - rest : 0))
        return fault("Invalid padding");
    // Two symbols hold 12 bits for one byte, three hold 18 for two. The spare bits must be zero:
    // "/x==" would otherwise give 0xFF just as "/w==" does.
    const std::uint32_t unused_bits = rest == 2 ? 4 : rest == 3 ? 2 : 0;
    if (group & ((1u << unused_bits) - 1))
        return fault("Invalid last symbol", text, length - 1);
    if (rest == 2)
        *out++ = static_cast<std::uint8_t>(group >> 4);
    if (rest == 3) {
        *out++ = static_cast<std::uint8_t>(group >> 10);
        *out++ = static_cast<std::uint8_t>(group >> 2);
    }
    return out - bytes;
}

} // namespace velith::base64
