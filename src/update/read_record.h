#pragma once

#include "utils/files.h"
#include "utils/json.h"

namespace velith::update {

// Reads a record from a JSON file. Nothing when the file is missing or holds no such record.
template <class Record>
std::optional<Record> read_record(const std::filesystem::path& path) {
    const auto text = read_file(path);
    if (!text)
        return std::nullopt;
    auto record = json::read<Record>(*text);
    return record ? std::optional(*std::move(record)) : std::nullopt;
}

} // namespace velith::update
