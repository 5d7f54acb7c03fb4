#pragma once

#include "sftp/elevation/command_line.h"

#include <optional>

namespace velith::sftp::elevation {

// A command's error output, with the prompts of sudo in it.
class StderrLog {
  public:
    explicit StderrLog(std::optional<std::string> prompt_marker = {})
        : prompt_marker_(std::move(prompt_marker)) {}

    void append(std::string_view chunk);

    std::size_t prompts() const { return prompts_; }

    // What its end says, short enough for a message and without the prompts.
    std::string summary() const;

  private:
    std::optional<std::string> prompt_marker_;
    std::string tail_;
    std::size_t searched_ = 0; // of the tail, up to the end of the last prompt
    std::size_t prompts_ = 0;
};

// What was seen of one command.
struct Observed {
    StderrLog stderr_log;
    std::string kept_output;
    std::optional<std::string> unexpected_output; // in place of a file server's first answer
    std::optional<std::uint32_t> exit_status;     // nothing after a signal
    bool exited = false;
    bool overflowed = false;
    bool is_lost = false; // the connection ended while it ran
};

// Why the tool ended before its program ran.
ElevationError failure(const Observed& observed, const ElevationTool& tool);

} // namespace velith::sftp::elevation
