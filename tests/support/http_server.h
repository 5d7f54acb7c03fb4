/*
 * Serves HTTP to tests with plain sockets. One thread accepts connections and starts another for
 * each, which collects whole requests and passes them to the handler until that answers false or
 * the peer is gone. The destructor stops the acceptor first, then wakes and joins the others.
 */
#pragma once

#include <arpa/inet.h>
#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace velith::test {

// A server on the loopback address. Its handler gets each request as it came, head and body, and answers
// through send, in as many pieces as it likes. A handler that answers false closes the connection.
class HttpServer {
  public:
    using Send = std::function<void(std::string_view)>;
    using Handler = std::function<bool(const std::string& request, const Send& send)>;

    explicit HttpServer(Handler handler) : handler_(std::move(handler)) {
        // The port stays 0, so the system picks a free one, which getsockname then reports.
        sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof address;
        listener_ = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        ::bind(listener_, reinterpret_cast<sockaddr*>(&address), size);
        ::listen(listener_, 16);
        ::getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
        port_ = ntohs(address.sin_port);
        // Started last, since the thread needs the listening socket.
        acceptor_ = std::jthread([this] { accept_all(); });
    }

    ~HttpServer() {
        ::shutdown(listener_, SHUT_RDWR);
        acceptor_.join(); // nobody is added from here on
        {
            std::lock_guard lock(mutex_);
            for (const int peer : peers_)
                ::shutdown(peer, SHUT_RDWR);
        }
        // Joins the threads, whose recv the shutdown has ended. Only then are the descriptors
        // closed, so no thread can use a number that was given out again.
        threads_.clear();
        for (const int peer : peers_)
            ::close(peer);
        ::close(listener_);
    }

    std::string url(std::string_view path = "/") const {
        return "http://127.0.0.1:" + std::to_string(port_) + std::string(path);
    }

    int connections() const { return connections_; }

  private:
    void accept_all() {
        for (int peer; (peer = ::accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
            ++connections_;
            std::lock_guard lock(mutex_);
            peers_.push_back(peer);
            threads_.emplace_back([this, peer] { serve(peer); });
        }
    }

    void serve(int peer) const {
        std::string data;
        const auto read_more = [&] {
            char buffer[16 * 1024];
            const auto size = ::recv(peer, buffer, sizeof buffer, 0);
            if (size > 0)
                data.append(buffer, static_cast<std::size_t>(size));
            return size > 0;
        };
        const Send send = [&](std::string_view text) {
            while (!text.empty()) {
                // May take only part of the text, hence the loop. MSG_NOSIGNAL turns a closed
                // connection into an error instead of a signal that would end the process.
                const auto size = ::send(peer, text.data(), text.size(), MSG_NOSIGNAL);
                if (size <= 0)
                    return;
                text.remove_prefix(static_cast<std::size_t>(size));
            }
        };
        for (bool open = true; open;) {
            std::size_t head;
            while ((head = data.find("\r\n\r\n")) == data.npos)
                if (!read_more())
                    return;
            const auto field = data.find("\r\nContent-Length: ");
            // A field found behind the head belongs to a body and doesn't count; 18 is the length
            // of the text searched for. With the head's end at 40 and a length of 5, the whole is
            // 49 bytes.
            const auto whole = head + 4 + (field < head ? std::stoul(data.substr(field + 18)) : 0);
            while (data.size() < whole)
                if (!read_more())
                    return;
            open = handler_(data.substr(0, whole), send);
            // What is left is the start of the next request on the same connection.
            data.erase(0, whole);
        }
        ::shutdown(peer, SHUT_RDWR);
    }

    // Runs on the connections' threads, perhaps several at once, so it must guard any state it
    // shares.
    Handler handler_;
    int listener_;
    int port_;
    std::atomic<int> connections_ = 0;
    std::mutex mutex_;
    std::vector<int> peers_;
    std::jthread acceptor_;
    std::vector<std::jthread> threads_;
};

} // namespace velith::test
