#include "ssh/session/history.h"

namespace velith::ssh {

void TerminalHistory::push(Bytes chunk) {
    size_ += chunk.size();
    chunks_.push_back(std::move(chunk));
    while (chunks_.size() > 1 && (size_ > most_bytes || chunks_.size() > most_chunks)) {
        size_ -= chunks_.front().size();
        chunks_.pop_front();
    }
}

void TerminalHistory::clear() {
    chunks_.clear();
    size_ = 0;
}

} // namespace velith::ssh
