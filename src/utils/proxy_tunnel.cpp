/*
 * Lets libcurl do the handshake with the proxy and then keeps only the connected socket.
 * dial_through() sets up a connect-only transfer whose time limit comes from the deadline and
 * whose progress callback watches the stop token, runs it, and returns a copy of the socket.
 * proxy_from_environment() finds a proxy address of the kind it takes.
 */
#include "utils/proxy_tunnel.h"

#include "utils/fatal.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <curl/curl.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <memory>

namespace velith::http {

std::optional<std::string> proxy_from_environment() {
    // An empty variable counts as unset: with https_proxy empty, the search goes on to
    // HTTPS_PROXY.
    for (const char* name : {"https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"})
        if (const char* proxy = std::getenv(name); proxy && *proxy)
            return proxy;
    return std::nullopt;
}

Result<Descriptor, tcp::DialError> dial_through(const std::string& proxy, const std::string& host, int port,
                                                const std::stop_token& stop,
                                                std::chrono::steady_clock::time_point deadline) {
    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> easy(curl_easy_init(), curl_easy_cleanup);
    if (!easy)
        fatal("the HTTP client could not be built");
    const auto set = [&](CURLoption option, auto value) { curl_easy_setopt(easy.get(), option, value); };
    // Rounded up, and raised to at least 1 below, because libcurl takes 0 as no limit: 0.3 ms left
    // gives 1, and so does a deadline 5 ms past.
    const auto left =
        std::chrono::ceil<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now());
    std::array<char, CURL_ERROR_SIZE> error{};
    // The scheme only says that the library is to leave TLS to the caller.
    set(CURLOPT_URL, fmt::format("http://{}:{}", host, port).c_str());
    set(CURLOPT_PROXY, proxy.c_str());
    set(CURLOPT_HTTPPROXYTUNNEL, 1L);
    set(CURLOPT_CONNECT_ONLY, 1L);
    set(CURLOPT_TIMEOUT_MS, std::max(1L, static_cast<long>(left.count())));
    set(CURLOPT_ERRORBUFFER, error.data());
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_QUICK_EXIT, 1L); // else a silent name server holds up whoever cancels
    set(CURLOPT_NOPROGRESS, 0L);
    set(CURLOPT_XFERINFODATA, &stop);
    set(
        CURLOPT_XFERINFOFUNCTION, +[](void* stop, curl_off_t, curl_off_t, curl_off_t, curl_off_t) -> int {
            return static_cast<const std::stop_token*>(stop)->stop_requested();
        });

    const auto outcome = curl_easy_perform(easy.get());
    // A passed deadline and a requested stop look the same to the caller; the callback's nonzero
    // result is what causes the second.
    if (outcome == CURLE_OPERATION_TIMEDOUT || outcome == CURLE_ABORTED_BY_CALLBACK)
        return Fail(tcp::DialError{.gave_up = true});
    if (outcome != CURLE_OK)
        return Fail(tcp::DialError{error[0] ? error.data() : curl_easy_strerror(outcome)});
    curl_socket_t socket = CURL_SOCKET_BAD;
    curl_easy_getinfo(easy.get(), CURLINFO_ACTIVESOCKET, &socket);
    return Descriptor(::fcntl(socket, F_DUPFD_CLOEXEC, 0)); // the library closes its own
}

} // namespace velith::http
