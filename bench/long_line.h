#pragma once

#include "ssh/connection/tcp_dialer.h"
#include "support/sockets.h"
#include "utils/guarded.h"
#include "utils/tasks.h"

#include <deque>
#include <fcntl.h>

namespace velith::support {

// A way to a port of this computer on which everything takes its time. For programs that end soon: nothing
// stops it.
class LongLine {
  public:
    LongLine(int port, std::chrono::milliseconds one_way) : one_way_(one_way) {
        tasks::spawn([this, port] {
            for (;;) {
                auto near = std::make_shared<Descriptor>(accept(listener_.get(), nullptr, nullptr));
                auto far = std::make_shared<Descriptor>(ssh::dial_tcp("127.0.0.1", port, {}).value());
                fcntl(far->get(), F_SETFL, 0); // it comes as one that never waits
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

    void carry(const Socket& from, const Socket& to) {
        auto line = std::make_shared<Watched<std::deque<Piece>>>(Rank::ssh_connection);
        tasks::spawn([=, this] {
            for (std::string buffer(64 * 1024, '\0');;) {
                const auto size = std::max<ssize_t>(::read(from->get(), buffer.data(), buffer.size()), 0);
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
    Descriptor listener_ = listen_on_loopback();
};

} // namespace velith::support
