#include "utils/web_socket.h"

#include "utils/proxy_tunnel.h"
#include "utils/tcp.h"
#include "utils/tls.h"

#include <atomic>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/asio/steady_timer.hpp>
#include <deque>
#include <fmt/format.h>

// clang 19 warns of deprecated class templates even where a library's own headers use them.
#pragma clang diagnostic push
#pragma clang diagnostic ignored "-Wdeprecated-declarations"
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/websocket.hpp>
#include <boost/beast/websocket/ssl.hpp>
#pragma clang diagnostic pop

namespace velith::web_socket {

namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
using Clock = std::chrono::steady_clock;
using Error = boost::system::error_code;
using Tcp = asio::ip::tcp::socket;
using Tls = asio::ssl::stream<Tcp>;

// Enough for messages that only say that something has changed.
constexpr std::size_t most_in_message = 64 * 1024;
// The pause after each message, so that a server that sends without end takes neither all memory nor all time
// of the receiver.
constexpr auto between_messages = std::chrono::milliseconds(10);

// A server that neither reads nor answers the close frame is given up after this.
constexpr auto closing_timeout = std::chrono::seconds(2);

std::string no_answer(std::chrono::milliseconds timeout) {
    return fmt::format("no answer within {:g} s", std::chrono::duration<double>(timeout).count());
}

std::string without_brackets(const std::string& host) {
    return host.starts_with('[') ? host.substr(1, host.size() - 2) : host;
}

Tcp make_layer(asio::io_context& io, std::type_identity<Tcp>) {
    return Tcp(io);
}

// The stream keeps what it needs of the context, which may go when this returns.
Tls make_layer(asio::io_context& io, std::type_identity<Tls>) {
    tls::install_crypto_provider();
    asio::ssl::context context(asio::ssl::context::tls_client);
    const auto trust = tls::trust_store();
    if (trust.file)
        context.load_verify_file(*trust.file);
    context.add_verify_path(trust.folder);
    context.set_verify_mode(asio::ssl::verify_peer);
    SSL_CTX_set_min_proto_version(context.native_handle(), TLS1_2_VERSION);
    return Tls(io, context);
}

// Without this, a good certificate for any other name is accepted.
bool expect_host(SSL* ssl, const std::string& host) {
    if (X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(ssl), host.c_str()))
        return true;
    SSL_set_hostflags(ssl, X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS);
    return SSL_set1_host(ssl, host.c_str()) && SSL_set_tlsext_host_name(ssl, host.c_str());
}

// All but send() and close() belongs to the one thread that runs the context.
template <class Layer>
class Stream final : public Socket {
  public:
    Stream(std::chrono::milliseconds timeout, std::stop_token stop)
        : timeout_(timeout), stop_(std::move(stop)) {}

    Result<void, std::string> open(Descriptor socket, const Url& url, Clock::time_point deadline) {
        sockaddr_storage address{};
        socklen_t size = sizeof address;
        getsockname(socket.get(), reinterpret_cast<sockaddr*>(&address), &size);
        auto& tcp = beast::get_lowest_layer(stream_);
        tcp.assign(address.ss_family == AF_INET6 ? asio::ip::tcp::v6() : asio::ip::tcp::v4(), socket.get());
        socket.release();
        tcp.set_option(asio::ip::tcp::no_delay(true));

        if constexpr (std::is_same_v<Layer, Tls>) {
            auto& layer = stream_.next_layer();
            if (!expect_host(layer.native_handle(), without_brackets(*url.host)))
                return Fail(std::string("the host name is none that a certificate can have"));
            const auto secured = wait(deadline, [&](auto done) { layer.async_handshake(Tls::client, done); });
            if (const auto verdict = SSL_get_verify_result(layer.native_handle()); verdict != X509_V_OK)
                return Fail(fmt::format("certificate refused: {}", X509_verify_cert_error_string(verdict)));
            TRY(secured);
        }
        stream_.read_message_max(most_in_message);
        const auto host = url.port ? fmt::format("{}:{}", *url.host, *url.port) : *url.host;
        const auto target = url.query ? url.path + "?" + *url.query : url.path;
        return wait(deadline, [&](auto done) { stream_.async_handshake(host, target, done); });
    }

    Result<void, std::string> send_first(WipedString text) override {
        return wait(Clock::now() + timeout_,
                    [&](auto done) { stream_.async_write(asio::buffer(text.view()), done); });
    }

    void run(const std::function<void(Event)>& deliver, const std::stop_token& stop) override {
        deliver_ = &deliver;
        // Reports the end when the server's close frame comes: a read fails only after the whole closing
        // handshake, which the server may never finish.
        stream_.control_callback([this](beast::websocket::frame_type kind, beast::string_view) {
            if (kind != beast::websocket::frame_type::close)
                return;
            const auto& told = stream_.reason();
            end_with(Closed{told.code ? told.code : std::uint16_t{1005},
                            {told.reason.data(), told.reason.size()}});
            limit_closing();
        });
        read();
        const std::stop_callback on_stop(stop, [this] {
            ended_ = true;
            asio::post(io_, [this] { cut(); });
        });
        io_.restart();
        io_.run();
    }

    bool send(WipedString text) override {
        if (ended_ || cannot_write_)
            return false;
        asio::post(io_, [this, text = std::move(text)]() mutable {
            queue_.push_back(std::move(text));
            write_next();
        });
        return true;
    }

    void close() override {
        ended_ = true;
        asio::post(io_, [this] {
            wants_close_ = true;
            limit_closing();
            write_next();
        });
    }

  private:
    // Runs one operation until it ends, the deadline passes or the token is asked to stop.
    template <class Start>
    Result<void, std::string> wait(Clock::time_point deadline, Start start) {
        Error outcome;
        timer_.expires_at(deadline);
        timer_.async_wait([this](Error error) {
            if (!error)
                cut();
        });
        start([&](Error error, auto...) {
            outcome = error;
            timer_.cancel();
        });
        const std::stop_callback on_stop(stop_, [this] { asio::post(io_, [this] { cut(); }); });
        io_.restart();
        io_.run();
        if (stop_.stop_requested())
            return Fail(std::string("cancelled"));
        if (is_cut_)
            return Fail(no_answer(timeout_));
        if (outcome)
            return Fail(outcome.message());
        return {};
    }

    void read() {
        stream_.async_read(buffer_, [this](Error error, std::size_t size) {
            if (error) {
                if (error == asio::error::eof || error == asio::ssl::error::stream_truncated)
                    end_with(Closed{1006, "connection closed"});
                else
                    end_with(Failed{error.message()});
                return cut();
            }
            if (stream_.got_text() && !ended_)
                (*deliver_)(Message{{static_cast<const char*>(buffer_.data().data()), size}});
            buffer_.clear();
            next_read_.expires_after(between_messages);
            next_read_.async_wait([this](Error error) {
                if (!error)
                    read();
            });
        });
    }

    // The library takes one write at a time.
    void write_next() {
        if (is_writing_ || cannot_write_ || is_cut_)
            return;
        if (!queue_.empty()) {
            is_writing_ = true;
            stream_.async_write(asio::buffer(queue_.front().view()), [this](Error error, std::size_t) {
                is_writing_ = false;
                cannot_write_ = error.failed();
                queue_.pop_front();
                write_next();
            });
        } else if (wants_close_) {
            cannot_write_ = true;
            if (stream_.is_open())
                stream_.async_close(beast::websocket::close_reason(), [this](Error) { cut(); });
        }
    }

    void end_with(Event event) {
        if (!ended_.exchange(true))
            (*deliver_)(std::move(event));
    }

    void limit_closing() {
        if (is_cut_)
            return;
        timer_.expires_after(closing_timeout);
        timer_.async_wait([this](Error error) {
            if (!error)
                cut();
        });
    }

    // Ends every operation that is under way.
    void cut() {
        is_cut_ = true;
        timer_.cancel();
        Error ignored;
        beast::get_lowest_layer(stream_).close(ignored);
        // If a bad frame comes during the closing handshake, the library's read and its close wait for each
        // other. Only stopping the context ends that.
        if (deliver_)
            io_.stop();
    }

    const std::chrono::milliseconds timeout_;
    const std::stop_token stop_;
    asio::io_context io_;
    asio::steady_timer timer_{io_};
    asio::steady_timer next_read_{io_};
    beast::websocket::stream<Layer, false> stream_{make_layer(io_, std::type_identity<Layer>())};
    beast::flat_buffer buffer_;
    std::deque<WipedString> queue_;
    const std::function<void(Event)>* deliver_ = nullptr;
    std::atomic<bool> ended_ = false; // nothing is delivered any more
    std::atomic<bool> cannot_write_ = false;
    bool is_writing_ = false;
    bool wants_close_ = false;
    bool is_cut_ = false;
};

} // namespace

Result<std::shared_ptr<Socket>, std::string>
Socket::connect(const Url& url, std::chrono::milliseconds timeout, const std::stop_token& stop) {
    if ((url.scheme != "ws" && url.scheme != "wss") || !url.host)
        return Fail(std::string("no WebSocket address"));
    const auto deadline = Clock::now() + timeout;
    // As with HTTP requests, only encrypted connections go through a proxy.
    const auto proxy = url.scheme == "wss" ? http::proxy_from_environment() : std::nullopt;
    const int port = *url.effective_port();
    auto socket = proxy ? http::dial_through(*proxy, *url.host, port, stop, deadline)
                        : tcp::dial(without_brackets(*url.host), port, stop, deadline);
    if (!socket && socket.error().gave_up)
        return Fail(stop.stop_requested() ? "cancelled" : no_answer(timeout));
    if (!socket)
        return Fail(socket.error().text);

    const auto open = [&](auto stream) -> Result<std::shared_ptr<Socket>, std::string> {
        TRY(stream->open(std::move(*socket), url, deadline));
        return stream;
    };
    try {
        return url.scheme == "wss" ? open(std::make_shared<Stream<Tls>>(timeout, stop))
                                   : open(std::make_shared<Stream<Tcp>>(timeout, stop));
    } catch (const std::exception& fault) {
        return Fail(std::string(fault.what()));
    }
}

} // namespace velith::web_socket
