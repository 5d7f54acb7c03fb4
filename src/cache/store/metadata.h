#pragma once

#include "cache/store/store.h"

// The table cache_metadata, in which features keep small texts of this device under keys of their own.
namespace velith::cache {

// with_store for operation(database, arguments...), which needs none of the device's keys.
template <class Operation, class... Arguments>
auto in_store(DeviceCache& device, Operation operation, const Arguments&... arguments) {
    return with_store(device, [&](Database& database, const CachedDeviceKeys&) {
        return operation(database, arguments...);
    });
}

Result<std::optional<std::string>, SqlError> read_metadata(Database& database, std::string_view key);
Result<void, SqlError> write_metadata(Database& database, std::string_view key, std::string_view value);
// Succeeds also when there is no such row.
Result<void, SqlError> delete_metadata(Database& database, std::string_view key);

// Keys and values, in the order of the keys' bytes.
Result<std::vector<std::tuple<std::string, std::string>>, SqlError>
metadata_with_prefix(Database& database, std::string_view prefix);

} // namespace velith::cache
