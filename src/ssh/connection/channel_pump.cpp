#include "ssh/connection/channel_pump.h"

#include <algorithm>

namespace velith::ssh {

namespace {

constexpr std::size_t piece = 64 * 1024;
// How much more than its window a server may send.
constexpr std::size_t slack = 4 * 1024 * 1024;
// Since its version 0.11 the library has a window of 2 MiB, and opens it again each time that at least half
// was read. If more than half were read at once, the rest wouldn't be another half: the server would get to
// send only half as much in each round trip.
constexpr std::size_t half_window = 1024 * 1024;

ChannelPump& self(void* pump) {
    return *static_cast<ChannelPump*>(pump);
}

} // namespace

// The functions that the library calls.
struct ChannelPump::Callbacks {
    static int data(ssh_session, ssh_channel, void* bytes, std::uint32_t size, int is_error, void* pump) {
        return self(pump).take({static_cast<const std::uint8_t*>(bytes), size}, is_error != 0);
    }

    static void end_of_file(ssh_session, ssh_channel, void* pump) {
        self(pump).note({.kind = ChannelEvent::Kind::end_of_file});
    }

    static void close(ssh_session, ssh_channel, void* pump) {
        self(pump).note({.kind = ChannelEvent::Kind::closed});
    }

    static void exit_status(ssh_session, ssh_channel, int status, void* pump) {
        self(pump).note(
            {.kind = ChannelEvent::Kind::exit_status, .status = static_cast<std::uint32_t>(status)});
    }

    static void exit_signal(ssh_session, ssh_channel, const char* name, int, const char*, const char*,
                            void* pump) {
        self(pump).note({.kind = ChannelEvent::Kind::exit_signal, .signal = name ? name : ""});
    }
};

ChannelPump::ChannelPump(ssh_session session, FloodGuard& flood_guard, std::unique_ptr<Sink> sink)
    : flood_guard_(flood_guard), sink_(std::move(sink)), channel_(ssh_channel_new(session)) {
    ssh_callbacks_init(&callbacks_);
    callbacks_.userdata = this;
    callbacks_.channel_data_function = Callbacks::data;
    callbacks_.channel_eof_function = Callbacks::end_of_file;
    callbacks_.channel_close_function = Callbacks::close;
    callbacks_.channel_exit_status_function = Callbacks::exit_status;
    callbacks_.channel_exit_signal_function = Callbacks::exit_signal;
    ssh_set_channel_callbacks(channel_, &callbacks_);
}

ChannelPump::~ChannelPump() {
    ssh_remove_channel_callbacks(channel_, &callbacks_);
    if (!is_closed_ && ssh_channel_is_open(channel_)) {
        flood_guard_.close(channel_);
        return;
    }
    // While the socket is full, the first call sends no more than the end of file. Freeing is the second.
    if (is_closed_)
        ssh_channel_close(channel_);
    ssh_channel_free(channel_);
}

bool ChannelPump::read() {
    if (is_closed_)
        return false;
    const auto late = left_[0] + left_[1];
    if (late == 0)
        raise_window();
    if (late == 0 || !sink_->has_room(late))
        return false;
    // All at once, since the library may open the server's whole window after each read, however much still
    // lies there.
    for (const bool is_error : {false, true})
        drop(left_[is_error], is_error);
    return true;
}

std::size_t ChannelPump::write(std::size_t most) {
    while (const auto request = sink_->next_request()) {
        if (request->signal.empty())
            ssh_channel_change_pty_size(channel_, request->columns, request->rows);
        else
            ssh_channel_request_send_signal(channel_, request->signal.c_str());
    }
    std::size_t sent = 0;
    while (sent < most && !has_ended_writing_) {
        const auto bytes = sink_->outgoing(std::min(most - sent, piece));
        if (bytes.empty())
            break;
        // The library may take less than asked, and takes nothing at all while new keys are exchanged.
        const int taken = ssh_channel_write(channel_, bytes.data(), static_cast<std::uint32_t>(bytes.size()));
        if (taken <= 0)
            return sent;
        sink_->sent(static_cast<std::size_t>(taken));
        sent += static_cast<std::size_t>(taken);
    }
    if (!has_ended_writing_ && sink_->ends_writing()) {
        ssh_channel_send_eof(channel_);
        has_ended_writing_ = true;
    }
    return sent;
}

void ChannelPump::end(ChannelEvent::Kind how) {
    if (is_closed_)
        return;
    if (const auto signal = sink_->last_signal(); how == ChannelEvent::Kind::closed && !signal.empty())
        ssh_channel_request_send_signal(channel_, signal.c_str());
    note({.kind = how});
}

// The sink gets everything at once: the bytes are there only until this returns, and once the connection is
// lost they can't be read any more. What holds a server back is that the library still has them unread. Then
// it offers them again with later data.
int ChannelPump::take(ByteView unread, bool is_error) {
    const auto fresh = unread.subspan(left_[is_error]);
    const auto late = left_[0] + left_[1];
    flood_guard_.note_data(late + fresh.size(), 2 * window_ + slack);
    received_ += fresh.size();
    const bool has_room = sink_->has_room(late);
    sink_->take(fresh, is_error);
    const auto taken = has_room ? std::min(unread.size(), half_window - read_) : 0;
    left_[is_error] = unread.size() - taken;
    count_read(taken);
    return static_cast<int>(taken);
}

void ChannelPump::count_read(std::size_t size) {
    read_ += size;
    if (read_ >= half_window)
        read_ = 0;
}

void ChannelPump::note(ChannelEvent event) {
    if (!noted_.insert(event.kind).second)
        return; // each comes once, but a server may repeat it without end
    is_closed_ |= event.kind == ChannelEvent::Kind::closed || event.kind == ChannelEvent::Kind::lost;
    sink_->note(std::move(event));
}

// Reads what the sink has already. Meanwhile the library may call take() with more.
void ChannelPump::drop(std::size_t most, bool is_error) {
    if (most == 0)
        return;
    const auto room = std::make_unique_for_overwrite<std::uint8_t[]>(most);
    const int got =
        ssh_channel_read_timeout(channel_, room.get(), static_cast<std::uint32_t>(most), is_error, 0);
    if (got <= 0)
        return;
    left_[is_error] -= static_cast<std::size_t>(got);
    count_read(static_cast<std::size_t>(got));
}

// The library's default window is too small for connections with high latency. Before its version 0.11,
// reading into a large buffer while there is nothing to read raises the window to the buffer's size.
void ChannelPump::raise_window() {
    const auto window = sink_->receive_window();
    if (window == 0 || (window == window_ && received_ < window / 4))
        return;
    window_ = window;
    received_ = 0;
    drop(window, false);
}

} // namespace velith::ssh
