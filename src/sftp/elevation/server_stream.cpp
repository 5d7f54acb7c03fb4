#include "sftp/elevation/server_stream.h"

#include <algorithm>

namespace velith::sftp::elevation {

// What the pump has taken from the channel and the client hasn't read yet. One thread does both.
class ServerCommand::Output : public Stream {
  public:
    bool is_waiting() const { return at_ == bytes_.size() && !has_ended_; }

    Result<std::size_t, std::string> read(std::span<std::uint8_t> buffer, std::stop_token) override {
        const auto size = std::min(buffer.size(), bytes_.size() - at_);
        std::copy_n(bytes_.begin() + at_, size, buffer.begin());
        at_ += size;
        if (at_ == bytes_.size()) {
            bytes_.clear();
            at_ = 0;
        }
        return size;
    }

    Result<void, std::string> write_all(ByteView bytes, std::stop_token) override {
        // Only a command that prints a lot before it has asked for its password can fill this.
        if (bytes_.size() > most_unread)
            return Fail(std::string("Nobody reads the output"));
        bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
        return {};
    }

    Result<void, std::string> end_writing() override {
        close();
        return {};
    }

    void close() override { has_ended_ = true; }

  private:
    static constexpr std::size_t most_unread = 256 * 1024;

    Bytes bytes_;
    std::size_t at_ = 0;
    bool has_ended_ = false;
};

class ServerCommand::ClientEnd : public Stream {
  public:
    explicit ClientEnd(std::shared_ptr<ServerCommand> command) : command_(std::move(command)) {}

    Result<std::size_t, std::string> read(std::span<std::uint8_t> buffer, std::stop_token stop) override {
        auto& output = *command_->output_;
        while (output.is_waiting() && command_->pump_.step(stop)) {
        }
        if (stop.stop_requested())
            return Fail(std::string("Cancelled"));
        return output.read(buffer, stop);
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

ServerCommand::ServerCommand(std::unique_ptr<ssh::Channel> channel, std::optional<std::string> prompt_marker,
                             std::optional<SecureString> password)
    : channel_(std::move(channel)), output_(std::make_shared<Output>()), pipe_(output_),
      pump_(*channel_, pipe_, std::move(prompt_marker), std::move(password)) {}

std::unique_ptr<Stream> ServerCommand::stream_of(std::shared_ptr<ServerCommand> command) {
    return std::make_unique<ClientEnd>(std::move(command));
}

} // namespace velith::sftp::elevation
