#pragma once

#include "sftp/elevation/command_line.h"

#include <optional>

namespace velith::sftp::elevation {

// The end of a command's error output.
class StderrLog {
  public:
    void append(std::string_view chunk);
    // What it says, short enough for a message and without the prompts of sudo.
    std::string summary(const std::optional<std::string>& prompt_marker = {}) const;

  private:
    std::string tail_;
};

enum class AuthState : std::uint8_t { NoPrompt, PasswordMissing, PromptedAgain };

// What was seen of one command.
struct Observed {
    StderrLog stderr_log;
    std::string kept_output;
    std::optional<std::string> unexpected_output; // in place of a file server's first answer
    std::optional<std::uint32_t> exit_status;     // nothing after a signal
    bool exited = false;
    bool overflowed = false;
    bool is_lost = false; // the connection ended while it ran
    AuthState auth = AuthState::NoPrompt;
};

// Why the tool ended before its program ran.
ElevationError failure(const Observed& observed, const ElevationTool& tool,
                       const std::optional<std::string>& prompt_marker);

} // namespace velith::sftp::elevation
