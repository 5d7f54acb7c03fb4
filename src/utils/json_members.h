#pragma once

#include "utils/json_value.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Reads JSON without a fixed structure. A value that isn't of the type asked for counts as absent.
namespace velith::json {

template <class Text = std::string>
std::optional<Text> text_of(const Value* value) {
    const auto* text = value ? value->text() : nullptr;
    return text ? std::optional(Text(text->view())) : std::nullopt;
}

// The text under a key. For a secret, call text_member<SecureString>.
template <class Text = std::string>
std::optional<Text> text_member(const Value& object, std::string_view key) {
    return text_of<Text>(object.find(key));
}

// The texts among the elements.
inline std::vector<std::string> texts_of(const Array& elements) {
    std::vector<std::string> texts;
    for (const auto& element : elements)
        if (auto text = text_of(&element))
            texts.push_back(std::move(*text));
    return texts;
}

} // namespace velith::json
