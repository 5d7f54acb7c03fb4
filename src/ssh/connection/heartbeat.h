#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

namespace velith::ssh {

// Tells an idle connection from a dead one: after a time without traffic it asks for a keepalive, and after
// three without an answer the connection counts as lost.
class Heartbeat {
  public:
    using Time = std::chrono::steady_clock::time_point;

    enum class Due { nothing, request, end };

    Heartbeat(std::chrono::milliseconds interval, Time now)
        : interval_(interval), next_(now + interval), last_heard_(now) {}

    Due check(Time now, std::uint64_t received_packets) {
        if (received_packets != received_packets_) {
            received_packets_ = received_packets;
            unanswered_ = 0;
            last_heard_ = now;
            next_ = now + interval_;
        }
        if (now < next_)
            return Due::nothing;
        next_ = now + interval_;
        return unanswered_++ < 3 ? Due::request : Due::end;
    }

    Time next() const { return next_; }

    Time last_heard() const { return last_heard_; }

  private:
    std::chrono::milliseconds interval_;
    Time next_;
    Time last_heard_;
    std::uint64_t received_packets_ = 0;
    int unanswered_ = 0;
};

} // namespace velith::ssh
