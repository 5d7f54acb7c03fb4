#pragma once

#include "ssh/connection/sink.h"

namespace velith::ssh {

// The connection's side of a Channel.
class QueueSink : public Sink {
  public:
    explicit QueueSink(std::shared_ptr<Watched<ChannelState>> state) : state_(std::move(state)) {}

    bool has_room(std::size_t late) override;
    void take(ByteView bytes, bool is_error) override;
    void note(ChannelEvent event) override;
    ByteView outgoing(std::size_t most) override;
    void sent(std::size_t size) override;
    bool ends_writing() override;
    bool is_released() override;
    std::optional<ChannelRequest> next_request() override;
    std::string last_signal() override;
    std::size_t receive_window() override;

  private:
    std::shared_ptr<Watched<ChannelState>> state_;
    // A copy: the writer may give up, and take its bytes away, while the library reads them.
    Bytes slice_;
    std::size_t slice_at_ = 0;
    std::shared_ptr<ChannelState::Write> writing_;
};

} // namespace velith::ssh
