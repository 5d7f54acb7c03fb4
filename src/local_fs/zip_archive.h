#pragma once

#include "error/app_error.h"
#include "utils/descriptor.h"
#include "utils/result.h"

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <sys/types.h>
#include <vector>

namespace velith::local_fs {

struct ZipMember {
    std::string name; // UTF-8
    std::uint64_t size = 0;
    std::uint64_t packed_size = 0;
    std::uint64_t offset = 0; // of its header
    std::uint32_t crc = 0;
    std::uint16_t method = 0;
    bool is_encrypted = false;
    std::optional<mode_t> mode;
    std::optional<std::int64_t> modified; // in seconds. Nothing if the archive's writer knew no date
};

// A ZIP archive that is being read. An archive can claim anything, so that each place and length in it is
// checked.
class ZipArchive {
  public:
    static Result<ZipArchive, AppError> open(const std::filesystem::path& path);

    const std::vector<ZipMember>& members() const { return members_; }

    // Hands the member's bytes on until the function gives false, or fails.
    using Take = std::function<Result<bool, AppError>(std::string_view bytes)>;
    Result<void, AppError> unpack(const ZipMember& member, const Take& take);

  private:
    // Valid until the next call. Whoever reads forwards gets most of the bytes from the read before.
    Result<std::string_view, IoError> bytes_at(std::uint64_t at, std::uint64_t size);
    Result<void, AppError> read_members();

    Descriptor file_;
    std::uint64_t size_ = 0;
    std::string block_;
    std::uint64_t block_at_ = 0;
    std::vector<ZipMember> members_;
};

} // namespace velith::local_fs
