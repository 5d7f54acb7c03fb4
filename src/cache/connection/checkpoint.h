#pragma once

#include "cache/connection/connection.h"

namespace velith::cache {

// Moves all changes from the write-ahead log into the database file and empties the log. SQLite drops a
// damaged or shortened log without a word, which would lose a vault or bring back an old password. Call it
// outside of transactions. A failure is only logged: the changes are committed all the same.
void checkpoint(Database& database);

// Does the same when the program ends, since the database isn't closed then. If somebody still uses the
// database, this waits ten seconds at most.
void checkpoint_at_exit(CacheSlot& slot);

} // namespace velith::cache
