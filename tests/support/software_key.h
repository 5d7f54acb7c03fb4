/*
 * Acts as a security key for a client that speaks CTAPHID over a stream socket. A background
 * thread takes one client at a time, joins its 64-byte reports into a request, lets the
 * authenticator answer under the mutex and cuts the answer into reports again. The test's thread
 * reaches the same authenticator through with(), so the wait for a touch gives the mutex up
 * meanwhile.
 */
#pragma once

#include "support/authenticator.h"
#include "utils/descriptor.h"

#include <array>
#include <atomic>
#include <filesystem>
#include <mutex>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <thread>

namespace velith::support {

// A security key on a Unix socket, which carries the reports of CTAPHID. It has the PIN "1234" with 8 tries,
// and is touched at once unless it is told to wait.
class SoftwareKey {
  public:
    static constexpr int not_yet = -1;

    explicit SoftwareKey(std::filesystem::path socket) : path_(std::move(socket)) { plug_in(); }

    ~SoftwareKey() { pull_out(); }

    std::string path() const { return path_; }

    // Reads or changes its state.
    template <class Work>
    auto with(Work work) {
        const std::lock_guard lock(mutex_);
        return std::invoke(work, authenticator_);
    }

    // How waits for a touch end from now on: 0 for touched, a CTAP status, or not_yet.
    void end_waits_with(int status) { touch_ = status; }

    bool is_waiting() const { return is_waiting_; }

    void plug_in() {
        sockaddr_un address{.sun_family = AF_UNIX};
        path_.string().copy(address.sun_path, sizeof address.sun_path - 1);
        Descriptor listener(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
        // Binding comes before the thread starts, so a client can connect as soon as plug_in()
        // returns. It fails while the path exists, which is why pull_out() removes it.
        if (::bind(listener.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
            ::listen(listener.get(), 8) != 0)
            throw std::runtime_error("no socket at " + path());
        thread_ = std::jthread([this, listener = std::move(listener)](const std::stop_token& stop) {
            // A stop request alone doesn't wake accept4(); the shutdown makes it fail, which ends
            // the loop.
            const std::stop_callback on_stop(stop, [&] { ::shutdown(listener.get(), SHUT_RDWR); });
            while (const Descriptor client{::accept4(listener.get(), nullptr, nullptr, SOCK_CLOEXEC)})
                serve(client.get(), stop);
        });
    }

    // It keeps its credentials.
    void pull_out() {
        ::unlink(path_.c_str());
        // Assigning over a jthread asks the old one to stop and joins it, so no client is served
        // after this.
        thread_ = {};
    }

  private:
    using Report = std::array<std::uint8_t, 64>;

    enum Command : std::uint8_t { init = 0x86, ctap = 0x90, keep_alive = 0xbb };

    void serve(int client, const std::stop_token& stop) {
        const std::stop_callback on_stop(stop, [&] { ::shutdown(client, SHUT_RDWR); });
        const auto receive = [&](Report& report) {
            return ::recv(client, report.data(), 64, MSG_WAITALL) == 64;
        };
        for (Report first; receive(first);) {
            const std::size_t size = first[5] << 8 | first[6];
            // A first report has 7 bytes before its data, a later one 5: a request of 100 bytes
            // takes 57 and 59, and the 16 too many are cut off.
            Bytes request(first.begin() + 7, first.end());
            for (Report next; request.size() < size && receive(next);)
                request.insert(request.end(), next.begin() + 5, next.end());
            request.resize(size);
            const auto channel = std::span(first).first(4);
            if (first[4] == init)
                send(client, channel, init, cbor::joined({request, {0, 0, 0, 1, 2, 1, 0, 0, 0x0c}}));
            else if (first[4] == ctap)
                send(client, channel, ctap, with([&](Authenticator& key) {
                         return key.answer(request, [&] { return wait_for_touch(client, channel); });
                     }));
        }
    }

    std::uint8_t wait_for_touch(int client, ByteView channel) {
        // with() holds the mutex while answer() calls this. Without the unlock a test could not
        // reach the authenticator during the wait.
        mutex_.unlock();
        int status = touch_;
        for (; status == not_yet; status = touch_) {
            is_waiting_ = true;
            send(client, channel, keep_alive, Bytes{2});
            // Pauses 20 ms between keep-alives, unless the client sends something or hangs up,
            // which ends the wait. Nothing is read here: serve() gets the report next.
            if (pollfd hung_up{client, POLLIN, 0}; ::poll(&hung_up, 1, 20) > 0) {
                status = 0x2d;
                break;
            }
        }
        is_waiting_ = false;
        // The lock_guard in with() is going to unlock it.
        mutex_.lock();
        return static_cast<std::uint8_t>(status);
    }

    static void send(int client, ByteView channel, Command command, ByteView message) {
        Bytes header{command, static_cast<std::uint8_t>(message.size() >> 8),
                     static_cast<std::uint8_t>(message.size())};
        // 100 bytes go as 57 behind the command and length, then 43 behind the number 0, filled up
        // with zeros. An empty message sends nothing.
        for (std::uint8_t number = 0; !message.empty(); header = {number++}) {
            auto report = cbor::joined({{channel.begin(), channel.end()}, header});
            const auto part = message.first(std::min(message.size(), 64 - report.size()));
            ssh::wire::put(report, part);
            report.resize(64);
            (void)::send(client, report.data(), report.size(), MSG_NOSIGNAL);
            message = message.subspan(part.size());
        }
    }

    std::filesystem::path path_;
    std::mutex mutex_;
    Authenticator authenticator_;
    std::atomic<int> touch_ = 0;
    std::atomic<bool> is_waiting_ = false;
    std::jthread thread_;
};

} // namespace velith::support
