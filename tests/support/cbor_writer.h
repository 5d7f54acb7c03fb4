/*
 * Builds CBOR from the inside out: each function returns finished bytes, which array and map join
 * behind a head with their count.
 */
#pragma once

#include "ssh_keys/wire.h"

#include <utility>

// CBOR as security keys write it. Members of maps stand in the order in which they are given.
namespace velith::support::cbor {

inline Bytes joined(std::initializer_list<Bytes> parts) {
    Bytes all;
    for (const auto& part : parts)
        ssh::wire::put(all, part);
    return all;
}

// Numbers below 24 fit into the first byte, larger ones follow in one or two bytes, so 65535 is
// the limit. head(2, 48) gives 0x58 0x30.
inline Bytes head(int major_type, std::size_t number) {
    const auto byte = [](std::size_t value) { return static_cast<std::uint8_t>(value); };
    if (number < 24)
        return {byte(major_type << 5 | number)};
    if (number < 256)
        return {byte(major_type << 5 | 24), byte(number)};
    return {byte(major_type << 5 | 25), byte(number >> 8), byte(number)};
}

inline Bytes integer(int number) {
    // Negative numbers are stored as their distance from -1: -25 becomes 24, written 0x38 0x18.
    return number < 0 ? head(1, -1 - number) : head(0, number);
}

inline Bytes bytes(ByteView content, int major_type = 2) {
    return joined({head(major_type, content.size()), {content.begin(), content.end()}});
}

inline Bytes text(std::string_view content) {
    return bytes(as_bytes(content), 3);
}

inline Bytes boolean(bool value) {
    return head(7, value ? 21 : 20);
}

inline Bytes array(std::initializer_list<Bytes> items) {
    return joined({head(4, items.size()), joined(items)});
}

// Key, value, key, value.
inline Bytes map(std::initializer_list<Bytes> items) {
    // The head counts pairs, so four items give 2.
    return joined({head(5, items.size() / 2), joined(items)});
}

} // namespace velith::support::cbor
