/*
 * Callers meet the connection's thread here through one locked ChannelState. Writes, requests and
 * flags are put into it under the lock, then wake_ tells that thread to look. Events come back
 * through the same state, and next() blocks until there is one. read() is built on next() and
 * keeps the unread rest of a piece outside the lock, so the two compete for the same events.
 */
#include "ssh/connection/channel.h"

#include <algorithm>
#include <cstring>

namespace velith::ssh {

Channel::Channel(std::shared_ptr<Watched<ChannelState>> state, std::function<void()> wake)
    : state_(std::move(state)), wake_(std::move(wake)) {}

Channel::~Channel() {
    close();
}

std::optional<ChannelEvent> Channel::next(const std::stop_token& stop,
                                          std::optional<std::chrono::steady_clock::time_point> deadline) {
    auto state = state_->lock();
    // Closing on this side discards events still queued, while after an end from the server they
    // are handed out first.
    state_->wait(state, stop, deadline,
                 [](auto& now) { return !now.events.empty() || now.ended || now.released; });
    if (state->events.empty() || state->released)
        return std::nullopt;
    ChannelEvent event = std::move(state->events.front());
    state->events.pop_front();
    state->queued -= event.bytes.size();
    // While wake_below is 0 this is never true, so a queue that wasn't full causes no needless
    // wake-ups.
    const bool has_room_again = state->queued < state->wake_below;
    state.unlock();
    if (has_room_again)
        wake_();
    return event;
}

Result<std::size_t, std::string> Channel::read(std::span<std::uint8_t> buffer, std::stop_token stop) {
    // The end is remembered in end_, since its event comes only once: later calls again return 0,
    // or the error after a loss.
    while (rest_at_ == rest_.size()) {
        if (end_ == ChannelEvent::Kind::lost)
            return Fail(std::string("The connection to the server was lost"));
        if (end_)
            return 0;
        auto event = next(stop);
        if (!event)
            return Fail(std::string(stop.stop_requested() ? "Cancelled" : "The channel is closed"));
        switch (event->kind) {
        case ChannelEvent::Kind::data:
            rest_ = std::move(event->bytes);
            rest_at_ = 0;
            break;
        case ChannelEvent::Kind::end_of_file:
        case ChannelEvent::Kind::closed:
        case ChannelEvent::Kind::lost: end_ = event->kind; break;
        default: break;
        }
    }
    // With 10 bytes in rest_ and a buffer of 4, three calls give 4, 4 and 2, and the fourth waits
    // for a new event.
    std::size_t size = std::min(buffer.size(), rest_.size() - rest_at_);
    std::memcpy(buffer.data(), rest_.data() + rest_at_, size);
    rest_at_ += size;
    return size;
}

Result<void, std::string> Channel::write_all(std::span<const std::uint8_t> bytes, std::stop_token stop) {
    if (bytes.empty())
        return {};
    // This refers to the caller's bytes without copying them, so the entry must be out of the
    // queue before this returns.
    const auto write = std::make_shared<ChannelState::Write>(bytes);
    auto state = state_->lock();
    if (state->ended || state->released || state->ends_writing)
        return Fail(std::string("The channel is closed"));
    state->writes.push_back(write);
    state.unlock(); // else the connection's thread, once woken, would wait for this lock
    wake_();
    auto is_over = write->is_over.lock();
    const bool done = write->is_over.wait(is_over, stop, {}, [](bool now) { return now; });
    // close() locks the state first and is_over second. Keeping this lock while taking the state's
    // could deadlock with it.
    is_over.unlock();
    state = state_->lock();
    std::erase(state->writes, write);
    // A write that was completely sent counts as done, even if the stop came meanwhile. After a
    // failure, part of the bytes may have gone out.
    if (write->sent == bytes.size())
        return {};
    return Fail(std::string(done ? "The channel is closed" : "Cancelled"));
}

Result<void, std::string> Channel::end_writing() {
    state_->lock()->ends_writing = true;
    wake_();
    return {};
}

void Channel::close() {
    {
        auto state = state_->lock();
        // The destructor closes again, so a second call does nothing.
        if (std::exchange(state->released, true))
            return;
        // Each writer waits on its own is_over, which the notify below doesn't reach.
        for (const auto& write : state->writes)
            write->end();
        state_->notify();
    }
    wake_();
}

Result<void, std::string> Channel::resize(int columns, int rows) {
    return ask({columns, rows});
}

Result<void, std::string> Channel::signal(const std::string& name) {
    return ask({.signal = name});
}

void Channel::signal_at_hangup(const std::string& name) {
    state_->lock()->last_signal = name;
}

// Success means that the request was queued, not that the server agreed.
Result<void, std::string> Channel::ask(ChannelRequest request) {
    {
        auto state = state_->lock();
        if (state->ended || state->released)
            return Fail(std::string("The channel is closed"));
        state->requests.push_back(std::move(request));
    }
    wake_();
    return {};
}

void Channel::receive_window(std::size_t bytes) {
    state_->lock()->receive_window = bytes;
    wake_();
}

} // namespace velith::ssh
