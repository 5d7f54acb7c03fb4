#pragma once

#include <algorithm>
#include <chrono>
#include <cstddef>

namespace velith::sftp {

// How many bytes of one file may be under way: enough to fill a long line, and on a slow one so few that
// whatever else is asked meanwhile doesn't stand behind them for long.
class Pace {
  public:
    using Duration = std::chrono::steady_clock::duration;

    static constexpr std::size_t least = 64 * 1024;
    static constexpr std::size_t most = 16 * 1024 * 1024;
    static constexpr std::chrono::milliseconds tolerated_delay{250};

    std::size_t amount() const { return amount_; }

    // At least two pieces fit, so that the line has one while the answer to the other comes back.
    std::size_t piece(std::size_t longest) const { return std::min(longest, amount_ / 2); }

    // A piece was answered. `under_way` is what was unanswered when it was asked for, itself included: the
    // line has carried that much in the time it took.
    void note(std::size_t under_way, Duration took, Duration quickest) {
        using Seconds = std::chrono::duration<double>;
        const double room = Seconds(quickest + tolerated_delay) / Seconds(std::max(took, Duration(1)));
        // In steps: many lines let a first burst through faster than what follows it.
        const auto fitting = static_cast<std::size_t>(static_cast<double>(under_way) * std::min(room, 4.0));
        amount_ = std::clamp(room < 1 ? std::min(amount_, fitting) : std::max(amount_, fitting), least, most);
    }

  private:
    std::size_t amount_ = least;
};

} // namespace velith::sftp
