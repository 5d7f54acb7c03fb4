#pragma once

#include "ssh/connection/channel.h"
#include "utils/bytes.h"

#include <poll.h>
#include <vector>

namespace velith::ssh {

// Where a channel's data goes and comes from. Only the connection's thread calls it.
class Sink {
  public:
    virtual ~Sink() = default;

    // While this is false the server is held back. What it may still send comes all the same, and doesn't
    // count: that many bytes are `late`.
    virtual bool has_room(std::size_t late) = 0;
    virtual void take(ByteView bytes, bool is_error) = 0;
    // Everything that isn't data, in its order between the data. Nothing comes after closed or lost.
    virtual void note(ChannelEvent event) = 0;

    // The next bytes for the server, at most this many. They come again until sent() has counted them.
    virtual ByteView outgoing(std::size_t most) = 0;
    virtual void sent(std::size_t size) = 0;
    virtual bool ends_writing() = 0; // all was sent and no more will come
    virtual bool is_released() = 0;  // the channel can be closed

    virtual std::optional<ChannelRequest> next_request() { return std::nullopt; }

    // The signal to send when this side ends the connection. Empty for none.
    virtual std::string last_signal() { return {}; }

    // How much the server may send ahead; 0 for the library's default.
    virtual std::size_t receive_window() = 0;

    // The descriptor to wait for, if there is one.
    virtual void add_polls(std::vector<pollfd>&) {}
};

} // namespace velith::ssh
