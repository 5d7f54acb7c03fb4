#include "sftp/client/path_watch.h"

#include "utils/guarded.h"

#include <filesystem>
#include <unordered_set>

namespace velith::sftp {

namespace {

using Watches = Guarded<std::unordered_set<PathWatch*>>;

Watches& all_watches() {
    static auto* const watches = new Watches(Rank::sftp_client); // threads may outlive the statics
    return *watches;
}

// The normalised path with a slash at its end, so that a folder's path is a prefix of all paths in it.
std::string plain(const std::string& path) {
    return (std::filesystem::path(path) / "").lexically_normal();
}

} // namespace

PathWatch::PathWatch(const std::string& path) : path_(plain(path)) {
    all_watches().lock()->insert(this);
}

PathWatch::~PathWatch() {
    all_watches().lock()->erase(this);
}

PathChange::PathChange(const std::string& path) : path_(plain(path)) {
    tell_watches();
}

PathChange::PathChange(PathChange&& other) noexcept : path_(std::exchange(other.path_, {})) {}

// Tells the watches again, since the server may have given answers while the change was under way.
PathChange::~PathChange() {
    if (!path_.empty())
        tell_watches();
}

void PathChange::tell_watches() const {
    const auto watches = all_watches().lock();
    for (auto* watch : *watches)
        // A relative path may lead anywhere, so it always counts as changed.
        if (watch->path_.starts_with(path_) || !watch->path_.starts_with('/') || !path_.starts_with('/'))
            watch->changed_ = true;
}

} // namespace velith::sftp
