#include "utils/free_space.h"

#include <algorithm>
#include <cerrno>
#include <limits>
#include <sys/statvfs.h>

namespace velith {

static std::optional<std::uint64_t> free_bytes(const struct statvfs& disk) {
    // Some folders of other computers are shown without their size. That doesn't mean that they are full.
    if (disk.f_blocks == 0) {
        errno = ENOTSUP;
        return std::nullopt;
    }
    std::uint64_t free = 0;
    const bool is_more_than_counts = __builtin_mul_overflow(disk.f_bavail, disk.f_frsize, &free);
    return is_more_than_counts ? std::numeric_limits<std::uint64_t>::max() : free;
}

std::optional<std::uint64_t> free_space(const std::filesystem::path& path) {
    struct statvfs disk;
    if (::statvfs(path.c_str(), &disk) < 0)
        return std::nullopt;
    return free_bytes(disk);
}

DiskReserve::DiskReserve(std::filesystem::path path) : path_(std::move(path)) {
    const auto [bytes, files] = room();
    least_ = {std::min<std::uint64_t>(bytes / 10, 256 << 20), std::min<std::uint64_t>(files / 10, 10'000)};
}

Result<void, IoError> DiskReserve::check() const {
    const auto [bytes, files] = room();
    if (bytes < least_.bytes || files < least_.files)
        return Fail(IoError{ENOSPC, "It would fill the disk, so it was stopped"});
    return {};
}

// Without limits where the system doesn't tell any. Many file systems don't limit the number of files.
DiskReserve::Room DiskReserve::room() const {
    constexpr auto unlimited = std::numeric_limits<std::uint64_t>::max();
    struct statvfs disk;
    if (::statvfs(path_.c_str(), &disk) < 0)
        return {unlimited, unlimited};
    return {free_bytes(disk).value_or(unlimited), disk.f_files > 0 ? disk.f_favail : unlimited};
}

} // namespace velith
