#pragma once

#include "cache/connection/database.h"

namespace velith::cache {

// Makes an opened cache ready for everybody: its tables, and triggers that no statement on this connection
// gets past. A row never changes its owner, and some rows of the metadata are written by the back end alone.
// Nobody may use a connection before.
Result<void, CacheError> prepare_cache_connection(Database& database);

// The flag that lets the back end through. Where its column reads as NULL, the triggers refuse.
inline constexpr std::string_view writer_flag_table = "backend_writer";

} // namespace velith::cache
