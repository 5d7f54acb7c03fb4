#pragma once

#include "mcp/http.h"

#include <memory>

namespace velith::mcp {

// Reads one request from bytes as they come. It pauses behind the head.
class RequestParser {
  public:
    enum class Fault : std::uint8_t { malformed, head_too_large, body_too_large };

    explicit RequestParser(std::size_t largest_body);
    ~RequestParser();

    // How many of the bytes it took. When it took none, it needs the same ones again with more behind them.
    Result<std::size_t, Fault> put(std::string_view bytes);

    bool has_head() const;
    bool is_done() const;

    const Head& head() const;
    // Whether the head announces too long a body. For a chunked body it can't tell, and put() finds out.
    bool announces_too_much() const;
    bool keeps_alive() const;
    std::string_view body() const;

  private:
    class State;
    std::unique_ptr<State> state_;
};

} // namespace velith::mcp
