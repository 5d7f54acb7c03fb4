#pragma once

#include "utils/secret.h"

#include <array>
#include <optional>
#include <string>
#include <string_view>

namespace velith {

// JSON that is written already and goes out as it is.
struct JsonText {
    WipedString text;
};

namespace json {

// Wrappers and traits that say how a member of a described struct is read and written.

// A member that is left out when absent; std::optional is written as null.
template <class T>
struct Omitted : std::optional<T> {
    using std::optional<T>::optional;

    Omitted(std::optional<T> value) : std::optional<T>(std::move(value)) {}
};

// std::optional's own comparison would take the other side for a value, so two empty ones would differ.
template <class T>
bool operator==(const Omitted<T>& a, const std::optional<T>& b) {
    return static_cast<const std::optional<T>&>(a) == b;
}

template <class T>
bool operator==(const Omitted<T>& a, const Omitted<T>& b) {
    return a == static_cast<const std::optional<T>&>(b);
}

// A list or map that is left out when empty.
template <class T>
struct OmittedWhenEmpty : T {
    using T::T;
};

// A member that may be missing and then has its default, but is never null.
template <class T>
struct Defaulted {
    T value{};

    operator const T&() const { return value; }

    Defaulted& operator=(T other) {
        value = std::move(other);
        return *this;
    }
};

// Specialise to true for a record that refuses members it doesn't know.
template <class Record>
inline constexpr bool refuses_unknown = false;

// A closed set of words:
//   template <> inline constexpr auto json::words<Kind> = std::to_array<json::Word<Kind>>({{Kind::a, "a"},
//   …});
template <class Enum>
struct Word {
    Enum value;
    std::string_view text;
};

template <class Enum>
inline constexpr std::array<Word<Enum>, 0> words{};

template <class Enum>
constexpr std::string_view word_of(Enum value) {
    for (const auto& word : words<Enum>)
        if (word.value == value)
            return word.text;
    return {};
}

// Records told apart by a tag, for a std::variant of them:
//   template <> inline constexpr json::Tags<2> json::tags<Login> = {"Login", "type", {"password", "key"}};
template <std::size_t Count>
struct Tags {
    std::string_view name;
    std::string_view key;
    std::array<std::string_view, Count> words;
};

template <class Variant>
inline constexpr Tags<0> tags{};

// "HostData" for velith::hosts::HostData.
template <class T>
constexpr std::string_view type_name() {
    std::string_view text = __PRETTY_FUNCTION__;
    text = text.substr(text.find("T = ") + 4);
    text = text.substr(0, text.rfind(']'));
    auto colon = text.rfind(':');
    return colon == text.npos ? text : text.substr(colon + 1);
}

} // namespace json
} // namespace velith
