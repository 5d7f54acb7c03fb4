#pragma once

#include "utils/bytes.h"
#include "utils/guarded.h"
#include "utils/stream.h"

#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>

namespace velith::ssh {

struct ChannelEvent {
    enum class Kind { data, error_data, end_of_file, exit_status, exit_signal, closed, lost };

    Kind kind;
    Bytes bytes;              // data, error_data
    std::uint32_t status = 0; // exit_status
    std::string signal;       // exit_signal: its name without SIG
};

// What a channel asks of the server beside its data: the terminal's new size, or a signal.
struct ChannelRequest {
    int columns = 0;
    int rows = 0;
    std::string signal = {};
};

// What a channel and the connection's thread share.
struct ChannelState {
    struct Write {
        explicit Write(std::span<const std::uint8_t> bytes) : bytes(bytes) {}

        // Wakes only the thread that writes this. If the channel's reader woke too, each typed key would take
        // half as long again until it is back.
        void end() {
            *is_over.lock() = true;
            is_over.notify();
        }

        std::span<const std::uint8_t> bytes;
        std::size_t sent = 0;
        Watched<bool> is_over{Rank::tasks}; // all was sent, or nothing more can be
    };

    std::deque<ChannelEvent> events;
    std::size_t queued = 0;     // bytes in events
    std::size_t wake_below = 0; // set while the queue is full: below this it has room again
    std::deque<std::shared_ptr<Write>> writes;
    std::deque<ChannelRequest> requests;
    std::string last_signal; // goes out when this side ends the connection
    bool ends_writing = false;
    bool released = false; // nobody reads or writes any more
    bool ended = false;    // the last event was queued, and nothing can be written any more
    std::size_t receive_window = 0;
};

// One channel of a connection, usable from any thread: the events arrive in the order in which the server
// sent them, and while nobody takes them the server is held back.
class Channel : public Stream {
  public:
    Channel(std::shared_ptr<Watched<ChannelState>> state, std::function<void()> wake);
    Channel(const Channel&) = delete;
    ~Channel() override; // closes it on the server, in the background

    // Nothing when the token was asked to stop, the deadline passed or the channel was closed on this side.
    // After closed or lost comes nothing more.
    std::optional<ChannelEvent> next(const std::stop_token& stop = {},
                                     std::optional<std::chrono::steady_clock::time_point> deadline = {});

    // The output alone: whoever needs error output and status uses next().
    Result<std::size_t, std::string> read(std::span<std::uint8_t> buffer, std::stop_token stop = {}) override;
    // Returns when the last byte went into the channel. What several threads write at once isn't mixed.
    Result<void, std::string> write_all(std::span<const std::uint8_t> bytes,
                                        std::stop_token stop = {}) override;
    Result<void, std::string> end_writing() override;
    void close() override;

    Result<void, std::string> resize(int columns, int rows);
    // Sends a signal, named without SIG.
    Result<void, std::string> signal(const std::string& name);
    // For a command that mustn't outlive the connection: a server lets it go on when this side hangs up.
    void signal_at_hangup(const std::string& name);

    // How much the server may send ahead: connections with high latency need megabytes. Use more than 4 MiB
    // only for data that is requested piece by piece, since sshd gets very slow when it has to buffer more.
    void receive_window(std::size_t bytes);

  private:
    Result<void, std::string> ask(ChannelRequest request);

    std::shared_ptr<Watched<ChannelState>> state_;
    std::function<void()> wake_;
    // Used by read() only.
    Bytes rest_; // the last piece of output, which is given out from rest_at_ on
    std::size_t rest_at_ = 0;
    std::optional<ChannelEvent::Kind> end_;
};

} // namespace velith::ssh
