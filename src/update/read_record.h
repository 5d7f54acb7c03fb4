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

} // namespace velith::update
