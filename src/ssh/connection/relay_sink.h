#pragma once

#include "ssh/connection/sink.h"
#include "utils/descriptor.h"

namespace velith::ssh {

// Passes everything between a channel and a socket, without a thread of its own. Both directions end on their
// own: the end of one side ends writing on the other.
class RelaySink : public Sink {
  public:
    explicit RelaySink(Descriptor socket);

    bool take(ByteView bytes, bool is_error) override;
    bool has_room() override;
    void note(ChannelEvent event) override;
    ByteView outgoing(std::size_t most) override;
    void sent(std::size_t size) override;
    bool ends_writing() override;
    bool is_released() override;

    std::size_t receive_window() override { return 4 * 1024 * 1024; }

    void add_polls(std::vector<pollfd>& polls) override;

  private:
    void flush();
    void fail();

    Descriptor socket_;
    Bytes incoming_; // from the server, for the socket
    std::size_t incoming_at_ = 0;
    Bytes outgoing_; // from the socket, for the server
    std::size_t outgoing_at_ = 0;
    bool socket_ended_ = false;  // nothing more comes from there
    bool channel_ended_ = false; // nothing more comes from the server
    bool shut_down_ = false;     // the socket was told so
};

} // namespace velith::ssh
