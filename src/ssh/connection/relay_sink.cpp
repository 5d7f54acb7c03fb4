#include "ssh/connection/relay_sink.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

namespace velith::ssh {

namespace {

constexpr std::size_t most_waiting = 1024 * 1024;
constexpr std::size_t piece = 64 * 1024;

bool would_block() {
    return errno == EAGAIN || errno == EWOULDBLOCK || errno == EINTR;
}

} // namespace

RelaySink::RelaySink(Descriptor socket, std::stop_source end, const std::stop_token& stop,
                     std::function<void()> wake, std::shared_ptr<const void> use)
    : use_(std::move(use)), socket_(std::move(socket)), end_(end),
      on_stop_(stop, [end, wake = std::move(wake)]() mutable {
          end.request_stop();
          wake();
      }) {
    fcntl(socket_.get(), F_SETFL, fcntl(socket_.get(), F_GETFL) | O_NONBLOCK);
    const int yes = 1;
    setsockopt(socket_.get(), IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
}

bool RelaySink::has_room(std::size_t late) {
    flush();
    return incoming_.size() - incoming_at_ < most_waiting + late;
}

void RelaySink::take(ByteView bytes, bool is_error) {
    if (is_error)
        return;
    if (!has_incoming())
        bytes = bytes.subspan(send_now(bytes));
    if (is_shut_)
        return;
    if (incoming_at_ > incoming_.size() / 2) {
        incoming_.erase(incoming_.begin(), incoming_.begin() + static_cast<std::ptrdiff_t>(incoming_at_));
        incoming_at_ = 0;
    }
    incoming_.insert(incoming_.end(), bytes.begin(), bytes.end());
}

void RelaySink::note(ChannelEvent event) {
    using Kind = ChannelEvent::Kind;
    if (event.kind != Kind::end_of_file && event.kind != Kind::closed && event.kind != Kind::lost)
        return;
    channel_ended_ = true;
    use_.reset();
    if (event.kind != Kind::end_of_file) {
        // The channel is closed, so what still comes from the socket can't be sent to the server.
        socket_ended_ = true;
        outgoing_size_ = outgoing_at_;
    }
    flush();
}

ByteView RelaySink::outgoing(std::size_t most) {
    if (!has_outgoing() && !socket_ended_) {
        outgoing_.resize(piece);
        outgoing_at_ = 0;
        const ssize_t got = recv(socket_.get(), outgoing_.data(), std::min(most, piece), 0);
        if (got == 0 || (got < 0 && !would_block()))
            socket_ended_ = true;
        outgoing_size_ = static_cast<std::size_t>(std::max<ssize_t>(got, 0));
    }
    return ByteView(outgoing_).first(outgoing_size_).subspan(outgoing_at_);
}

void RelaySink::sent(std::size_t size) {
    outgoing_at_ += size;
}

bool RelaySink::ends_writing() {
    return socket_ended_ && !has_outgoing();
}

bool RelaySink::is_released() {
    if (end_.stop_requested())
        return true;
    flush();
    return ends_writing() && (is_shut_ || is_hung_up());
}

void RelaySink::add_polls(std::vector<pollfd>& polls) {
    short events = 0;
    if (!socket_ended_ && !has_outgoing())
        events |= POLLIN;
    if (has_incoming())
        events |= POLLOUT;
    // poll() reports a hang-up again and again, even if no events are asked for. So without events the socket
    // is polled only when a hang-up ends the relay.
    if (events || ends_writing())
        polls.push_back({socket_.get(), events, 0});
}

// Returns how many bytes are done with: sent, or dropped because the program behind the socket has closed it.
// What that program wrote before still goes to the server.
std::size_t RelaySink::send_now(ByteView bytes) {
    std::size_t size = 0;
    while (!is_shut_ && size < bytes.size()) {
        const ssize_t put = send(socket_.get(), bytes.data() + size, bytes.size() - size, MSG_NOSIGNAL);
        if (put < 0 && would_block())
            return size;
        if (put < 0)
            is_shut_ = true;
        else
            size += static_cast<std::size_t>(put);
    }
    return bytes.size();
}

void RelaySink::flush() {
    if (has_incoming())
        incoming_at_ += send_now(ByteView(incoming_).subspan(incoming_at_));
    if (has_incoming())
        return;
    incoming_.clear();
    incoming_at_ = 0;
    if (channel_ended_ && !std::exchange(is_shut_, true))
        shutdown(socket_.get(), SHUT_WR);
}

bool RelaySink::is_hung_up() const {
    pollfd wish{socket_.get(), 0, 0};
    return poll(&wish, 1, 0) > 0;
}

} // namespace velith::ssh
