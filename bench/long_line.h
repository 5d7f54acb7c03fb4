#pragma once

#include "ssh/connection/tcp_dialer.h"
#include "support/sockets.h"
#include "utils/guarded.h"
#include "utils/tasks.h"

#include <deque>
#include <fcntl.h>
#include <netinet/tcp.h>
#include <thread>

namespace velith::support {

// A way to a port of this computer on which everything takes its time, and which carries at most so many
// bytes a second each way (0: any amount). For programs that end soon: nothing stops it.
class LongLine {
  public:
    LongLine(int port, std::chrono::milliseconds one_way, double bytes_per_second = 0)
        : one_way_(one_way), bytes_per_second_(bytes_per_second) {
        narrow(listener_); // its connections inherit that
        tasks::spawn([this, port] {
            for (;;) {
                auto near = std::make_shared<Descriptor>(accept(listener_.get(), nullptr, nullptr));
                auto far = std::make_shared<Descriptor>(ssh::dial_tcp("127.0.0.1", port, {}).value());
                fcntl(far->get(), F_SETFL, 0); // it comes as one that never waits
                narrow(*far);
                const int on = 1; // a line holds no small packets back
                for (const auto& end : {near, far})
                    setsockopt(end->get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
                carry(near, far);
                carry(far, near);
            }
        });
    }

    int port() const { return port_of(listener_.get()); }

  private:
    using Time = std::chrono::steady_clock::time_point;
    using Socket = std::shared_ptr<Descriptor>;

    struct Piece {
        Time due;
        std::string bytes; // none: the end
    };

    // What a slow line can't take must pile up at the sender, as it does on a real one.
    void narrow(const Descriptor& socket) const {
        const int bytes = 32 * 1024;
        if (bytes_per_second_ > 0)
            setsockopt(socket.get(), SOL_SOCKET, SO_RCVBUF, &bytes, sizeof bytes);
    }

    // Keeps the line busy for so many bytes. A sleep that took too long is made up for; a pause is not.
    void occupy(Time& busy_until, ssize_t bytes) const {
        const auto now = std::chrono::steady_clock::now();
        const std::chrono::duration<double> needed(static_cast<double>(bytes) / bytes_per_second_);
        busy_until = std::max(busy_until, now - std::chrono::milliseconds(2)) +
                     std::chrono::duration_cast<Time::duration>(needed);
        std::this_thread::sleep_until(busy_until);
    }

    void carry(const Socket& from, const Socket& to) {
        auto line = std::make_shared<Watched<std::deque<Piece>>>(Rank::ssh_connection);
        tasks::spawn([=, this] {
            Time busy_until;
            for (std::string buffer(bytes_per_second_ > 0 ? 8 * 1024 : 64 * 1024, '\0');;) {
                const auto size = std::max<ssize_t>(::read(from->get(), buffer.data(), buffer.size()), 0);
                if (bytes_per_second_ > 0)
                    occupy(busy_until, size);
                line->lock()->push_back({std::chrono::steady_clock::now() + one_way_,
                                         buffer.substr(0, static_cast<std::size_t>(size))});
                line->notify();
                if (size == 0)
                    return;
            }
        });
        tasks::spawn([=] {
            for (;;) {
                auto pieces = line->lock();
                line->wait(pieces, {}, {}, [](auto& now) { return !now.empty(); });
                const auto piece = std::move(pieces->front());
                pieces->pop_front();
                pieces.unlock();
                tasks::wait_for({}, piece.due - std::chrono::steady_clock::now());
                if (piece.bytes.empty())
                    return void(shutdown(to->get(), SHUT_WR));
                if (::send(to->get(), piece.bytes.data(), piece.bytes.size(), MSG_NOSIGNAL) < 0)
                    return;
            }
        });
    }

    std::chrono::milliseconds one_way_;
    double bytes_per_second_;
    Descriptor listener_ = listen_on_loopback();
};

} // namespace velith::support
