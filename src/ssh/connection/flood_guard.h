#pragma once

#include <array>
#include <cstdint>
#include <libssh/callbacks.h>
#include <map>
#include <vector>

namespace velith::ssh {

// Closes channels, and tells when a server sends without end what nobody takes. The protocol library would
// keep all of it, and so the server could fill the memory.
class FloodGuard {
  public:
    explicit FloodGuard(ssh_session session);
    FloodGuard(const FloodGuard&) = delete;

    // Closes an open channel, and frees it once the server has closed it too. Until then the library keeps
    // what still comes.
    void close(ssh_channel channel);

    bool is_closing(ssh_channel channel) const { return late_data_.contains(channel); }

    // To be called for each packet of a channel's data, with how much of it lies in the library by now, and
    // how much may.
    void note_data(std::size_t unread, std::size_t most) {
        ++data_packets_;
        is_flooded_ |= unread > most;
    }

    // To be called after each exchange with the server.
    void look();

    bool is_flooded() const { return is_flooded_; }

    std::uint64_t received_packets() const { return packets_.in_packets; }

    std::uint64_t sent_packets() const { return packets_.out_packets; }

  private:
    static int take_late_data(ssh_session, ssh_channel channel, void*, std::uint32_t unread, int is_error,
                              void* guard);
    static void forget(ssh_session, ssh_channel channel, void* guard);

    const ssh_session session_;
    ssh_counter_struct bytes_{};
    ssh_counter_struct packets_{};
    std::uint64_t data_packets_ = 0;
    std::uint64_t sent_bytes_ = 0;
    std::uint64_t requests_at_sending_ = 0;
    ssh_channel_callbacks_struct of_closed_{};
    // Of the channels that only the server has yet to close: sizes of output and error output.
    std::map<ssh_channel, std::array<std::size_t, 2>> late_data_;
    std::vector<ssh_channel> closed_; // by both
    bool is_flooded_ = false;
};

} // namespace velith::ssh
