#include "sftp/elevation/server_stream.h"

namespace velith::sftp::elevation {

class ServerCommand::ClientEnd : public Stream {
  public:
    explicit ClientEnd(std::shared_ptr<ServerCommand> command) : command_(std::move(command)) {}

    Result<std::size_t, std::string> read(std::span<std::uint8_t> buffer, std::stop_token stop) override {
        auto& output = command_->output_;
        while (output.is_waiting() && command_->pump_.step(stop)) {
        }
        if (stop.stop_requested())
            return Fail(std::string("Cancelled"));
        return output.read(buffer);
    }

    Result<void, std::string> write_all(ByteView bytes, std::stop_token stop) override {
        return command_->channel_->write_all(bytes, stop);
    }

    Result<void, std::string> end_writing() override { return command_->channel_->end_writing(); }

    // The server runs as root, so the account that signed in can't stop it by a signal. It ends when its
    // input does.
    void close() override {
        if (!command_->belongs_to_stream_)
            return;
        (void)end_writing();
        command_->channel_->close();
    }

  private:
    std::shared_ptr<ServerCommand> command_;
};

ServerCommand::ServerCommand(std::unique_ptr<ssh::Channel> channel, std::optional<PasswordPrompt> prompt)
    : channel_(std::move(channel)), pump_(*channel_, output_, std::move(prompt)) {}

std::unique_ptr<Stream> ServerCommand::stream_of(std::shared_ptr<ServerCommand> command) {
    return std::make_unique<ClientEnd>(std::move(command));
}

} // namespace velith::sftp::elevation
