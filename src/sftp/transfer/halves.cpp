#include "sftp/transfer/halves.h"

#include <algorithm>

namespace velith::sftp {

const Half* Halves::find(const HalfPlace& place) const {
    const auto found = halves_.find(place);
    return found == halves_.end() ? nullptr : &found->second;
}

void Halves::note(const HalfPlace& place, Half half) {
    auto& known = halves_[place];
    // Where a run went on with an earlier one's half, that can still be the longer of the two.
    half.most = std::max(half.most, known.most);
    known = std::move(half);
}

void Halves::forget(const HalfPlace& place) {
    halves_.erase(place);
}

void Halves::note_found(const HalfPlace& place, bool was_there) {
    if (was_there)
        found_files_.insert(place);
    else
        found_files_.erase(place);
}

bool Halves::was_found(const HalfPlace& place) const {
    return found_files_.contains(place);
}

std::optional<std::time_t> Halves::last_empty() const {
    std::optional<std::time_t> last_empty;
    for (const auto& [place, half] : halves_)
        if (half.size == 0 && half.written_path == place.second.path)
            last_empty = std::max(last_empty, std::optional(half.noted));
    return last_empty;
}

std::vector<std::string> Halves::take_hidden(const std::set<End>& wanted) {
    std::vector<std::string> left;
    std::erase_if(halves_, [&](const auto& entry) {
        const auto& [place, half] = entry;
        const auto& destination = place.second;
        if (destination.is_remote || half.written_path == destination.path || wanted.contains(destination))
            return false;
        left.push_back(half.written_path);
        return true;
    });
    return left;
}

} // namespace velith::sftp
