#include "utils/free_space.h"

#include <cerrno>
#include <limits>
#include <sys/statvfs.h>

namespace velith {

std::optional<std::uint64_t> free_space(const std::filesystem::path& path) {
    struct statvfs disk;
    if (::statvfs(path.c_str(), &disk) < 0)
        return std::nullopt;
    // Some folders of other computers are shown without their size. That doesn't mean that they are full.
    if (disk.f_blocks == 0) {
        errno = ENOTSUP;
        return std::nullopt;
    }
    std::uint64_t free = 0;
    const bool is_more_than_counts = __builtin_mul_overflow(disk.f_bavail, disk.f_frsize, &free);
    return is_more_than_counts ? std::numeric_limits<std::uint64_t>::max() : free;
}

} // namespace velith
