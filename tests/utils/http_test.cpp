/*
 * Tests the HTTP client against small local servers whose handlers play each awkward peer:
 * echoing, redirecting, flooding, falling silent or hanging up. A handler sends raw bytes and
 * returns true to keep the connection or false to end it, so connections() shows whether the
 * client reused one. Handlers run on other threads, and what they share with a test is atomic or a
 * synchronising object. A response is read as a stream, and what has been read is gone.
 */
#include "support/http_server.h"
#include "utils/http.h"
#include "utils/tasks.h"

#include <gtest/gtest.h>
#include <latch>

using namespace velith;
using namespace std::chrono_literals;
using test::HttpServer;

namespace {

// The fragment #c must stay with the client; the expected request lines end at "/a?b".
http::Request request(const HttpServer& server, std::string method = "GET", std::string_view body = "") {
    return {.method = std::move(method), .url = *Url::parse(server.url("/a?b#c")), .body = body};
}

// Reads at most 1 MiB and puts failures into the same text, so one comparison covers both.
std::string text_of(http::Response& response) {
    const auto body = response.read_all(1 << 20);
    return body ? std::string(as_text(*body)) : "failed: " + body.error();
}

TEST(Http, SendsWhatItWasGivenAndNothingElse) {
    const HttpServer server([](const std::string& request, const HttpServer::Send& send) {
        // Echoes the request as the body, behind an interim 100 answer that the client has to
        // skip. The X-Two header comes twice, in different case and once empty.
        send("HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 200 OK\r\nX-Two: a\r\nx-two: \r\nContent-Length: " +
             std::to_string(request.size()) + "\r\n\r\n" + request);
        return true;
    });
    const auto host = "Host: " + server.url("").substr(7) + "\r\n";
    const http::Client client;

    const struct {
        std::string method, body, received;
    } rows[] = {
        {"GET", "", "GET /a?b HTTP/1.1\r\n" + host + "Accept: */*\r\nX-Empty:\r\nX-One: 1\r\n\r\n"},
        {"DELETE", "", "DELETE /a?b HTTP/1.1\r\n" + host + "Accept: */*\r\nX-Empty:\r\nX-One: 1\r\n\r\n"},
        {"PUT", "",
         "PUT /a?b HTTP/1.1\r\n" + host + "Accept: */*\r\nX-Empty:\r\nX-One: 1\r\nContent-Length: 0\r\n\r\n"},
        {"PATCH",
         {"x\0y", 3},
         "PATCH /a?b HTTP/1.1\r\n" + host +
             "Accept: */*\r\nX-Empty:\r\nX-One: 1\r\nContent-Length: 3\r\n\r\n" + std::string("x\0y", 3)},
    };

    for (const auto& row : rows) {
        auto asked = request(server, row.method, row.body);
        asked.headers = {{"X-Empty", ""}, {"X-One", "1"}};
        auto response = client.send(asked);
        ASSERT_TRUE(response) << response.error();
        EXPECT_EQ(response->status, 200);
        EXPECT_EQ(text_of(*response), row.received);
        // The first read took the whole body, so nothing is left.
        EXPECT_EQ(text_of(*response), "");
        EXPECT_EQ(http::find(response->headers, "X-TWO"), "a");
        EXPECT_EQ(response->headers.size(), 3);
        EXPECT_EQ(response->headers[1].second, "");
    }
    // Four requests share one connection, which works because each body was read to its end.
    EXPECT_EQ(server.connections(), 1);

    auto bad = request(server);
    // A line break in a header's value or name, or in the method, could smuggle in further header
    // lines, so such a request is refused.
    bad.headers = {{"X", "1\r\nY: 2"}};
    EXPECT_EQ(client.send(bad).error(), "invalid header X");
    bad.headers = {{"X: 1\r\nY", "2"}};
    EXPECT_FALSE(client.send(bad));
    EXPECT_FALSE(client.send(request(server, "GET / HTTP/1.1\r\nX:")));
    // A URL scheme other than HTTP must not turn the client into a file reader.
    bad.url = *Url::parse("file:///etc/passwd");
    bad.headers.clear();
    EXPECT_FALSE(client.send(bad));
    bad.url = request(server).url;
    bad.url.path.append(9'000'000, 'a');
    EXPECT_FALSE(client.send(bad));
}

TEST(Http, NeverSendsPlainTextThroughAProxy) {
    const auto answer = [](const std::string&, const HttpServer::Send& send) {
        send("HTTP/1.1 204 No Content\r\n\r\n");
        return true;
    };
    // Both servers answer alike, so only the connection counts tell which way the request went.
    // The no_proxy variables are cleared, as they could otherwise explain why the proxy was
    // avoided.
    const HttpServer server(answer), proxy(answer);
    ::setenv("http_proxy", proxy.url().c_str(), 1);
    ::unsetenv("no_proxy");
    ::unsetenv("NO_PROXY");
    EXPECT_TRUE(http::Client().send(request(server)));
    ::unsetenv("http_proxy");
    EXPECT_EQ(server.connections(), 1);
    EXPECT_EQ(proxy.connections(), 0);
}

TEST(Http, HandsBackRedirectsAndKeepsNoCookie) {
    const HttpServer server([](const std::string& request, const HttpServer::Send& send) {
        // The second request follows an answer that set a cookie, and the client must not send it
        // back.
        EXPECT_EQ(request.find("Cookie"), request.npos);
        send("HTTP/1.1 302 Found\r\nLocation: /b\r\nSet-Cookie: a=b\r\nContent-Length: 0\r\n\r\n");
        return true;
    });
    const http::Client client;
    for (const std::string method : {"GET", "HEAD"}) {
        const auto response = client.send(request(server, method));
        ASSERT_TRUE(response) << response.error();
        EXPECT_EQ(response->status, 302);
        EXPECT_EQ(http::find(response->headers, "location"), "/b");
    }
}

TEST(Http, HoldsTheServerBackUntilSomebodyReads) {
    // Makes 40 MB, far more than the buffers between the two ends should take up.
    constexpr std::size_t pieces = 400, piece = 100'000;
    std::atomic<std::size_t> sent = 0;
    const HttpServer server([&](const std::string&, const HttpServer::Send& send) {
        send("HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(pieces * piece) + "\r\n\r\n");
        for (std::size_t i = 0; i < pieces; ++i, ++sent)
            send(std::string(piece, static_cast<char>('a' + i % 26)));
        return true;
    });
    const http::Client client;
    auto response = client.send(request(server));
    ASSERT_TRUE(response) << response.error();
    std::size_t before;
    // Waits until the count stands still for 50 ms. By then the server is stuck in send(), because
    // nobody has read the body.
    do {
        before = sent;
        std::this_thread::sleep_for(50ms);
    } while (before != sent);
    EXPECT_LT(sent, pieces);

    // Pieces of 100,000 bytes do not divide evenly into reads of 70,000, so some reads span two
    // pieces.
    Bytes buffer(70'000);
    std::size_t total = 0;
    bool in_order = true;
    while (const auto size = response->read(buffer).value()) {
        for (std::size_t i = 0; i < size; ++i, ++total)
            in_order = in_order && buffer[i] == 'a' + total / piece % 26;
    }
    EXPECT_EQ(total, pieces * piece);
    EXPECT_TRUE(in_order);

    auto refused = client.send(request(server));
    EXPECT_EQ(refused->read_all(1000).error(), "the answer is longer than 1000 bytes");
}

TEST(Http, EndsWithItsLimitsAndItsStopToken) {
    tasks::Event release;
    // A GET gets nothing at all, a POST gets the headers and two of five promised bytes. Both then
    // wait for release, after which the connection is closed.
    const HttpServer server([&](const std::string& request, const HttpServer::Send& send) {
        if (request.starts_with("POST"))
            send("HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nab");
        return !release.wait();
    });
    // The four clients differ in limits: none, 50 ms of silence, 50 ms for the whole exchange, and
    // 2 s of silence.
    const http::Client patient, silent({.silence = 50ms}), quick({.whole = 50ms}), sparing({.silence = 2s});
    EXPECT_EQ(silent.send(request(server)).error(), "no answer within 0.05 seconds");
    EXPECT_FALSE(quick.send(request(server)));

    // The headers arrive at once, so send() succeeds and the limit strikes during the body. A
    // second read must repeat the failure instead of passing for the end of the body.
    auto body = sparing.send(request(server, "POST"));
    EXPECT_EQ(text_of(body.value()), "failed: no answer within 2 seconds");
    EXPECT_EQ(text_of(body.value()), "failed: no answer within 2 seconds");

    std::stop_source source;
    // Requests the stop from another thread while send() is waiting, as this client has no time
    // limit that could end the wait.
    tasks::Task stopper([&](const std::stop_token&) {
        std::this_thread::sleep_for(20ms);
        source.request_stop();
    });
    EXPECT_EQ(patient.send(request(server), source.get_token()).error(), "cancelled");

    auto cut = patient.send(request(server, "POST"));
    // Ends the connection after two of five bytes, which has to be an error and not a short body.
    release.set();
    EXPECT_TRUE(text_of(*cut).starts_with("failed: "));
}

TEST(Http, ServesManyThreadsAtOnce) {
    const HttpServer server([](const std::string& request, const HttpServer::Send& send) {
        send("HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n3\r\nabc\r\n");
        // The last byte of the request is its one-byte body, the thread's name, so an answer given
        // to the wrong thread would show. The trailer must not appear in the body.
        send("1\r\n" + request.substr(request.size() - 1) + "\r\n0\r\nX-Trailer: 1\r\n\r\n");
        return true;
    });
    const http::Client client;
    std::vector<tasks::Task> threads;
    for (char name = 'A'; name < 'M'; ++name)
        threads.emplace_back([&, name](const std::stop_token& stop) {
            for (int i = 0; i < 10; ++i) {
                auto response = client.send(request(server, "POST", {&name, 1}), stop);
                ASSERT_TRUE(response) << response.error();
                EXPECT_EQ(text_of(*response), std::string("abc") + name);
            }
        });
    for (auto& thread : threads)
        thread.wait();
    // Twelve threads make 120 requests; at most 60 connections means that many were reused.
    EXPECT_LE(server.connections(), 12 * 10 / 2);
}

// As after a laptop has changed its network: whatever was open leads nowhere.
TEST(Http, WhereOneConnectionHasBrokenThoseBesideItHoldUpNobody) {
    constexpr int lines = 4;
    // The first handlers wait here for one another, which forces four connections to be open at
    // once instead of one being reused.
    std::latch all_are_open(lines);
    std::atomic<bool> is_elsewhere = false;
    std::atomic<int> lost = 0;
    const HttpServer server([&](const std::string&, const HttpServer::Send& send) {
        thread_local bool is_old = false; // each connection has a thread
        // Counts the request as lost and hangs up without an answer, as a dead connection would.
        if (is_elsewhere && is_old)
            return ++lost, false;
        if (!is_elsewhere) {
            is_old = true;
            all_are_open.arrive_and_wait();
        }
        send("HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok");
        return true;
    });
    const http::Client client;
    const auto ask = [&] {
        auto response = client.send(request(server));
        return response ? text_of(*response) : response.error();
    };
    {
        std::vector<tasks::Task> threads;
        for (int i = 0; i < lines; ++i)
            threads.emplace_back([&](const std::stop_token&) { EXPECT_EQ(ask(), "ok"); });
    }
    // Set after the block above has ended its tasks, so that the four connections are idle by now.
    is_elsewhere = true;
    for (int i = 0; i < lines; ++i)
        EXPECT_EQ(ask(), "ok");
    // The first request fails on an old connection and is repeated on a new one, and the three old
    // ones beside it are given up with it. Were they kept, the later requests could each lose time
    // on one, up to four losses. Four old connections and one new make five.
    EXPECT_EQ(lost, 1);
    EXPECT_EQ(server.connections(), lines + 1);
}

} // namespace
