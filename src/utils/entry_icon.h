#pragma once

#include "utils/json_value.h"
#include "utils/text.h"

#include <algorithm>
#include <optional>
#include <string>

namespace velith::vault {

// The id of a record's icon, such as "disk:ssd". Nothing when the value is no such id: it may come from
// anywhere.
inline std::optional<std::string> icon_id(const json::Value& value) {
    const auto is_allowed = [](char c) {
        return (c >= 'a' && c <= 'z') || text::is_digit(c) || std::string_view(":._-").contains(c);
    };
    const auto* id = value.text();
    if (!id || id->empty() || id->size() > 64 || !std::ranges::all_of(*id, is_allowed))
        return std::nullopt;
    return id->reveal();
}

} // namespace velith::vault
