/*
 * Opens a TCP connection to whichever address of a host answers first. One dial() looks the name
 * up on another thread and hands the addresses to the other, which starts one non-blocking try
 * after another and polls the pending ones together. A new try begins when the latest has had its
 * head start or when one fails. The first socket found connected is returned; a stop or the
 * deadline ends the wait with gave_up.
 */
#include "utils/tcp.h"

#include "error/io_error.h"
#include "utils/descriptor_limit.h"
#include "utils/tasks.h"
#include "utils/waker.h"

#include <algorithm>
#include <cstring>
#include <netdb.h>
#include <netinet/in.h>
#include <poll.h>
#include <vector>

namespace velith::tcp {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Deadline = std::optional<Clock::time_point>;
using Addresses = Result<std::vector<SocketAddress>, DialError>;

constexpr auto head_start = 250ms;

Addresses look_up(const std::string& host, int port) {
    const addrinfo wish{.ai_flags = AI_NUMERICSERV, .ai_socktype = SOCK_STREAM};
    addrinfo* found = nullptr;
    const int fault = getaddrinfo(host.c_str(), std::to_string(port).c_str(), &wish, &found);
    if (fault)
        return Fail(DialError{fault == EAI_SYSTEM ? IoError::last().text : gai_strerror(fault)});
    std::vector<SocketAddress> addresses;
    for (const auto* one = found; one; one = one->ai_next) {
        auto& address = addresses.emplace_back(SocketAddress{{}, one->ai_addrlen});
        std::memcpy(&address.value, one->ai_addr, one->ai_addrlen);
    }
    freeaddrinfo(found);
    return addresses;
}

Addresses look_up(const std::string& host, int port, const std::stop_token& stop, Deadline deadline) {
    // getaddrinfo() can't be interrupted and may run on after this function returns, so the lambda
    // holds copies of host and port.
    auto addresses = tasks::result_of([=] { return look_up(host, port); }, stop, deadline);
    return addresses ? std::move(*addresses) : Fail(DialError{.gave_up = true});
}

bool is_unreachable(int error) {
    return error == ENETUNREACH || error == EHOSTUNREACH || error == EADDRNOTAVAIL;
}

// Begins to connect. Gives 0, EINPROGRESS or the error's number.
int begin(Descriptor& socket, const SocketAddress& address) {
    socket = Descriptor(::socket(address.value.ss_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (socket && connect(socket.get(), reinterpret_cast<const sockaddr*>(&address.value), address.size) == 0)
        return 0;
    return errno;
}

// Tells how a connect() in progress ended, which is known only once poll() has reported the
// socket.
int outcome(const Descriptor& socket) {
    int error = 0;
    socklen_t size = sizeof error;
    getsockopt(socket.get(), SOL_SOCKET, SO_ERROR, &error, &size);
    return error;
}

} // namespace

Result<Descriptor, DialError> dial(const std::string& host, int port, const std::stop_token& stop,
                                   Deadline deadline) {
    if (const auto room = require_spare_descriptors(); !room)
        return Fail(DialError{room.error()});
    return dial(TRY(look_up(host, port, stop, deadline)), stop, deadline);
}

Result<Descriptor, DialError> dial(std::span<const SocketAddress> addresses, const std::stop_token& stop,
                                   Deadline deadline) {
    const Waker waker;
    // Runs at once if the stop came earlier, and ends the poll() below if it comes later.
    const std::stop_callback on_stop(stop, [&] { waker.wake(); });
    std::vector<Descriptor> tries;
    auto next_start = Clock::now();
    int failure = 0;
    // Keeps the most telling failure: a host's refusal says more than a missing route.
    const auto note_failure = [&](int error) {
        // ENETUNREACH followed by ECONNREFUSED leaves the refusal, and a later ENETUNREACH doesn't
        // displace it.
        if (!failure || is_unreachable(failure))
            failure = error;
        // After a failure the next address needn't wait out the rest of the 250 ms.
        next_start = Clock::now();
    };

    while (!stop.stop_requested() && (!deadline || Clock::now() < *deadline)) {
        if (!addresses.empty() && (tries.empty() || Clock::now() >= next_start)) {
            Descriptor socket;
            const int answer = begin(socket, addresses.front());
            addresses = addresses.subspan(1);
            next_start = Clock::now() + head_start;
            if (answer == 0)
                return socket;
            if (answer == EINPROGRESS)
                tries.push_back(std::move(socket));
            else
                note_failure(answer);
            continue;
        }
        // No try is pending, and an address still left would have been started above, so nothing
        // remains to wait for.
        if (tries.empty())
            return Fail(DialError{IoError::from_code(failure).text});

        // The waker takes place 0, so tries[i] is found at polls[i + 1].
        std::vector<pollfd> polls{{waker.descriptor(), POLLIN, 0}};
        for (const auto& socket : tries)
            polls.push_back({socket.get(), POLLOUT, 0});
        auto until = deadline;
        if (!addresses.empty())
            until = until ? std::min(*until, next_start) : next_start;
        // Rounded up, as 0.4 ms cut to 0 would make the loop spin until the time comes.
        const auto timeout =
            until ? std::chrono::ceil<std::chrono::milliseconds>(*until - Clock::now()).count() : -1;
        // A time already past gives 0, because poll() takes a negative timeout as no limit.
        poll(polls.data(), polls.size(), static_cast<int>(until ? std::max(timeout, std::int64_t{0}) : -1));
        // Backwards, so that erasing a try moves only those already looked at and the places in
        // polls still match.
        for (std::size_t i = tries.size(); i-- > 0;) {
            if (!polls[i + 1].revents)
                continue;
            const int error = outcome(tries[i]);
            if (error == 0)
                return std::move(tries[i]);
            note_failure(error);
            tries.erase(tries.begin() + static_cast<std::ptrdiff_t>(i));
        }
    }
    return Fail(DialError{.gave_up = true});
}

} // namespace velith::tcp
