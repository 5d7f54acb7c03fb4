#pragma once

#include <charconv>
#include <optional>
#include <string_view>

namespace velith::text {

// The whole text as a decimal number. Only a signed type takes a minus sign.
template <class Number>
std::optional<Number> read_number(std::string_view text) {
    Number number = 0;
    const auto* const end = text.data() + text.size();
    const auto [at, fault] = std::from_chars(text.data(), end, number);
    return fault == std::errc() && at == end ? std::optional(number) : std::nullopt;
}

// Like read_number, but a plus sign may come first.
template <class Number>
std::optional<Number> read_number_after_plus(std::string_view text) {
    return read_number<Number>(text.substr(text.starts_with('+') && !text.starts_with("+-")));
}

} // namespace velith::text
