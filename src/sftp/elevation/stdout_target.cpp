#include "sftp/elevation/stdout_target.h"

#include "sftp/listing_guard/listing_guard.h"

#include <algorithm>

namespace velith::sftp::elevation {

namespace {

constexpr std::size_t header_size = 5;
constexpr std::size_t most_unread = 256 * 1024;

// Whether the output begins like a file server's first packet, which names its version: with the packet's
// length and type.
bool begins_version_answer(std::string_view header) {
    std::uint32_t length = 0;
    for (const std::uint8_t byte : header.substr(0, 4))
        length = length << 8 | byte;
    return length >= 1 && length <= 262'144 && header[4] == 2;
}

} // namespace

bool Collect::accept(Observed& observed, std::string_view chunk) {
    if (is_ready_)
        return keep(observed, chunk);
    pending_ += chunk;
    const auto at = pending_.find(marker_);
    if (at == std::string::npos) {
        if (pending_.size() >= marker_.size())
            pending_.erase(0, pending_.size() - (marker_.size() - 1));
        return true;
    }
    is_ready_ = true;
    return keep(observed, std::exchange(pending_, {}).substr(at + marker_.size()));
}

bool Collect::keep(Observed& observed, std::string_view bytes) const {
    if (observed.kept_output.size() + bytes.size() > limit_) {
        observed.overflowed = true;
        return false;
    }
    observed.kept_output += bytes;
    return true;
}

bool Pipe::accept(Observed& observed, std::string_view chunk) {
    if (header_.size() < header_size) {
        header_ += chunk.substr(0, header_size - header_.size());
        if (header_.size() == header_size && !begins_version_answer(header_)) {
            observed.unexpected_output = printed_text(chunk);
            close();
            return false;
        }
    }
    // Only a command that prints a lot before it has asked for its password can fill this. The rest is
    // dropped but still accepted: the command's exit status comes behind it.
    if (bytes_.size() > most_unread)
        close();
    if (!is_closed_)
        bytes_ += chunk;
    return true;
}

std::size_t Pipe::read(std::span<std::uint8_t> buffer) {
    const auto size = std::min(buffer.size(), bytes_.size() - at_);
    std::copy_n(bytes_.begin() + at_, size, buffer.begin());
    at_ += size;
    if (at_ == bytes_.size()) {
        bytes_.clear();
        at_ = 0;
    }
    return size;
}

} // namespace velith::sftp::elevation
