#pragma once

#include <cstdint>
#include <sys/stat.h>

namespace velith::sftp {

// New permissions for a file, as chmod has them.
struct ModeChange {
    static constexpr std::uint32_t special = S_ISUID | S_ISGID | S_ISVTX;

    // Sets the bits of `mode`, but for those in `kept`: these stay as the file has them.
    ModeChange(std::uint32_t mode, std::uint32_t kept = special)
        : bits(mode & ~kept & 07777), kept(kept & 07777) {}

    std::uint32_t applied_to(std::uint32_t present) const { return bits | (present & kept); }

    std::uint32_t bits;
    std::uint32_t kept;
};

} // namespace velith::sftp
