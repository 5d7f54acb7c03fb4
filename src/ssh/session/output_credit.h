#pragma once

#include "utils/guarded.h"

#include <atomic>
#include <chrono>
#include <cstdint>

namespace velith::ssh {

// How much of a terminal's output its page has been sent, but hasn't acknowledged as drawn. A host prints
// faster than any page draws, so reading waits for the page, unless that has never acknowledged anything.
// Terminals that print much at the same time share one window: all output goes to the page in one queue,
// where the echo of a key would otherwise wait behind a whole window of each.
class OutputCredit {
  public:
    static constexpr std::uint64_t window = 1024 * 1024;

    OutputCredit() = default;
    OutputCredit(const OutputCredit&) = delete;

    ~OutputCredit() { clear(); }

    // How long the reader waits for a page that has fallen behind.
    std::atomic<std::chrono::milliseconds> timeout{std::chrono::seconds(2)};

    // Call it before the output is sent, since the page may acknowledge it at once.
    void spend(std::size_t bytes);
    // Forgets what was sent. Call it when no page listens: a closed page will never acknowledge its output.
    void clear();
    // From the page. 0 stands for everything until now.
    void acknowledge(std::uint64_t bytes);

    // False when the token was asked to stop or the deadline passed while the page was too far behind.
    bool wait(const std::stop_token& stop, std::chrono::steady_clock::time_point deadline);

  private:
    struct State {
        std::uint64_t unacknowledged = 0;
        bool is_acknowledging = false;
        bool has_share = false;

        // Also takes a share of the window, or gives it back.
        void set(std::uint64_t bytes);
    };

    static std::atomic<std::uint64_t> shares_; // how many terminals have one

    Watched<State> state_{Rank::output_credit};
};

} // namespace velith::ssh
