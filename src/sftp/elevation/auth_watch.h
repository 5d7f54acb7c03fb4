#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace velith::sftp::elevation {

enum class WatchVerdict : std::uint8_t { Quiet, TypePassword, PasswordMissing, PromptedAgain };

// Looks for the prompt of sudo in a command's error output, however that is cut into chunks.
class AuthWatch {
  public:
    AuthWatch(std::optional<std::string> prompt, bool has_password)
        : prompt_(std::move(prompt)), has_password_(has_password) {}

    WatchVerdict on_stderr(std::string_view chunk);

  private:
    std::optional<std::string> prompt_;
    bool has_password_;
    std::string tail_; // may be the beginning of a prompt
    std::size_t seen_ = 0;
};

} // namespace velith::sftp::elevation
