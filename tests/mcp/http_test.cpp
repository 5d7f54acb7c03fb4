/*
 * Starts real servers on local ports and talks to them over sockets, mostly with handlers that
 * work in two steps. The first step sees the head and either refuses or returns a function, which
 * then gets the body and makes the answer. Limits on sizes, times and connections are set very low
 * or very high, so that a test meets the one it is about and not another. Where handlers block,
 * shared events fix the order: the test waits until a handler has begun before it goes on, and
 * releases it later.
 */
#include "mcp/served.h"
#include "support/comes_true.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

namespace velith::mcp {
namespace {

using namespace std::chrono_literals;
using namespace support;

// Tells the path, a header and the body; "/closed" is refused.
Result<BodyHandler, Response> echo(const Head& head) {
    if (head.path == "/closed")
        return Fail(Response::plain(403, "no"));
    // The returned function refers to the head and doesn't copy it, so the head has to outlive the
    // reading of the body.
    return [&head](std::string_view body) {
        return Response::plain(200,
                               fmt::format("{} {} {}", head.path, head.header("x-name").value_or("-"), body));
    };
}

// A head without a length; the tests add chunks in hexadecimal sizes, up to the chunk of size 0
// that ends the body.
const std::string chunked = "POST / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n";

TEST(Http, ReadsRequestsAndRefusesWhatIsTooLarge) {
    // The limit of 10 bytes counts the body alone and is inclusive: 10 pass, and 11 are refused.
    const Served served(echo, {.body = 10});
    const std::string too_large = "413 Payload Too Large: request body exceeds 10 bytes";
    // Names of headers match in any case, and of two equal ones the first counts. The chunks of 3
    // and 7 bytes just fit, and an X-Name after the last chunk is not taken for a header. Chunks
    // of 6 and 5 bytes make 11 and are refused, as is a chunk whose size line goes on for 100,000
    // characters without an end. Two lengths that contradict each other leave the end of the body
    // unclear, so that request is refused as bad.
    const std::pair<std::string, std::string> cases[] = {
        {http_request("POST /a?b=c", "X-NAME: one\r\nX-Name: two\r\n", "0123456789"),
         "200 /a one 0123456789"},
        {"GET / HTTP/1.1\r\n\r\n", "200 / - "},
        {chunked + "3\r\nabc\r\n7\r\ndefghij\r\n0\r\nX-Name: late\r\n\r\n", "200 / - abcdefghij"},
        {http_request("POST /", "", "0123456789a"), too_large},
        {chunked + "6\r\nabcdef\r\n5\r\nghijk\r\n0\r\n\r\n", too_large},
        {chunked + "1;" + std::string(100'000, 'x'), too_large},
        // The head decides first, and its answer arrives although the body is never read.
        {http_request("POST /closed", "", std::string(3'000'000, 'x')), "403 no"},
        {"nonsense\r\n\r\n", "400 Bad Request"},
        {"POST / HTTP/1.1\r\nContent-Length: 1\r\nContent-Length: 2\r\n\r\nab", "400 Bad Request"},
        {http_request("GET /", "X-Name: " + std::string(100'000, 'x') + "\r\n"),
         "431 Request Header Fields Too Large"},
    };
    for (const auto& [request, expected] : cases)
        EXPECT_EQ(round_trip(served.port, request).brief(), expected) << request.substr(0, 100);
}

TEST(Http, ServesOneRequestAfterTheOther) {
    const Served served(echo);
    const auto socket = connect_to(served.port);
    const std::string large(3'000'000, 'x');
    // Three requests are sent before any answer is read. The answers must come in the same order,
    // and the refusal of the second must not end the connection or lose the start of the third.
    send_all(socket, http_request("POST /1", "", "a") + http_request("GET /closed", "") +
                         http_request("POST /2", "", large));
    EXPECT_EQ(receive_response(socket).brief(), "200 /1 - a");
    EXPECT_EQ(receive_response(socket).brief(), "403 no");
    // Compared inside EXPECT_TRUE, because EXPECT_EQ would print the 3,000,000 characters if it
    // failed.
    EXPECT_TRUE(receive_response(socket).brief() == "200 /2 - " + large);

    // Single bytes make the server take up its reading at each point of the head and of the
    // chunks, in the middle of a line end too.
    for (const char c : chunked + "2\r\nab\r\n0\r\n\r\n")
        send_all(socket, {&c, 1});
    EXPECT_EQ(receive_response(socket).brief(), "200 / - ab");

    send_all(socket,
             "POST /3 HTTP/1.1\r\nExpect: 100-continue\r\nConnection: close\r\nContent-Length: 1\r\n\r\n");
    // The client holds its body back until this interim answer arrives. If the server waited for
    // the body first, both would wait for each other.
    EXPECT_EQ(receive_response(socket).head, "HTTP/1.1 100 Continue\r\n\r\n");
    send_all(socket, "b");
    EXPECT_EQ(receive_response(socket).brief(), "200 /3 - b");
    // An empty read means that the server closed the connection, as the last request asked.
    EXPECT_EQ(receive_all(socket.get()), "");
}

TEST(Http, RefusesOtherUsers) {
    if (::geteuid() != 0)
        GTEST_SKIP() << "only root can pass for somebody else";
    // The handler runs on another thread than the test, so the count has to be atomic.
    std::atomic<int> served_requests = 0;
    const Served served([&](const Head& head) {
        ++served_requests;
        return echo(head);
    });
    const auto request = http_request("GET /", "");
    std::thread([&] {
        // The system call changes this thread alone, which no function of the C library does.
        ASSERT_EQ(::syscall(SYS_setresuid, -1, 65534, -1), 0);
        EXPECT_EQ(round_trip(served.port, request).brief(),
                  "403 velith's agent server answers only programs of its own user.");
    }).join();
    // The refusal comes before the handler sees anything of the request. The thread has been
    // joined by now, so the count is final.
    EXPECT_EQ(served_requests, 0);
}

TEST(Http, ServesProgramsThatComeThroughIPv6Sockets) {
    const Served served(echo);
    const Descriptor socket(::socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in6 address{.sin6_family = AF_INET6, .sin6_port = htons(served.port)};
    // The address is an IPv4 one in IPv6 form: the connection runs over IPv4, while the client's
    // socket belongs to the IPv6 family. Such a client is one of the same user and must get 200,
    // not the refusal for strangers.
    ASSERT_EQ(::inet_pton(AF_INET6, "::ffff:127.0.0.1", &address.sin6_addr), 1);
    ASSERT_EQ(::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    send_all(socket, http_request("GET /", ""));
    EXPECT_EQ(receive_response(socket).brief(), "200 / - ");
}

TEST(Http, EndsSilentConnections) {
    const Served served(echo, {.idle = 10ms, .stall = 10ms});
    // The client falls silent at three points: before the first byte, within the head, and with
    // one of two promised body bytes sent. The connection is then closed without any answer.
    for (const std::string said : {"", "POST / HT", "POST / HTTP/1.1\r\nContent-Length: 2\r\n\r\na"}) {
        const auto socket = connect_to(served.port);
        send_all(socket, said);
        EXPECT_EQ(receive_all(socket.get()), "");
    }
}

TEST(Http, HoldsOnlySoManyConnectionsAndStrangersKeepNobodyOut) {
    // With an hour for both times, nothing ends by waiting too long, so whatever closes here is
    // closed for the sake of the limit of 2.
    const Served served(echo, {.connections = 2, .idle = 1h, .stall = 1h});
    // Asking for "100 Continue" shows from outside that the head was accepted. The body is still
    // owed when this returns, so the connection stays in use.
    const auto admitted = [&] {
        auto socket = connect_to(served.port);
        send_all(socket, "POST / HTTP/1.1\r\nExpect: 100-continue\r\nContent-Length: 1\r\n\r\n");
        EXPECT_EQ(receive_response(socket).brief(), "100 ");
        return socket;
    };
    const auto first = admitted();
    // One says nothing, one stops within its head, and one is refused. None of them gets past its
    // head, and together with the first client they are more than the limit.
    std::vector<Descriptor> strangers;
    for (const auto* said : {"", "POST / HT", "GET /closed HTTP/1.1\r\n\r\n"})
        send_all(strangers.emplace_back(connect_to(served.port)), said);
    const auto second = admitted();
    for (const auto& stranger : strangers)
        receive_all(stranger.get()); // until it is closed

    // Now two admitted clients hold both places, and these are not given up for a newcomer. The
    // first one can still finish its request below.
    EXPECT_EQ(round_trip(served.port, http_request("GET /", "")).brief(), "no answer");
    send_all(first, "a");
    EXPECT_EQ(receive_response(first).brief(), "200 / - a");
}

TEST(Http, KeepsAStreamAliveForAsLongAsItGoesOn) {
    const Served served(
        [](const Head&) -> Result<BodyHandler, Response> {
            return [](std::string_view) {
                // "left" lives in the function itself, so it must be mutable. It gives true for 2
                // and for 1 and false at 0, which makes two signs of life.
                return Response{.body = "first\n\n", .goes_on = [left = 2] mutable { return left-- > 0; }};
            };
        },
        {.keep_alive = 1ms});
    const auto socket = connect_to(served.port);
    send_all(socket, http_request("GET /", ""));
    // There is no length in the head, so the closing of the connection marks the end. Each ":"
    // line is one sign of life, which readers of event streams ignore.
    EXPECT_EQ(receive_all(socket.get()), "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\nfirst\n\n:\n\n:\n\n");
}

TEST(Http, LetsRequestsInThoughStreamsTakeAllConnections) {
    const Served served(
        [](const Head& head) -> Result<BodyHandler, Response> {
            return [&head](std::string_view) {
                return head.path == "/" ? Response::plain(200, "here")
                                        : Response{.body = "first\n\n", .goes_on = [] { return true; }};
            };
        },
        {.connections = 2});
    const auto first = connect_to(served.port), second = connect_to(served.port);
    // Waiting for the first text of each stream makes sure that both are running, and fill the
    // limit of 2, before the third client comes.
    for (const auto* stream : {&first, &second}) {
        send_all(*stream, http_request("GET /stream", ""));
        receive_until(*stream, "first\n\n");
    }
    EXPECT_EQ(round_trip(served.port, http_request("GET /", "")).brief(), "200 here");
}

TEST(Http, LetsRequestsInThoughNobodyReadsTheAnswers) {
    const Served served(
        [](const Head& head) -> Result<BodyHandler, Response> {
            return [&head](std::string_view) {
                // 50,000,000 bytes are far more than the buffers of a socket hold, so the sending
                // gets stuck while the client doesn't read.
                return Response::plain(200, head.path == "/" ? "here" : std::string(50'000'000, 'x'));
            };
        },
        {.connections = 2, .stall = 1h});
    // Both stay open to the end of the test. If they closed earlier, their places would be free
    // and the last check would prove nothing.
    const auto first = connect_to(served.port), second = connect_to(served.port);
    for (const auto* reader : {&first, &second}) {
        send_all(*reader, http_request("GET /long", ""));
        // Stops reading once the head has arrived, so the answer has begun but can't be finished.
        // With an hour allowed for stalling, time doesn't free the places either.
        receive_until(*reader, "\r\n\r\n");
    }
    EXPECT_EQ(round_trip(served.port, http_request("GET /", "")).brief(), "200 here");
}

TEST(Http, HoldsOnlySoMuchOfAllBodies) {
    // Shared and captured by value, so the handler owns its part of the events, however long it
    // runs.
    const auto begun = std::make_shared<tasks::Event>(), released = std::make_shared<tasks::Event>();
    const Served served(
        [=](const Head& head) -> Result<BodyHandler, Response> {
            return [=, &head](std::string_view body) {
                if (head.path == "/wait") {
                    begun->set();
                    released->wait();
                }
                return Response::plain(200, std::string(body));
            };
        },
        {.bodies = 15});
    const auto waiting = connect_to(served.port);
    send_all(waiting, http_request("POST /wait", "", "0123456789"));
    // From here on the 10 bytes are surely held, since the handler has been given the body.
    begun->wait();
    // 10 bytes are held and 6 more would make 16, over the 15 allowed for all together. Further
    // down, 5 bytes fit exactly.
    EXPECT_EQ(round_trip(served.port, http_request("POST /", "", "012345")).brief(),
              "503 Too many large requests at once. Try again.");
    // A body counts until its connection has ended, which can be a moment after the answer.
    const auto is_taken = [&](const std::string& body) {
        return comes_true([&] {
            return round_trip(served.port, http_request("POST /", "", body)).brief() == "200 " + body;
        });
    };
    EXPECT_TRUE(is_taken("01234"));
    released->set();
    EXPECT_EQ(receive_response(waiting).brief(), "200 0123456789");
    // 15 bytes take up the whole allowance, so this succeeds only once everything that was counted
    // before has been given back.
    EXPECT_TRUE(is_taken("0123456789abcde"));
}

TEST(Http, StopsWithoutWaitingForItsHandlers) {
    // The handler is still waiting when the listener is gone, so it has to keep these events alive
    // itself.
    const auto begun = std::make_shared<tasks::Event>(), released = std::make_shared<tasks::Event>();
    Served served([=](const Head& head) {
        begun->set();
        released->wait();
        return echo(head);
    });
    // The port is taken by the running server, and a second one must report that as an error.
    EXPECT_EQ(serve_http(served.port, echo).error().code, EADDRINUSE);
    const auto socket = connect_to(served.port);
    send_all(socket, http_request("GET /", ""));
    begun->wait();
    // Ends the server while its handler still waits for "released". If stopping waited for
    // handlers, the test would hang here, as the event is set only in its last line.
    served.listener = {};
    EXPECT_EQ(receive_all(socket.get()), "");

    // The same port can be used again at once, although the old handler hasn't returned.
    const auto next = serve_http(served.port, echo);
    EXPECT_EQ(round_trip(served.port, http_request("GET /", "")).brief(), "200 / - ");
    // Lets the old handler finish, after its server is gone and another has answered in its place.
    released->set();
}

} // namespace
} // namespace velith::mcp
