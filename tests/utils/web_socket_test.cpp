/*
 * Runs the WebSocket client against scripted servers on this machine and checks what it sends,
 * reports and refuses. A function given to ScriptedPeer plays the server's side on a Line, while
 * the test connects and lets run() deliver events until the connection is over. The TLS and proxy
 * tests do the same with certificates made on the spot. Those two set environment variables for
 * the whole process and clear them at the end, so they must not overlap with other connections
 * made in it.
 */
#include "support/command.h"
#include "support/scripted_peer.h"
#include "support/temporary_folder.h"
#include "utils/http.h"
#include "utils/tasks.h"
#include "utils/text.h"
#include "utils/web_socket.h"

#include <fmt/format.h>
#include <future>
#include <gtest/gtest.h>

namespace velith::web_socket {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using support::Line;
using support::ScriptedPeer;

// Only a failure to connect comes back to the caller; the URL is unwrapped here and has to be one
// that parses.
auto connect(const std::string& url, std::chrono::milliseconds timeout = 1min) {
    return Socket::connect(Url::parse(url).value(), timeout);
}

// All events until the socket has ended.
std::string events_of(Socket& socket, const std::stop_token& stop = {}) {
    // One string records kind, order and number of the events, so a second ending, or an event
    // after the ending, would show up in the comparison.
    std::string events;
    socket.run(
        [&](Event event) {
            if (const auto* message = std::get_if<Message>(&event))
                events += message->data + ";";
            else if (const auto* closed = std::get_if<Closed>(&event))
                events += fmt::format("closed {} {};", closed->code, closed->reason);
            else
                events += "failed;";
        },
        stop);
    return events;
}

TEST(WebSocket, TellsEachWayOfEndingOnce) {
    const std::pair<std::function<void(Line&)>, std::string> rows[] = {
        {[](Line& line) {
             // The two bytes are the close code in network order: 0x0f * 256 + 0xa1 = 4001. The
             // literal is split because the b of "bye" would otherwise be read as a further hex
             // digit.
             line.send(Line::close, "\x0f\xa1"
                                    "bye"),
                 line.receive();
         },
         "closed 4001 bye;"},
        {[](Line& line) { line.send(Line::close), line.wait_for_end(); }, "closed 1005 ;"},
        {[](Line&) {}, "closed 1006 connection closed;"},
        {[](Line& line) { line.send(Line::text, "\xff"), line.receive(); }, "failed;"},
        // The head of a message of 1 MiB.
        {[](Line& line) { line.write("\x81\x7f\0\0\0\0\0\x10\0\0"s), line.receive(); }, "failed;"},
    };
    // The rows share one opening exchange and differ in how the server ends it. In the last row
    // 0x7f announces an eight-byte length, here 0x100000, and no payload follows, so the client
    // has to fail on the head alone. The s suffix keeps the zero bytes in that literal.
    for (const auto& [ending, expected] : rows) {
        const ScriptedPeer server([&](Line& line) {
            const auto head = line.upgrade();
            EXPECT_TRUE(head.starts_with("GET /ws?a=b HTTP/1.1\r\nHost: 127.0.0.1:")) << head;
            // A header line added to the request or lost from it changes this count.
            EXPECT_EQ(text::count_lines(head), 7) << head;
            EXPECT_EQ(line.receive(), Line::Frame(Line::text, "first"));
            line.send(Line::text, "one");
            // Neither this binary frame nor the ping appears among the expected events: the first
            // is dropped, the second is answered by the client itself.
            line.send(Line::binary, "unheard");
            line.send(Line::ping, "p");
            EXPECT_EQ(line.receive(), Line::Frame(Line::pong, "p"));
            line.send(Line::text, "two");
            ending(line);
        });
        const auto socket = connect(server.url("ws") + "/ws?a=b").value();
        ASSERT_TRUE(socket->send_first("first"));
        EXPECT_EQ(events_of(*socket), "one;two;" + expected);
        // Once the ending has been told, a message can no longer be queued, and send() says so.
        EXPECT_FALSE(socket->send("late"));
    }
}

TEST(WebSocket, SendsWhatManyThreadsQueuedInOrderAndThenCloses) {
    constexpr int senders = 4, each = 200;
    tasks::Event all_read;
    std::promise<Line::Frame> last;
    const ScriptedPeer server([&](Line& line) {
        line.upgrade();
        // Holds for each sender the number expected next. "b17" belongs to index 1 and must arrive
        // when next[1] is 17. Order is checked within one sender only, as the threads interleave
        // freely.
        int next[senders] = {};
        for (int i = 0; i < senders * each; ++i) {
            const auto text = line.receive().second;
            // A text without both a name and a number must not reach the indexing below.
            ASSERT_GE(text.size(), 2);
            EXPECT_EQ(text.substr(1), std::to_string(next[text[0] - 'a']++));
        }
        // Set after the 800th message, so the close() that waits for it cannot overtake a queued
        // one.
        all_read.set();
        last.set_value(line.receive());
        // Sent after the client's close frame has arrived, so it must not turn into an event; the
        // final comparison expects none.
        line.send(Line::text, "unheard");
        line.wait_for_end(); // the close frame is never answered
    });
    const auto socket = connect(server.url("ws")).value();
    // run() blocks until the socket has ended, hence a thread of its own while this one starts the
    // senders and closes.
    auto events = std::async(std::launch::async, [&] { return events_of(*socket); });
    // Declared after the socket, so the threads are joined before the socket they refer to is
    // destroyed.
    std::vector<std::jthread> threads;
    // The name is captured by value because the loop goes on changing it while the threads run.
    for (char name = 'a'; name < 'a' + senders; ++name)
        threads.emplace_back([&, name] {
            for (int i = 0; i < each; ++i)
                EXPECT_TRUE(socket->send(WipedString(name + std::to_string(i))));
        });
    all_read.wait();
    socket->close();
    EXPECT_EQ(last.get_future().get(), Line::Frame(Line::close, ""));
    EXPECT_EQ(events.get(), "");
}

TEST(WebSocket, HearsAServerThatSendsWithoutEndAHundredTimesASecond) {
    std::atomic<bool> is_over = false;
    const ScriptedPeer server([&](Line& line) {
        line.upgrade();
        while (!is_over)
            line.send(Line::text, "x");
    });
    const auto socket = connect(server.url("ws")).value();
    const auto start = std::chrono::steady_clock::now();
    int heard = 0;
    socket->run([&](const Event&) {
        // Compared with == so that close() is called once, even if further messages still arrive.
        // It is called from inside the handler, which run() has to allow.
        if (++heard == 30)
            socket->close();
    });
    // Ends the server's sending loop, which otherwise has no end of its own.
    is_over = true;
    // At a hundred messages a second they are 10 ms apart. Thirty messages have 29 gaps between
    // them, which makes 290 ms at the least.
    EXPECT_GE(std::chrono::steady_clock::now() - start, 290ms);
}

TEST(WebSocket, GivesUpOnServersThatDoNotPlayAlong) {
    // Accepts the connection and says nothing, so ws waits for the answer to its upgrade and wss
    // already for the TLS handshake. The one time limit has to cover both.
    const ScriptedPeer silent([](Line& line) { line.wait_for_end(); });
    EXPECT_EQ(connect(silent.url("ws"), 50ms).error(), "no answer within 0.05 s");
    EXPECT_EQ(connect(silent.url("wss"), 50ms).error(), "no answer within 0.05 s");
    EXPECT_EQ(connect("ws://127.0.0.1:1").error(), "Connection refused");
    // An ordinary HTTP answer, even a well-formed one, does not open a socket.
    const ScriptedPeer plain([](Line& line) {
        line.read_head();
        line.write("HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\n\r\n");
    });
    EXPECT_FALSE(connect(plain.url("ws")));

    std::stop_source source;
    // The stop is requested only after the client's message has arrived, so it meets a connection
    // in use. It ends run() without an event, unlike an ending that comes from the server.
    const ScriptedPeer idle([&](Line& line) {
        line.upgrade();
        line.receive();
        source.request_stop();
        line.wait_for_end();
    });
    const auto socket = connect(idle.url("ws")).value();
    socket->send("stop now");
    EXPECT_EQ(events_of(*socket, source.get_token()), "");

    // A frame that breaks the rules arrives while the client is closing.
    const ScriptedPeer broken([](Line& line) {
        line.upgrade();
        // One write carries a complete text message and the bytes behind it, so those are already
        // under way when the handler calls close() on the first event.
        line.write("\x81\x01"
                   "a\x02\x01"
                   "b\x44\x44");
        line.wait_for_end();
    });
    const auto closing = connect(broken.url("ws")).value();
    // Nothing is compared here: the test passes when run() returns.
    closing->run([&](const Event&) { closing->close(); });
}

TEST(Tls, BothClientsWantAKnownAuthorityAndTheRightName) {
    const support::TemporaryFolder folder;
    const auto file = [&](const std::string& name) { return (folder.path() / (name + ".pem")).string(); };
    // Key and certificate both go to standard output and land in one file, which is why a single
    // path can serve as -CA, as -CAkey and as the server's certificate.
    const auto issue = [&](const std::string& name, const std::string& options) {
        support::output_of(
            fmt::format("openssl req -x509 -newkey ed25519 -noenc -subj /CN={} {} -keyout - > {}", name,
                        options, file(name)));
    };
    issue("authority", "");
    // Names the authority's file as signer, so "authority" has to be issued before a certificate
    // that uses these options.
    const auto signed_for = [&](const std::string& name) {
        return fmt::format("-CA {0} -CAkey {0} -addext subjectAltName={1}", file("authority"), name);
    };
    issue("by-name", signed_for("DNS:localhost"));
    issue("by-address", signed_for("IP:127.0.0.1"));
    issue("other", signed_for("DNS:other.example"));
    // Carries the right name but is not signed by the authority, so a refusal can only come from
    // the missing trust.
    issue("self-made", "-addext subjectAltName=DNS:localhost");
    ::setenv("SSL_CERT_FILE", file("authority").c_str(), 1);

    const struct {
        std::string certificate, host;
        bool accepted;
    } rows[] = {
        {"by-name", "localhost", true},    {"by-name", "127.0.0.1", false},
        {"by-address", "127.0.0.1", true}, {"by-address", "localhost", false},
        {"other", "localhost", false},     {"self-made", "localhost", false},
    };

    for (const auto& [certificate, host, accepted] : rows) {
        SCOPED_TRACE(certificate + " at " + host);
        const ScriptedPeer server(
            [](Line& line) {
                // The same peer serves both clients: a head without "Upgrade" comes from the HTTP
                // client and gets an empty 204 answer.
                if (!line.upgrade().contains("Upgrade"))
                    line.write("HTTP/1.1 204 No Content\r\n\r\n");
            },
            file(certificate));
        EXPECT_EQ(http::Client().send({.url = *Url::parse(server.url("https", host))}).has_value(), accepted);
        const auto socket = connect(server.url("wss", host));
        // An accepted socket then reports 1006, the code for an end without a close frame, since
        // the peer's function returns right after the upgrade.
        ASSERT_EQ(socket.has_value(), accepted);
        if (socket)
            EXPECT_EQ(events_of(**socket), "closed 1006 connection closed;");
        else
            EXPECT_TRUE(socket.error().starts_with("certificate refused: ")) << socket.error();
    }
    ::unsetenv("SSL_CERT_FILE");
}

TEST(WebSocket, GoesThroughTheProxyThatRequestsUse) {
    const support::TemporaryFolder folder;
    const auto file = (folder.path() / "server.pem").string();
    // The certificate signs itself and is also named in SSL_CERT_FILE, so it acts as its own
    // authority.
    support::output_of("openssl req -x509 -newkey ed25519 -noenc -subj /CN=a -addext "
                       "subjectAltName=DNS:localhost -keyout - > " +
                       file);
    const ScriptedPeer server(
        [](Line& line) {
            line.upgrade();
            line.send(Line::text, line.receive().second);
            line.send(Line::close);
            line.wait_for_end();
        },
        file);
    const auto url = server.url("wss", "localhost");
    const auto address = url.substr(6);
    std::atomic<int> tunnels = 0;
    const ScriptedPeer proxy([&](Line& near) {
        ++tunnels;
        const auto head = near.read_head();
        EXPECT_TRUE(head.starts_with("CONNECT " + address + " HTTP/1.1\r\n")) << head;
        // Connects to the server before answering 200, so the tunnel is open when the client
        // starts its handshake.
        const auto far = support::connect_to(std::stoi(address.substr(address.find(':') + 1)));
        near.write("HTTP/1.1 200 OK\r\n\r\n");
        // Copies from server to client while the loop below copies the other way; TLS needs both
        // directions at once.
        const std::jthread back([&] {
            for (char byte; ::recv(far.get(), &byte, 1, 0) == 1;)
                near.write({&byte, 1});
        });
        // An empty read means that the client has gone. The shutdown that follows wakes the recv()
        // in the other thread, which could otherwise not be joined.
        for (std::string byte; !(byte = near.read(1)).empty();)
            ::send(far.get(), byte.data(), 1, MSG_NOSIGNAL);
        ::shutdown(far.get(), SHUT_RDWR);
    });
    ::setenv("SSL_CERT_FILE", file.c_str(), 1);
    ::setenv("https_proxy", proxy.url("http").c_str(), 1);
    ::unsetenv("no_proxy");
    ::unsetenv("NO_PROXY");
    // The first round has no exemption and goes through the proxy; the second exempts localhost
    // and connects directly. Both see the same events, so the tunnel count of 1 is what tells them
    // apart. Any exemption from the caller's environment was cleared above, as it would spoil the
    // first round.
    for (const bool is_exempt : {false, true}) {
        if (is_exempt)
            ::setenv("no_proxy", "localhost", 1);
        const auto socket = connect(url);
        ASSERT_TRUE(socket) << socket.error();
        ASSERT_TRUE((*socket)->send_first("hello"));
        EXPECT_EQ(events_of(**socket), "hello;closed 1005 ;");
    }
    for (const char* name : {"SSL_CERT_FILE", "https_proxy", "no_proxy"})
        ::unsetenv(name);
    EXPECT_EQ(tunnels, 1);
}

} // namespace
} // namespace velith::web_socket
