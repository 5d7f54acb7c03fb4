#pragma once

#include "error/io_error.h"
#include "utils/result.h"
#include "utils/secret.h"
#include "utils/tasks.h"

#include <functional>
#include <string>
#include <vector>

// A small HTTP/1.1 server (RFC 9112) on the loopback address: one thread a connection, one request after the
// other.
namespace velith::mcp {

struct Head {
    std::string method;
    std::string path; // without the query
    std::vector<std::pair<std::string, WipedString>> headers;

    // The first header of that name. Upper and lower case count alike.
    std::optional<std::string_view> header(std::string_view name) const;
};

struct Response {
    int status = 200;
    std::vector<std::pair<std::string, std::string>> headers = {};
    std::string body = {};
    // Makes it an event stream: the body goes out at once, and then a comment now and then for as long as
    // this says yes.
    std::function<bool()> goes_on = {};

    static Response plain(int status, std::string text) {
        return {status, {{"Content-Type", "text/plain; charset=utf-8"}}, std::move(text)};
    }
};

using BodyHandler = std::function<Response(std::string_view body)>;
// Sees the head before any of the body is read: refuses the request, or gives the function that answers it
// once the body is there. The head lives until then.
using Handler = std::function<Result<BodyHandler, Response>(const Head&)>;

struct HttpLimits {
    std::size_t body = 4 * 1024 * 1024;
    std::size_t bodies = 64 * 1024 * 1024;                    // of all requests under way
    std::size_t connections = 256;                            // a desktop gives a program 1,024 descriptors
    std::chrono::milliseconds idle = std::chrono::minutes(5); // between requests
    std::chrono::milliseconds stall =
        std::chrono::seconds(30); // for a whole head, for a whole body and for a whole answer
    std::chrono::milliseconds keep_alive =
        std::chrono::seconds(15); // between the comments of an event stream
};

// Serves the programs of this user and of root on 127.0.0.1 for as long as the task lives. Dropping it frees
// the port and shuts all connections down at once, but doesn't wait for their handlers, which may be waiting
// for the thread that drops it.
Result<tasks::Task, IoError> serve_http(std::uint16_t port, Handler handler, const HttpLimits& limits = {});

} // namespace velith::mcp
