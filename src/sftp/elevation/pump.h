#pragma once

#include "sftp/elevation/stdout_target.h"
#include "ssh/connection/connection.h"

namespace velith::sftp::elevation {

// Starts the command line, with messages that don't depend on the account's language. When the server
// refuses a channel, `wait_for_room` says whether to ask again.
Result<std::unique_ptr<ssh::Channel>, ElevationError>
open_exec(ssh::SshConnection& connection, const std::string& command_line,
          const std::function<bool()>& wait_for_room = {});

// The only reader of a command's channel. It has no thread of its own: it reads while it is called, and only
// one thread may call it at a time.
class Pump {
  public:
    // Answers the prompt, but only once.
    Pump(ssh::Channel& channel, StdoutTarget& target, std::optional<PasswordPrompt> prompt = {});

    // Takes the channel's next message. False when there was none to take: the pump has ended, or the token
    // was asked to stop.
    bool step(const std::stop_token& stop);
    // Steps until the pump has ended or the token is asked to stop.
    void run(const std::stop_token& stop);

    // True once the channel is closed, or the pump has given the command up, as after unexpected output.
    bool has_ended() const { return has_ended_; }

    bool is_password_sent() const { return is_password_sent_; }

    const Observed& observed() const { return observed_; }

  private:
    // Each returns false when the pump should end.
    bool take(const ssh::ChannelEvent& event, const std::stop_token& stop);
    bool take_stderr(std::string_view chunk, const std::stop_token& stop);
    bool write_password(const std::stop_token& stop);

    ssh::Channel& channel_;
    StdoutTarget& target_;
    std::optional<PasswordPrompt> prompt_; // nothing once it is answered
    Observed observed_;
    bool is_password_sent_ = false;
    bool has_ended_ = false;
};

// Interrupts the command unless it has exited, and closes its channel.
void abandon(ssh::Channel& channel, const Observed& observed);

} // namespace velith::sftp::elevation
