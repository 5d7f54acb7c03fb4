#include "mcp/request_parser.h"

#include <boost/beast/http/basic_parser.hpp>

namespace velith::mcp {

namespace http = boost::beast::http;
using boost::beast::error_code;
using boost::beast::string_view;

// Stores the header fields itself: one may hold an access key, which must lie only in memory that is wiped.
class RequestParser::State : public http::basic_parser<true> {
  public:
    explicit State(std::size_t largest_body) : largest_body(largest_body) {
        header_limit(64 * 1024);
        // The library would apply its limit right after the head, and a wrong path would get 413 and not 404.
        body_limit(boost::none);
    }

    const std::size_t largest_body;
    Head head;
    WipedString body;

  private:
    void on_request_impl(http::verb, string_view method, string_view target, int, error_code&) override {
        head.method = std::string(method);
        head.path = std::string(target.substr(0, target.find('?')));
    }

    void on_field_impl(http::field, string_view name, string_view value, error_code&) override {
        if (!has_all_fields_) // ignores fields after a chunked body: the request was admitted without them
            head.headers.emplace_back(std::string(name), std::string_view(value.data(), value.size()));
    }

    void on_header_impl(error_code&) override { has_all_fields_ = true; }

    std::size_t on_body_impl(string_view piece, error_code& error) override {
        if (piece.size() > largest_body - body.size()) {
            error = http::error::body_limit;
            return 0;
        }
        body.append(piece.data(), piece.size());
        return piece.size();
    }

    std::size_t on_chunk_body_impl(std::uint64_t, string_view piece, error_code& error) override {
        return on_body_impl(piece, error);
    }

    void on_response_impl(int, string_view, int, error_code&) override {}

    void on_body_init_impl(const boost::optional<std::uint64_t>&, error_code&) override {}

    void on_chunk_header_impl(std::uint64_t, string_view, error_code&) override {}

    void on_finish_impl(error_code&) override {}

    bool has_all_fields_ = false;
};

RequestParser::RequestParser(std::size_t largest_body) : state_(std::make_unique<State>(largest_body)) {}

RequestParser::~RequestParser() = default;

Result<std::size_t, RequestParser::Fault> RequestParser::put(std::string_view bytes) {
    if (bytes.empty())
        return 0;
    error_code error;
    const auto taken = state_->put(boost::asio::const_buffer(bytes.data(), bytes.size()), error);
    // The library doesn't limit the length of the line that begins each chunk.
    if (error == http::error::need_more && has_head() && bytes.size() - taken > state_->largest_body)
        return Fail(Fault::body_too_large);
    if (!error || error == http::error::need_more)
        return taken;
    if (error == http::error::body_limit)
        return Fail(Fault::body_too_large);
    return Fail(error == http::error::header_limit ? Fault::head_too_large : Fault::malformed);
}

bool RequestParser::has_head() const {
    return state_->is_header_done();
}

bool RequestParser::is_done() const {
    return state_->is_done();
}

const Head& RequestParser::head() const {
    return state_->head;
}

bool RequestParser::announces_too_much() const {
    return state_->content_length().value_or(0) > state_->largest_body;
}

bool RequestParser::keeps_alive() const {
    return state_->keep_alive();
}

std::string_view RequestParser::body() const {
    return state_->body.view();
}

} // namespace velith::mcp
