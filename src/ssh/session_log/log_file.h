#pragma once

#include "ssh/session_log/owner_only.h"
#include "utils/bytes.h"

#include <string>

namespace velith::ssh::session_log {

using owner_only::Strictness;

struct LogLimits {
    std::uint64_t part_size = 50'000'000;
    std::uint64_t least_free = 1024 * 1024 * 1024; // bytes that the disk must have free for a new file
};

// What the user is told of a failure.
std::string describe(const IoError& error);

// The file that a session's output goes to. When it is full, another one follows it.
class LogFile {
  public:
    static Result<LogFile, IoError> create(std::filesystem::path folder, std::string_view stem,
                                           Strictness strictness, const LogLimits& limits);

    LogFile(LogFile&&) = default;
    ~LogFile(); // writes what is left

    const std::filesystem::path& path() const { return path_; }

    bool has_room_for(std::size_t size) const { return size_ == 0 || size_ + size <= limits_.part_size; }

    // Ends this file and begins the next one.
    Result<void, IoError> start_part();
    Result<void, IoError> write(ByteView bytes);
    Result<void, IoError> flush();

  private:
    LogFile() = default;

    // Opens a file under a name that is free, and gives the stem of that name.
    Result<std::string, IoError> begin(const std::string& stem);

    std::filesystem::path folder_;
    std::string first_stem_;
    Strictness strictness_{};
    LogLimits limits_;
    std::filesystem::path path_;
    Descriptor file_;
    std::string buffer_;
    std::uint64_t size_ = 0;
    std::uint32_t part_ = 1;
};

} // namespace velith::ssh::session_log
