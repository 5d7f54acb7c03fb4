#pragma once

#include "sftp/elevation/pump.h"

#include <atomic>

namespace velith::sftp::elevation {

// The command that is to become a file server, shared by whoever starts it and by its client's stream.
class ServerCommand {
  public:
    ServerCommand(std::unique_ptr<ssh::Channel> channel, std::optional<PasswordPrompt> prompt);

    ssh::Channel& channel() { return *channel_; }

    // Only for the code that starts the server, until a client has the stream.
    Pump& pump() { return pump_; }

    // From now on, closing the stream ends the server. Before that the channel stays open, so that the code
    // that starts the server can still read why it didn't start.
    void leave_to_stream() { belongs_to_stream_ = true; }

    // Reading the stream drives the pump. So a slow client holds the server back, without a further thread.
    static std::unique_ptr<Stream> stream_of(std::shared_ptr<ServerCommand> command);

  private:
    class ClientEnd;

    std::unique_ptr<ssh::Channel> channel_;
    Pipe output_;
    Pump pump_;
    std::atomic<bool> belongs_to_stream_ = false;
};

} // namespace velith::sftp::elevation
