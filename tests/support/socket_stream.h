/*
 * A stream over a connected socket whose waits can be ended from another thread, by a stop token
 * or by close(). Reading and writing both try without blocking, and a shared loop polls between
 * the attempts until one succeeds, fails for good or is called off.
 */
#pragma once

#include "utils/descriptor.h"
#include "utils/stream.h"

#include <atomic>
#include <cerrno>
#include <memory>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>

namespace velith::support {

class SocketStream : public Stream {
  public:
    explicit SocketStream(Descriptor socket) : socket_(std::move(socket)) {}

    Result<std::size_t, std::string> read(std::span<std::uint8_t> buffer,
                                          std::stop_token stop = {}) override {
        return when_ready(POLLIN, stop,
                          [&] { return ::recv(socket_.get(), buffer.data(), buffer.size(), MSG_DONTWAIT); });
    }

    Result<void, std::string> write_all(std::span<const std::uint8_t> bytes,
                                        std::stop_token stop = {}) override {
        const auto send = [&] {
            return ::send(socket_.get(), bytes.data(), bytes.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
        };
        // The socket may take only a part: if 4 of 10 bytes went, the next attempt sends the other
        // 6.
        while (!bytes.empty())
            bytes = bytes.subspan(TRY(when_ready(POLLOUT, stop, send)));
        return {};
    }

    Result<void, std::string> end_writing() override {
        ::shutdown(socket_.get(), SHUT_WR);
        return {};
    }

    void close() override {
        // Set before the shutdown, so that a thread woken from poll finds it. The descriptor stays
        // open until destruction, so its number can't pass to another file under a running read.
        closed_ = true;
        ::shutdown(socket_.get(), SHUT_RDWR);
    }

  private:
    template <class Attempt>
    Result<std::size_t, std::string> when_ready(short events, const std::stop_token& stop, Attempt attempt) {
        while (!closed_ && !stop.stop_requested()) {
            // Zero counts as success: for a read it is the end of the stream.
            if (const auto size = attempt(); size >= 0)
                return static_cast<std::size_t>(size);
            if (errno != EAGAIN && errno != EINTR)
                break;
            const Descriptor stopped(::eventfd(0, EFD_CLOEXEC));
            // If the stop came just before, the callback runs right here and poll returns at once.
            // It is destroyed before the eventfd that it writes to.
            const std::stop_callback wake(stop, [&] { ::eventfd_write(stopped.get(), 1); });
            pollfd either[] = {{socket_.get(), events}, {stopped.get(), POLLIN}};
            ::poll(either, 2, -1);
        }
        return Fail(std::string(stop.stop_requested() ? "Cancelled" : "The socket is closed"));
    }

    Descriptor socket_;
    std::atomic<bool> closed_ = false;
};

inline std::pair<Descriptor, Descriptor> socket_pair() {
    int ends[2] = {-1, -1};
    ::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends);
    return {Descriptor(ends[0]), Descriptor(ends[1])};
}

} // namespace velith::support
