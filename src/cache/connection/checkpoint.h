#pragma once

#include "cache/connection/connection.h"

namespace velith::cache {

// Moves all changes from the write-ahead log into the database file and empties the log. SQLite drops a
// damaged or shortened log without a word, which would lose a vault or bring back an old password. Call it
// outside of transactions. A failure is only logged: the changes are committed all the same.
void checkpoint(Database& database);

// For the end of the program, which closes no database. Waits a few seconds at most for other users.
void checkpoint_at_exit(CacheSlot& slot);

} // namespace velith::cache
