#pragma once

#include "ssh/connection/flood_guard.h"
#include "ssh/connection/sink.h"

#include <array>
#include <libssh/callbacks.h>
#include <memory>
#include <set>

namespace velith::ssh {

// Moves data between one channel of the protocol library and its sink. Dropping it closes the channel.
class ChannelPump {
  public:
    ChannelPump(ssh_session session, FloodGuard& flood_guard, std::unique_ptr<Sink> sink);
    ChannelPump(const ChannelPump&) = delete;
    ~ChannelPump();

    ssh_channel channel() const { return channel_; }

    Sink& sink() const { return *sink_; }

    // Lets a server go on that was held back, if the sink has room by now. True when it does.
    bool read();
    // Sends at most this much and tells how much it was.
    std::size_t write(std::size_t most);
    // Tells the sink that the connection was lost, or that this side ends it.
    void end(ChannelEvent::Kind how);

  private:
    struct Callbacks;

    int take(ByteView unread, bool is_error);
    void note(ChannelEvent event);
    void drop(std::size_t most, bool is_error);
    void count_read(std::size_t size);
    void raise_window();

    FloodGuard& flood_guard_;
    std::unique_ptr<Sink> sink_;
    ssh_channel channel_;
    ssh_channel_callbacks_struct callbacks_{};
    // Of output and error output: how much the sink has already, but is left in the library.
    std::array<std::size_t, 2> left_{};
    std::size_t read_ = 0; // since the library opened its window again
    std::size_t window_ = 0;
    std::size_t received_ = 0; // since the window was raised
    bool has_ended_writing_ = false;
    bool is_closed_ = false; // by the server, or with the connection
    std::set<ChannelEvent::Kind> noted_;
};

} // namespace velith::ssh
