#pragma once

#include <algorithm>
#include <chrono>
#include <cstddef>

namespace velith::sftp {

// How many bytes of one file may be in flight: enough to fill a connection with high latency, and on a slow
// one so few that other requests aren't queued behind them for long.
class Pace {
  public:
    using Duration = std::chrono::steady_clock::duration;

    static constexpr std::size_t least = 64 * 1024;
    static constexpr std::size_t most = 16 * 1024 * 1024;
    // The limit for a server nearby. More bytes in flight wouldn't be faster there, and sshd copies all data
    // that waits each time a packet arrives.
    static constexpr std::size_t most_nearby = 512 * 1024;
    static constexpr std::chrono::milliseconds tolerated_delay{250};
    static constexpr std::size_t round_size = 4096;

    std::size_t amount() const { return amount_; }

    // The size of one request. At least two fit in flight, so that one is sent while the answer to the other
    // comes back. Some files of the system, such as /proc/self/pagemap, can only be read in whole entries, so
    // the size is a round one.
    std::size_t piece(std::size_t longest) const {
        return std::min(longest, amount_ / 2 / round_size * round_size);
    }

    // Notes that a request was answered. `under_way` is the number of bytes that were in flight when it was
    // sent, its own included: the connection has carried that much in the time it took.
    void note(std::size_t under_way, Duration took, Duration quickest) {
        using Seconds = std::chrono::duration<double>;
        const double room = Seconds(quickest + tolerated_delay) / Seconds(std::max(took, Duration(1)));
        // The amount grows in steps, since many networks let a first burst through faster than the rest.
        const auto fitting = static_cast<std::size_t>(static_cast<double>(under_way) * std::min(room, 4.0));
        // No line carries more than a byte in a nanosecond, so more bytes than the round trip has nanoseconds
        // are of no use.
        const auto useful = std::chrono::nanoseconds(quickest).count();
        amount_ = std::clamp(room < 1 ? std::min(amount_, fitting) : std::max(amount_, fitting), least,
                             std::clamp<std::size_t>(useful, most_nearby, most));
    }

  private:
    std::size_t amount_ = least;
};

} // namespace velith::sftp
