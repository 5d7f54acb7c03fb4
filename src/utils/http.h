#pragma once

#include "utils/bytes.h"
#include "utils/result.h"
#include "utils/secret.h"
#include "utils/url.h"

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace velith::http {

using Headers = std::vector<std::pair<std::string, std::string>>;

// The first value under a name, in whatever case it is written.
std::optional<std::string_view> find(const Headers& headers, std::string_view name);

// Whether a text can be a method or the name of a header (RFC 9110, section 5.6.2).
bool is_token(std::string_view text);

struct Request {
    std::string method = "GET";
    Url url;
    Headers headers = {};
    WipedString body = {};
    std::optional<std::chrono::milliseconds> timeout =
        {}; // in place of the client's limit for a whole request
};

// How long a request may take: no limit where there is no value.
struct Limits {
    std::optional<std::chrono::milliseconds> connecting; // with name resolution and TLS
    std::optional<std::chrono::milliseconds> silence;    // between two signs of life
    std::optional<std::chrono::milliseconds> whole;
};

// An answer whose body is still on its way: the server is held back until somebody reads it. May be read from
// any thread, one at a time. Dropping it early closes the connection.
class Response {
  public:
    int status = 0;
    Headers headers;

    // At least one byte, or 0 at the end of the body.
    Result<std::size_t, std::string> read(std::span<std::uint8_t> buffer, const std::stop_token& stop = {});
    // The rest of the body. Fails when it is longer than `most` bytes.
    Result<Bytes, std::string> read_all(std::size_t most, const std::stop_token& stop = {});

    Response(Response&&) noexcept;
    Response& operator=(Response&&) noexcept;
    ~Response();

  private:
    friend class Client;
    struct Transfer;
    explicit Response(std::unique_ptr<Transfer> transfer);

    std::unique_ptr<Transfer> transfer_;
};

// An HTTP/1.1 client (RFC 9112). It sends one request at a time from each thread that calls it, and keeps
// connections open for the next. It follows no redirect, keeps no cookie and adds no identifying header.
class Client {
  public:
    explicit Client(Limits limits = {});

    // Returns as soon as the answer's headers are there, whatever its status.
    Result<Response, std::string> send(Request request, const std::stop_token& stop = {}) const;

  private:
    friend struct Response::Transfer;
    class Connections;

    Limits limits_;
    std::shared_ptr<Connections> connections_;
};

} // namespace velith::http
