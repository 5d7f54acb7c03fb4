#include "ssh/connection/queue_sink.h"

#include <algorithm>

namespace velith::ssh {

namespace {

constexpr std::size_t most_queued = 256 * 1024;
constexpr std::size_t piece = 32 * 1024;

} // namespace

bool QueueSink::has_room(std::size_t late) {
    auto state = state_->lock();
    // A reader that has set a large receive window takes data quickly, so more may be queued for it.
    const auto most = std::max(most_queued, state->receive_window / 4);
    // A full queue has room again once half of it was taken: otherwise every piece would wake both threads.
    const bool is_full = state->queued >= late + (state->wake_below ? most / 2 : most);
    state->wake_below = is_full && !state->released ? late + most / 2 : 0;
    return !state->wake_below;
}

void QueueSink::take(ByteView bytes, bool is_error) {
    auto state = state_->lock();
    if (state->released)
        return; // nobody will ever look at it
    state->queued += bytes.size();
    auto kind = is_error ? ChannelEvent::Kind::error_data : ChannelEvent::Kind::data;
    for (std::size_t at = 0; at < bytes.size(); at += piece) {
        auto part = bytes.subspan(at, std::min(piece, bytes.size() - at));
        state->events.push_back({kind, Bytes(part.begin(), part.end()), 0, {}});
    }
    state.unlock(); // else the reader, once woken, would wait for this lock
    state_->notify();
}

void QueueSink::note(ChannelEvent event) {
    auto state = state_->lock();
    if (event.kind == ChannelEvent::Kind::closed || event.kind == ChannelEvent::Kind::lost) {
        state->ended = true;
        for (const auto& write : state->writes)
            write->end();
    }
    state->events.push_back(std::move(event));
    state_->notify();
}

ByteView QueueSink::outgoing(std::size_t most) {
    if (slice_at_ == slice_.size()) {
        slice_.clear();
        slice_at_ = 0;
        auto state = state_->lock();
        if (!state->writes.empty()) {
            writing_ = state->writes.front();
            auto left = writing_->bytes.subspan(writing_->sent);
            slice_.assign(left.begin(), left.begin() + std::min(most, left.size()));
        }
    }
    return ByteView(slice_).subspan(slice_at_);
}

void QueueSink::sent(std::size_t size) {
    slice_at_ += size;
    auto state = state_->lock();
    writing_->sent += size;
    if (writing_->sent < writing_->bytes.size())
        return;
    std::erase(state->writes, writing_);
    state.unlock();
    writing_->end();
}

bool QueueSink::ends_writing() {
    auto state = state_->lock();
    return state->ends_writing && state->writes.empty() && slice_at_ == slice_.size();
}

bool QueueSink::is_released() {
    auto state = state_->lock();
    // A signal that was asked for before the close still goes out.
    return (state->released && state->requests.empty()) || state->ended;
}

std::optional<ChannelRequest> QueueSink::next_request() {
    auto state = state_->lock();
    if (state->requests.empty())
        return std::nullopt;
    auto request = std::move(state->requests.front());
    state->requests.pop_front();
    return request;
}

std::string QueueSink::last_signal() {
    return state_->lock()->last_signal;
}

std::size_t QueueSink::receive_window() {
    return state_->lock()->receive_window;
}

} // namespace velith::ssh
