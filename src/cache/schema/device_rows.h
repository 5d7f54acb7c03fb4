#pragma once

#include "cache/connection/database.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// The rows that exist only on this device: no server can give them back when the cache's file is replaced, so
// they are carried from file to file. A group of them is carried whole or not at all.
namespace velith::cache {

inline constexpr std::string_view every_group = "*";

struct CarriedTable {
    std::string table;
    std::string group;
    std::vector<std::string> columns;
    std::vector<SqlRow> rows;
    bool replace = false;     // these rows replace the defaults of a new file
    bool compare_all = false; // ids may clash: only a row with equal columns is the same one
};

struct CarriedDeviceRows {
    std::vector<CarriedTable> tables;
    std::vector<std::pair<std::string, std::int64_t>> counters; // the last ids that tables have given

    void retain_groups(const std::vector<std::string>& groups);
    void drop_accounts(const std::vector<std::string>& accounts);
};

struct CarryOutcome {
    std::vector<std::pair<std::string, CacheError>> failed; // the groups that are not in the file, and why
    std::int64_t restored = 0;                              // rows that are new in the file
};

// False for a group that only another version of the program knows.
bool is_known_group(std::string_view name);

Result<CarriedDeviceRows, CacheError> read_device_rows(Database& database);
// With keep_existing for a cache in use: a row that is there already stays as it is.
Result<CarryOutcome, CacheError> write_device_rows(Database& database, const CarriedDeviceRows& rows,
                                                   bool keep_existing);

// The account's entries that exist only on this device.
Result<std::int64_t, CacheError> count_device_rows(Database& database, std::string_view account);

} // namespace velith::cache
