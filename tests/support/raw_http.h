#pragma once

#include "support/sockets.h"

#include <fmt/format.h>

// HTTP as it goes over the wire, also as no client would send it.
namespace velith::support {

inline void send_all(const Descriptor& socket, std::string_view bytes) {
    for (ssize_t sent;
         !bytes.empty() && (sent = ::send(socket.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL)) > 0;)
        bytes.remove_prefix(sent);
}

// Up to and with that text, or until the other side ends.
inline std::string receive_until(const Descriptor& socket, std::string_view end) {
    std::string text;
    for (char c; !text.ends_with(end) && ::recv(socket.get(), &c, 1, 0) == 1;)
        text += c;
    return text;
}

// The request's line is "POST /mcp"; each header ends with CR LF.
inline std::string http_request(std::string_view line, std::string_view headers, std::string_view body = "") {
    return fmt::format("{} HTTP/1.1\r\n{}Content-Length: {}\r\n\r\n{}", line, headers, body.size(), body);
}

struct RawResponse {
    std::string head;
    std::string body;

    // "404 Not here"
    std::string brief() const { return head.empty() ? "no answer" : head.substr(9, 4) + body; }

    std::string header(const std::string& name) const {
        const auto at = head.find("\r\n" + name + ": ");
        if (at == head.npos)
            return "";
        const auto value = head.substr(at + name.size() + 4);
        return value.substr(0, value.find('\r'));
    }
};

// The body is as long as the head says.
inline RawResponse receive_response(const Descriptor& socket) {
    RawResponse response{receive_until(socket, "\r\n\r\n")};
    response.body.resize(std::stoul("0" + response.header("Content-Length")));
    if (!response.body.empty())
        ::recv(socket.get(), response.body.data(), response.body.size(), MSG_WAITALL);
    return response;
}

inline RawResponse round_trip(int port, std::string_view request) {
    const auto socket = connect_to(port);
    send_all(socket, request);
    return receive_response(socket);
}

} // namespace velith::support
