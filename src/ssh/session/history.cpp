#include "ssh/session/history.h"

namespace velith::ssh {

namespace {

// Each step of a progress bar comes by itself. Together they take little more memory than their text.
constexpr std::size_t chunk_size = 16 * 1024;

} // namespace

void TerminalHistory::push(Bytes output) {
    size_ += output.size();
    if (!chunks_.empty() && sizes_.back() == terminal_ &&
        chunks_.back().size() + output.size() <= chunk_size) {
        chunks_.back().insert(chunks_.back().end(), output.begin(), output.end());
    } else {
        chunks_.push_back(std::move(output));
        sizes_.push_back(terminal_);
    }
    while (chunks_.size() > 1 && size_ > most_bytes) {
        modes_.read(as_text(chunks_.front()));
        size_ -= chunks_.front().size();
        chunks_.pop_front();
        sizes_.pop_front();
    }
}

void TerminalHistory::clear() {
    const auto terminal = terminal_;
    *this = {};
    terminal_ = terminal;
}

std::vector<Bytes> TerminalHistory::chunks() const {
    std::vector<Bytes> chunks(chunks_.begin(), chunks_.end());
    if (const auto modes = modes_.text(); !modes.empty())
        chunks.insert(chunks.begin(), Bytes(modes.begin(), modes.end()));
    return chunks;
}

std::vector<TerminalSize> TerminalHistory::sizes() const {
    std::vector<TerminalSize> sizes(sizes_.begin(), sizes_.end());
    if (!modes_.text().empty())
        sizes.insert(sizes.begin(), sizes.front());
    return sizes;
}

} // namespace velith::ssh
