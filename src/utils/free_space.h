#pragma once

#include "error/io_error.h"
#include "utils/result.h"

#include <cstdint>
#include <filesystem>
#include <optional>

namespace velith {

// How many bytes the user may still write on the disk of a path. Without an answer errno tells why.
std::optional<std::uint64_t> free_space(const std::filesystem::path& path);

// Keeps something of unknown size that is being written from filling a disk. Other programs are left
// 256 MiB and 10,000 files, or a tenth of what was free at first, if that is less.
class DiskReserve {
  public:
    explicit DiskReserve(std::filesystem::path path);

    // Fails once less than that is free.
    Result<void, IoError> check() const;

  private:
    struct Room {
        std::uint64_t bytes = 0;
        std::uint64_t files = 0;
    };

    Room room() const;

    std::filesystem::path path_;
    Room least_;
};

} // namespace velith
