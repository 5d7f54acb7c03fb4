#pragma once

#include "utils/bytes.h"

#include <charconv>
#include <optional>

namespace velith::hex {

// Two digits a byte, in any case. The other way is to_hex.
inline std::optional<Bytes> decode(std::string_view text) {
    if (text.size() % 2 != 0)
        return std::nullopt;
    Bytes bytes(text.size() / 2);
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        const auto* digits = text.data() + 2 * i;
        if (std::from_chars(digits, digits + 2, bytes[i], 16).ptr != digits + 2)
            return std::nullopt;
    }
    return bytes;
}

inline bool is_lower_case(std::string_view text) {
    return text.find_first_not_of("0123456789abcdef") == text.npos;
}

} // namespace velith::hex
