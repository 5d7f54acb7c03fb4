#pragma once

#include "cache/connection/database.h"

namespace velith::cache {

// Creates the tables of an opened cache, and the triggers that guard every statement on this connection: a
// row never changes its owner, and some rows of the metadata are written by the back end alone. Call it
// before any other use of the connection.
Result<void, CacheError> prepare_cache_connection(Database& database);

// The table with the flag that lets the back end write. Where its column reads as NULL, the triggers refuse.
inline constexpr std::string_view writer_flag_table = "backend_writer";

} // namespace velith::cache
