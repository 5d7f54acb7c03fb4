#include "ssh/session/output_credit.h"

namespace velith::ssh {

void OutputCredit::spend(std::size_t bytes) {
    state_.lock()->unacknowledged += bytes;
}

void OutputCredit::clear() {
    state_.lock()->unacknowledged = 0;
}

void OutputCredit::acknowledge(std::uint64_t bytes) {
    auto state = state_.lock();
    state->is_acknowledging = true;
    state->lower(bytes ? bytes : state->unacknowledged);
    state_.notify();
}

bool OutputCredit::wait(const std::stop_token& stop, std::chrono::steady_clock::time_point deadline) {
    auto state = state_.lock();
    return state_.wait(state, stop, deadline,
                       [](auto& now) { return !now.is_acknowledging || now.unacknowledged <= window; });
}

} // namespace velith::ssh
