/*
 * Counts the bytes that a page has been sent and hasn't acknowledged, and holds the reader back
 * while they exceed the terminal's part of the window. Changes go through State::set(), which
 * keeps shares_ in step with has_share.
 */
#include "ssh/session/output_credit.h"

namespace velith::ssh {

// A terminal with no more than this on its way takes no share. Nearly everything but a flood stays below.
static constexpr std::uint64_t least_shared = 16 * 1024;

std::atomic<std::uint64_t> OutputCredit::shares_ = 0;

void OutputCredit::State::set(std::uint64_t bytes) {
    unacknowledged = bytes;
    const bool wants_share = is_acknowledging && bytes > least_shared;
    if (wants_share != std::exchange(has_share, wants_share))
        wants_share ? ++shares_ : --shares_;
}

void OutputCredit::spend(std::size_t bytes) {
    const auto state = state_.lock();
    state->set(state->unacknowledged + bytes);
}

void OutputCredit::clear() {
    state_.lock()->set(0);
}

void OutputCredit::acknowledge(std::uint64_t bytes) {
    auto state = state_.lock();
    state->is_acknowledging = true;
    // The smaller of the two is subtracted, so acknowledging too much gives 0 instead of wrapping
    // around.
    state->set(bytes ? state->unacknowledged - std::min(bytes, state->unacknowledged) : 0);
    state_.notify();
}

bool OutputCredit::wait(const std::stop_token& stop, std::chrono::steady_clock::time_point deadline) {
    auto state = state_.lock();
    return state_.wait(state, stop, deadline, [](auto& now) {
        // With four shares each terminal may have 256 KiB on its way.
        return !now.is_acknowledging || now.unacknowledged <= window / std::max<std::uint64_t>(shares_, 1);
    });
}

} // namespace velith::ssh
