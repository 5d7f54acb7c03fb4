#include "ssh/connection/flood_guard.h"

#include <string_view>
#include <utility>

namespace velith::ssh {

namespace {

// What may be on its way when channels are closed: the windows of a few.
constexpr std::size_t most_late_data = 64 * 1024 * 1024;
constexpr std::uint64_t most_unanswered = 50'000;

} // namespace

FloodGuard::FloodGuard(ssh_session session) : session_(session) {
    ssh_set_counters(session, &bytes_, &packets_);
    ssh_callbacks_init(&of_closed_);
    of_closed_.userdata = this;
    of_closed_.channel_data_function = take_late_data;
    of_closed_.channel_close_function = forget;
}

void FloodGuard::close(ssh_channel channel) {
    ssh_set_channel_callbacks(channel, &of_closed_);
    late_data_[channel] = {};
    ssh_channel_close(channel);
}

void FloodGuard::look() {
    // While the socket is full the library only begins to close a channel, and wants to be asked again. Each
    // time it may call forget().
    for (const auto& [channel, sizes] : std::map(late_data_))
        ssh_channel_close(channel);
    for (const auto channel : std::exchange(closed_, {}))
        ssh_channel_free(channel);

    // Since its version 0.11 the library drops what a server sends beyond its window, and only says so.
    is_flooded_ |= std::string_view(ssh_get_error(session_)) == "Window exceeded";

    // The library keeps its answers too, as long as the server doesn't read them or doesn't finish an
    // exchange of keys. Meanwhile it sends nothing.
    const auto requests = packets_.in_packets - data_packets_;
    if (sent_bytes_ != bytes_.out_bytes) {
        sent_bytes_ = bytes_.out_bytes;
        requests_at_sending_ = requests;
    }
    is_flooded_ |= requests - requests_at_sending_ > most_unanswered;
}

// Takes none of the data: the library would then tell the server that there is room for more, and some
// servers hang up when they are told so about a channel that is closed.
int FloodGuard::take_late_data(ssh_session, ssh_channel channel, void*, std::uint32_t unread, int is_error,
                               void* guard) {
    auto& self = *static_cast<FloodGuard*>(guard);
    const auto late = self.late_data_.find(channel);
    if (late == self.late_data_.end())
        return 0; // the server goes on after it has closed the channel
    late->second[is_error != 0] = unread;
    std::size_t all = 0;
    for (const auto& [closed, sizes] : self.late_data_)
        all += sizes[0] + sizes[1];
    self.note_data(all, most_late_data);
    return 0;
}

void FloodGuard::forget(ssh_session, ssh_channel channel, void* guard) {
    auto& self = *static_cast<FloodGuard*>(guard);
    if (self.late_data_.erase(channel))
        self.closed_.push_back(channel); // the library still uses it when this returns
}

} // namespace velith::ssh
