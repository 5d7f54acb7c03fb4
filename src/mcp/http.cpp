/*
 * Serves HTTP/1.1 on the loopback address, with one task for each connection. serve_http listens,
 * accept_connections enters each socket in the ConnectionTable, and serve_connection calls
 * serve_request until that gives false. Bytes go from the socket into unread_ and on into a
 * RequestParser; the handler judges the head, and the function it returns answers the body.
 * Connected sockets don't block: waiting is done by poll with a deadline. A stop request shuts the
 * sockets down, which wakes whoever waits on them.
 */
#include "mcp/http.h"

#include "mcp/connection_table.h"
#include "mcp/peer.h"
#include "mcp/request_parser.h"
#include "utils/log.h"
#include "utils/text.h"

#include <fmt/format.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

namespace velith::mcp {

namespace {

using namespace std::chrono_literals;
using Time = std::chrono::steady_clock;
using Fault = RequestParser::Fault;

std::string_view reason_of(int status) {
    static const std::map<int, std::string_view> reasons{
        {200, "OK"},
        {202, "Accepted"},
        {204, "No Content"},
        {400, "Bad Request"},
        {401, "Unauthorized"},
        {403, "Forbidden"},
        {404, "Not Found"},
        {405, "Method Not Allowed"},
        {413, "Payload Too Large"},
        {429, "Too Many Requests"},
        {431, "Request Header Fields Too Large"},
        {503, "Service Unavailable"},
    };
    const auto found = reasons.find(status);
    // An unlisted status gets an empty reason, and its answer still goes out.
    return found == reasons.end() ? "" : found->second;
}

// Counts the size of one request's body in the total of all bodies that the server holds.
class BodyShare {
  public:
    explicit BodyShare(std::atomic<std::size_t>& all) : all_(all) {}

    BodyShare(const BodyShare&) = delete;

    // Gives the share back on every way out of serve_request, also when the connection breaks.
    ~BodyShare() { all_ -= size_; }

    // Gives the total of all bodies.
    std::size_t grow_to(std::size_t size) {
        // Adds only the difference: growing from 16 to 48 KiB adds 32. If the size shrank, the
        // unsigned numbers would wrap and the sum would still be right.
        const auto more = size - std::exchange(size_, size);
        return all_ += more;
    }

  private:
    std::atomic<std::size_t>& all_;
    std::size_t size_ = 0;
};

// Borrows the socket from its table entry. It may shut the socket down, but only the entry closes
// it.
class Connection {
  public:
    Connection(ConnectionTable& table, ConnectionTable::Entry& entry, const HttpLimits& limits)
        : socket_(entry.socket.get()), is_busy_(entry.is_busy), held_bodies_(table.held_bodies),
          limits_(limits) {}

    // Other users can have got hold of an agent's key: anybody may listen on the port while velith doesn't.
    bool is_admitted() {
        // refuse gives false, which thus becomes the result.
        return is_from_own_user(socket_) ||
               refuse(Response::plain(403, "velith's agent server answers only programs of its own user."));
    }

    // False when the connection is over.
    bool serve_request(const Handler& handler) {
        // While it waits for a request, the connection may be picked by a full table and shut
        // down.
        is_busy_ = false;
        // The last read may have brought the start of this request along with the end of the one
        // before, and then there is nothing to wait for.
        if (unread_.empty() && !receive(Time::now() + limits_.idle))
            return false;
        RequestParser request(limits_.body);
        // One deadline for the whole head. If each read had its own, a client could hold the
        // connection with a byte now and then.
        const auto head_deadline = Time::now() + limits_.stall;
        while (!request.has_head())
            if (!read_on(request, head_deadline))
                return false;

        const auto& head = request.head();
        const auto answer = handler(head);
        // The handler has turned the head down. If the request is complete, the connection can go
        // on; otherwise the rest of the body would be taken for the next request, so it is closed.
        if (!answer)
            return request.is_done() ? respond(request, answer.error()) : refuse(answer.error());
        is_busy_ = true;
        // Comes before the "100 Continue", which would invite the client to send a body that is
        // too large.
        if (request.announces_too_much())
            return refuse(response_to(Fault::body_too_large));
        if (!request.is_done() &&
            text::equal_ignoring_ascii_case(head.header("Expect").value_or(""), "100-continue") &&
            !send("HTTP/1.1 100 Continue\r\n\r\n"))
            return false;
        // Lives until respond has returned, so that the body still counts while it is being
        // answered.
        BodyShare share(held_bodies_);
        const auto body_deadline = Time::now() + limits_.stall;
        while (!request.is_done()) {
            if (!read_on(request, body_deadline))
                return false;
            if (share.grow_to(request.body().size()) > limits_.bodies)
                return refuse(Response::plain(503, "Too many large requests at once. Try again."));
        }
        return respond(request, (*answer)(request.body()));
    }

  private:
    // Feeds the parser from unread_, and reads from the socket only when that brings it no
    // further. True means that the request is complete or the caller should go on; false means
    // that the connection is over.
    bool read_on(RequestParser& request, Time::time_point deadline) {
        const auto taken = request.put(unread_.view().substr(parsed_));
        if (!taken)
            return refuse(response_to(taken.error()));
        parsed_ += *taken;
        // Say the parser takes 300 of 500 bytes: the next call offers it the other 200. If it
        // takes none of them, the 300 are dropped and new bytes are received behind the 200.
        if (*taken > 0 && !request.is_done())
            return true;
        // What stays is an unfinished part of this request or the start of the next one.
        unread_.erase(0, std::exchange(parsed_, 0));
        return request.is_done() || receive(deadline);
    }

    Response response_to(Fault fault) const {
        if (fault == Fault::body_too_large)
            return Response::plain(
                413, fmt::format("Payload Too Large: request body exceeds {} bytes", limits_.body));
        const int status = fault == Fault::head_too_large ? 431 : 400;
        return Response::plain(status, std::string(reason_of(status)));
    }

    bool respond(const RequestParser& request, const Response& response) {
        const bool stays = request.keeps_alive() && !response.goes_on;
        is_busy_ = false; // lets a full table close this connection if the client doesn't read its answer
        // An answer to HEAD has the same headers, with the length of the body, but not the body
        // itself.
        if (!send(head_of(response, stays) + (request.head().method == "HEAD" ? "" : response.body)))
            return false;
        // Returns only when the stream is over. `stays` is false then, so the connection ends with
        // it.
        if (response.goes_on)
            keep_stream_alive(response.goes_on);
        return stays;
    }

    // Closing with bytes unread resets the connection, and the client may never see the answer.
    bool refuse(const Response& response) {
        send(head_of(response, false) + response.body);
        ::shutdown(socket_, SHUT_WR);
        // Our side has ended, and what the client still sends is read and dropped until it closes
        // too, for two seconds at most.
        for (const auto deadline = Time::now() + 2s; Time::now() < deadline && receive(deadline);)
            unread_.clear();
        return false;
    }

    // A client sends nothing more on an event stream, so a readable socket means that it has gone. A stream
    // doesn't count as busy and makes room for requests: else an agent could keep all others out with
    // streams, even once its key is revoked.
    void keep_stream_alive(const std::function<bool()>& goes_on) {
        is_busy_ = false;
        // Each time keep_alive passes without a sign from the client, goes_on is asked and a line
        // with only ":" is sent. Event streams treat that as a comment, and a failed send shows
        // that the client has gone.
        while (!wait_for(POLLIN, Time::now() + limits_.keep_alive) && goes_on() && send(":\n\n")) {
        }
    }

    static std::string head_of(const Response& response, bool stays) {
        auto head = fmt::format("HTTP/1.1 {} {}\r\n", response.status, reason_of(response.status));
        for (const auto& [name, value] : response.headers)
            head += fmt::format("{}: {}\r\n", name, value);
        // A stream has no length known beforehand and ends when the connection closes. A 204 must
        // not have the header.
        if (!response.goes_on && response.status != 204)
            head += fmt::format("Content-Length: {}\r\n", response.body.size());
        return head + (stays ? "\r\n" : "Connection: close\r\n\r\n");
    }

    bool wait_for(short events, Time::time_point deadline) const {
        for (pollfd poll{socket_, events, 0};;) {
            // Worked out anew after each signal, so that signals can't stretch the wait. Rounded
            // up, since 0.4 ms would otherwise become 0 and end the wait early. A deadline in the
            // past gives 0, because poll takes a negative number for "forever".
            const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Time::now());
            const int ready = ::poll(&poll, 1, static_cast<int>(std::max(left, 0ms).count()));
            // Also true for an error or a hang-up, which the following recv or send then reports.
            if (ready >= 0 || errno != EINTR)
                return ready > 0;
        }
    }

    bool receive(Time::time_point deadline) {
        constexpr std::size_t piece = 16 * 1024;
        if (!wait_for(POLLIN, deadline))
            return false;
        const auto size = unread_.size();
        // Makes room for a whole piece, and is cut below to what has really come.
        unread_.resize(size + piece);
        const auto received = ::recv(socket_, unread_.data() + size, piece, 0);
        // 0 bytes mean that the client has ended its side. EAGAIN and EINTR bring nothing, but the
        // connection is still there.
        const bool is_open = received > 0 || (received < 0 && (errno == EAGAIN || errno == EINTR));
        unread_.resize(size + std::max<ssize_t>(received, 0));
        return is_open;
    }

    bool send(std::string_view bytes) const {
        // One deadline for all the bytes, so a client that reads slowly can't hold the task for
        // long. It is looked at only when the socket takes no more.
        const auto deadline = Time::now() + limits_.stall;
        while (!bytes.empty()) {
            // Without MSG_NOSIGNAL, a client that has gone would raise SIGPIPE, which by default
            // ends the program.
            const auto sent = ::send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
            if (sent >= 0)
                bytes.remove_prefix(sent);
            else if ((errno != EAGAIN && errno != EINTR) || !wait_for(POLLOUT, deadline))
                return false;
        }
        return true;
    }

    int socket_;
    std::atomic<bool>& is_busy_;
    std::atomic<std::size_t>& held_bodies_;
    const HttpLimits& limits_;
    WipedString unread_;
    std::size_t parsed_ = 0; // bytes of unread_ that the parser has taken
};

// Wakes whoever waits on the socket when the token is asked to stop.
auto shut_down_on(const std::stop_token& stop, const Descriptor& socket) {
    // Holds just the descriptor's number, so the callback must be gone before the socket closes:
    // the number could then belong to another file. If the stop was requested earlier, the
    // callback runs at once.
    return std::stop_callback(stop, [fd = socket.get()] { ::shutdown(fd, SHUT_RDWR); });
}

void serve_connection(ConnectionTable& table, ConnectionTable::Entry& entry, const Handler& handler,
                      const HttpLimits& limits, const std::stop_token& stop) {
    // Destroyed when this function returns, before accept_connections' task removes the entry and
    // so closes the socket.
    const auto on_stop = shut_down_on(stop, entry.socket);
    const int yes = 1;
    // Small pieces, such as those of an event stream, go out at once instead of waiting to be
    // joined with later ones.
    setsockopt(entry.socket.get(), IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
    try {
        Connection connection(table, entry, limits);
        if (!connection.is_admitted())
            return;
        while (!stop.stop_requested() && connection.serve_request(handler)) {
        }
    } catch (const std::exception& error) {
        // An exception ends only this connection, and the caller still gets to remove the entry.
        log::error("[Agents] A request failed: {}", error.what());
    }
}

void accept_connections(const Descriptor& listener, const std::shared_ptr<const Handler>& handler,
                        const HttpLimits& limits, const std::stop_token& stop) {
    const auto on_stop = shut_down_on(stop, listener);
    // Shared with the tasks of the connections, which may outlast this loop.
    const auto table = std::make_shared<ConnectionTable>(limits.connections);
    while (!stop.stop_requested()) {
        Descriptor socket(::accept4(listener.get(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
        if (socket) {
            // May wait for room. Null means that there is none or that the server is stopping, and
            // the socket is then closed.
            if (auto* entry = table->add(std::move(socket), stop))
                tasks::spawn([table, entry, handler, limits, stop] {
                    serve_connection(*table, *entry, *handler, limits, stop);
                    table->remove(*entry);
                });
        } else if (errno != EINTR && !stop.stop_requested()) {
            log::warn("[Agents] Could not accept a connection: {}", IoError::last().text);
            // When descriptors have run out, accept would fail again at once and flood the log.
            tasks::wait_for(stop, 100ms);
        }
    }
}

} // namespace

// The first of several headers with this name wins.
std::optional<std::string_view> Head::header(std::string_view name) const {
    for (const auto& [key, value] : headers)
        if (text::equal_ignoring_ascii_case(key, name))
            return value.view();
    return std::nullopt;
}

// Listens before the task starts, so that the caller learns right away if the port is taken.
Result<tasks::Task, IoError> serve_http(std::uint16_t port, Handler handler, const HttpLimits& limits) {
    Descriptor listener(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const int yes = 1;
    const sockaddr_in address{
        .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    // SO_REUSEADDR lets a restarted server bind while old connections still linger in TIME_WAIT.
    if (!listener || setsockopt(listener.get(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes) != 0 ||
        ::bind(listener.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        ::listen(listener.get(), SOMAXCONN) != 0)
        return Fail(IoError::last());
    return tasks::Task(
        [listener = std::move(listener), handler = std::make_shared<const Handler>(std::move(handler)),
         limits](const std::stop_token& stop) { accept_connections(listener, handler, limits, stop); });
}

} // namespace velith::mcp
