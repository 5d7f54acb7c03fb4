#include "ssh/connection/relay_sink.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/socket.h>

namespace velith::ssh {

namespace {

constexpr std::size_t most_waiting = 1024 * 1024;

bool would_block() {
    return errno == EAGAIN || errno == EWOULDBLOCK || errno == EINTR;
}

} // namespace

RelaySink::RelaySink(Descriptor socket) : socket_(std::move(socket)) {
    fcntl(socket_.get(), F_SETFL, fcntl(socket_.get(), F_GETFL) | O_NONBLOCK);
}

bool RelaySink::take(ByteView bytes, bool is_error) {
    if (is_error || shut_down_)
        return true;
    if (!has_room())
        return false;
    incoming_.insert(incoming_.end(), bytes.begin(), bytes.end());
    flush();
    return true;
}

bool RelaySink::has_room() {
    return incoming_.size() - incoming_at_ < most_waiting;
}

void RelaySink::note(ChannelEvent event) {
    using Kind = ChannelEvent::Kind;
    if (event.kind != Kind::end_of_file && event.kind != Kind::closed && event.kind != Kind::lost)
        return;
    channel_ended_ = true;
    if (event.kind != Kind::end_of_file)
        socket_ended_ = true; // nobody takes what would still come from there
    flush();
}

// The library needs no more than this to keep the line busy, and what lies here can't be taken back.
ByteView RelaySink::outgoing(std::size_t most) {
    if (outgoing_at_ == outgoing_.size() && !socket_ended_) {
        outgoing_.resize(most);
        outgoing_at_ = 0;
        ssize_t got = recv(socket_.get(), outgoing_.data(), most, 0);
        if (got == 0 || (got < 0 && !would_block()))
            socket_ended_ = true;
        outgoing_.resize(std::max<ssize_t>(got, 0));
    }
    return ByteView(outgoing_).subspan(outgoing_at_);
}

void RelaySink::sent(std::size_t size) {
    outgoing_at_ += size;
}

bool RelaySink::ends_writing() {
    return socket_ended_ && outgoing_at_ == outgoing_.size();
}

bool RelaySink::is_released() {
    flush();
    return shut_down_ && ends_writing();
}

void RelaySink::add_polls(std::vector<pollfd>& polls) {
    short events = 0;
    if (!socket_ended_ && outgoing_at_ == outgoing_.size())
        events |= POLLIN;
    if (incoming_at_ < incoming_.size())
        events |= POLLOUT;
    // Without a wish nothing is added: a hang-up would be reported for ever.
    if (events)
        polls.push_back({socket_.get(), events, 0});
}

void RelaySink::flush() {
    while (incoming_at_ < incoming_.size()) {
        ssize_t put = send(socket_.get(), incoming_.data() + incoming_at_, incoming_.size() - incoming_at_,
                           MSG_NOSIGNAL);
        if (put < 0) {
            if (would_block())
                return;
            fail();
            return;
        }
        incoming_at_ += put;
    }
    incoming_.clear();
    incoming_at_ = 0;
    if (channel_ended_ && !std::exchange(shut_down_, true))
        shutdown(socket_.get(), SHUT_WR);
}

void RelaySink::fail() {
    incoming_.clear();
    incoming_at_ = 0;
    socket_ended_ = channel_ended_ = shut_down_ = true;
}

} // namespace velith::ssh
