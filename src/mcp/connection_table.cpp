/*
 * Keeps the number of open connections within a limit. When the table is full, add shuts down an
 * idle socket and sleeps until remove has taken an entry out and woken it.
 */
#include "mcp/connection_table.h"

#include <algorithm>
#include <sys/socket.h>

namespace velith::mcp {

ConnectionTable::Entry* ConnectionTable::add(Descriptor socket, const std::stop_token& stop) {
    auto entries = entries_.lock();
    if (entries->size() == most_) {
        const auto idle = std::ranges::find_if(*entries, [](const Entry& one) { return !one.is_busy; });
        if (idle == entries->end())
            return nullptr;
        ::shutdown(idle->socket.get(), SHUT_RDWR);
        if (!entries_.wait(entries, stop, {}, [&](const auto& now) { return now.size() < most_; }))
            return nullptr;
    }
    return &entries->emplace_back(std::move(socket));
}

void ConnectionTable::remove(const Entry& entry) {
    const auto entries = entries_.lock();
    // Compared by address, which stays the same in a list while other entries come and go.
    entries->remove_if([&](const Entry& one) { return &one == &entry; });
    entries_.notify();
}

} // namespace velith::mcp
