#pragma once

#include "utils/result.h"
#include "utils/secret.h"
#include "utils/url.h"

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <variant>

// A WebSocket client (RFC 6455) for text frames. It answers pings and ignores binary frames.
namespace velith::web_socket {

struct Message {
    std::string data;
};

// The code is 1005 for a close frame without one, and 1006 for a stream that ended without a close frame.
struct Closed {
    std::uint16_t code = 0;
    std::string reason;
};

struct Failed {
    std::string message;
};

using Event = std::variant<Message, Closed, Failed>;

class Socket {
  public:
    // To a "ws" or "wss" address. The one timeout covers the name, TCP, TLS and the opening handshake.
    static Result<std::shared_ptr<Socket>, std::string>
    connect(const Url& url, std::chrono::milliseconds timeout, const std::stop_token& stop = {});

    virtual ~Socket() = default;

    // For what the server must get before anything else. Waits until it is written. Call it only before
    // run().
    virtual Result<void, std::string> send_first(WipedString text) = 0;

    // Reads and writes on the calling thread until the socket has ended. Closed or Failed is the last event,
    // unless close() or the token ends it.
    virtual void run(const std::function<void(Event)>& deliver, const std::stop_token& stop = {}) = 0;

    // These two are for any thread and never wait. What was queued is sent in order, then the close frame.
    // False when the socket takes nothing any more.
    virtual bool send(WipedString text) = 0;
    virtual void close() = 0;
};

} // namespace velith::web_socket
