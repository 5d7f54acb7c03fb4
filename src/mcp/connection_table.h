#pragma once

#include "utils/descriptor.h"
#include "utils/guarded.h"

#include <atomic>
#include <list>

namespace velith::mcp {

// The open connections of a server. Every user of this computer can connect, and without a limit could use up
// the threads and descriptors of the whole program.
class ConnectionTable {
  public:
    struct Entry {
        Descriptor socket;
        std::atomic<bool> is_busy = false; // with a request that was admitted
    };

    // The bytes of the bodies that are being read or answered.
    std::atomic<std::size_t> held_bodies = 0;

    explicit ConnectionTable(std::size_t most) : most_(most) {}

    // When the table is full, this shuts down the oldest connection that isn't busy and waits for its
    // removal: so strangers keep nobody out. When all are busy, the new one is closed and the result is null.
    Entry* add(Descriptor socket, const std::stop_token& stop);
    // Closes the connection.
    void remove(const Entry& entry);

  private:
    const std::size_t most_;
    Watched<std::list<Entry>> entries_{Rank::mcp_connections}; // the oldest first
};

} // namespace velith::mcp
