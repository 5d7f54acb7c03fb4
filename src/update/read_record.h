#pragma once

#include "utils/files.h"
#include "utils/json.h"

namespace velith::update {

// Nothing when the file is missing or holds anything else.
template <class Record>
std::optional<Record> read_record(const std::filesystem::path& path) {
    const auto text = read_file(path);
    if (!text)
        return std::nullopt;
    auto record = json::read<Record>(*text);
    return record ? std::optional(*std::move(record)) : std::nullopt;
}

// Nothing when there is no such member, or it is no string.
inline std::optional<std::string> text_member(const json::Value& object, std::string_view key) {
    const auto* member = object.find(key);
    return member && member->text() ? std::optional(std::string(*member->text())) : std::nullopt;
}

} // namespace velith::update
