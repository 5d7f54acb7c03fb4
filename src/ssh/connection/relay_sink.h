#pragma once

#include "ssh/connection/sink.h"
#include "utils/descriptor.h"

#include <atomic>
#include <functional>
#include <memory>
#include <stop_token>

namespace velith::ssh {

// Counts the relays of the whole program, for as long as each lives. One whose socket nobody reads holds up
// to 9 MB.
class RelayCount {
  public:
    RelayCount() { ++now_; }

    RelayCount(const RelayCount&) = delete;

    ~RelayCount() { --now_; }

    static std::size_t now() { return now_; }

  private:
    static inline std::atomic<std::size_t> now_ = 0;
};

// Relays between a channel and a socket, without a thread of its own. Each direction ends separately: end of
// file on one side shuts down writing on the other. Closing the channel or stopping the token ends both at
// once. It keeps `use` until the server has ended its side.
class RelaySink : public Sink {
  public:
    RelaySink(Descriptor socket, std::stop_source end, const std::stop_token& stop,
              std::function<void()> wake, std::shared_ptr<const void> use);

    bool has_room(std::size_t late) override;
    void take(ByteView bytes, bool is_error) override;
    void note(ChannelEvent event) override;
    ByteView outgoing(std::size_t most) override;
    void sent(std::size_t size) override;
    bool ends_writing() override;
    bool is_released() override;

    std::size_t receive_window() override { return 4 * 1024 * 1024; }

    void add_polls(std::vector<pollfd>& polls) override;

  private:
    bool has_incoming() const { return incoming_at_ < incoming_.size(); }

    bool has_outgoing() const { return outgoing_at_ < outgoing_size_; }

    std::size_t send_now(ByteView bytes);
    void flush();
    bool is_hung_up() const;

    const RelayCount counted_;
    std::shared_ptr<const void> use_;
    Descriptor socket_;
    Bytes incoming_; // from the server, for the socket
    std::size_t incoming_at_ = 0;
    Bytes outgoing_; // from the socket, for the server
    std::size_t outgoing_at_ = 0;
    std::size_t outgoing_size_ = 0;
    bool socket_ended_ = false;  // nothing more comes from the socket
    bool channel_ended_ = false; // nothing more comes from the server
    bool is_shut_ = false;       // nothing more goes to the socket
    std::stop_source end_;
    std::stop_callback<std::function<void()>> on_stop_;
};

} // namespace velith::ssh
