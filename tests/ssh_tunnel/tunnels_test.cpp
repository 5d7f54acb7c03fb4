#include "ssh/tunnel/commands/commands.h"
#include "ssh/tunnel/commands/quit_question.h"
#include "support/connecting_program.h"
#include "support/ssh_server.h"

#include <gtest/gtest.h>

namespace velith::ssh::tunnel {
namespace {

using namespace std::chrono_literals;
using namespace support;

// Answers every connection with all that it was sent, once that has ended.
class Echo {
  public:
    int port() const { return port_of(listener_.get()); }

  private:
    Descriptor listener_ = listen_on_loopback();
    tasks::Task task_{[this](const std::stop_token& stop) {
        const std::stop_callback on_stop(stop, [&] { shutdown(listener_.get(), SHUT_RDWR); });
        while (const Descriptor client{accept(listener_.get(), nullptr, nullptr)}) {
            const auto text = receive_all(client.get());
            (void)send(client.get(), text.data(), text.size(), MSG_NOSIGNAL);
        }
    }};
};

Descriptor connect_to(int port) {
    const sockaddr_in address{.sin_family = AF_INET,
                              .sin_port = htons(static_cast<std::uint16_t>(port)),
                              .sin_addr = {htonl(INADDR_LOOPBACK)}};
    Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
        return {};
    return socket;
}

// What comes back through a port; "refused" when nobody listens there.
std::string echo_through(int port, const std::string& text = "hello") {
    const auto socket = connect_to(port);
    if (!socket)
        return "refused";
    (void)send(socket.get(), text.data(), text.size(), MSG_NOSIGNAL);
    shutdown(socket.get(), SHUT_WR);
    return receive_all(socket.get());
}

int free_port() {
    return port_of(listen_on_loopback().get());
}

class Tunnels : public testing::Test, protected ConnectingProgram {
  protected:
    Tunnels() {
        register_commands(commands_);
        scope_.on_reset(account_scope::Holding::tunnels,
                        [this](auto& change) { tunnels_.reset_for_owner(change.epoch); });
        sessions_.hooks.gone = [&tunnels = tunnels_](const std::string& id) { tunnels.session_ended(id); };
        tunnels_.on_change = [&changes = changes_] {
            ++*changes.lock();
            changes.notify();
        };
        sign_in("nobody"); // so that the forwards get to know their account, too
        sign_in("u1");
        load("h1", server_.port());
    }

    ~Tunnels() override { sign_in("nobody"); }

    void load(const std::string& id, int port, const std::string& password = "secret") {
        load_host(id, {.name = "host " + id,
                       .host = "127.0.0.1",
                       .port = static_cast<std::uint16_t>(port),
                       .username = "anna",
                       .authType = hosts::SshHostAuthType::password,
                       .password = SecureString(password)});
    }

    std::string forward(const std::string& id, int port, const std::string& more = "") {
        return fmt::format(R"({{"id":"{}","localPort":{},"targetHost":"127.0.0.1","targetPort":{}{}}})", id,
                           port, echo_.port(), more);
    }

    std::string start(const std::string& host_id, const std::string& forwards, const std::string& more = "") {
        return call("tunnel_start",
                    fmt::format(R"({{"input":{{"hostEntryId":"{}","connectionId":"{}","forwards":[{}]{}}}}})",
                                host_id, host_id, forwards, more));
    }

    // Waits until the list of all forwards has the text in it.
    bool shows(std::string_view text) {
        auto changes = changes_.lock();
        return changes_.wait(changes, {}, std::chrono::steady_clock::now() + 30s,
                             [&](int) { return json::to_text(tunnels_.snapshot()).contains(text); });
    }

    SshServer server_;
    Echo echo_;
    TunnelManager& tunnels_ = app_.manage<TunnelManager>(Persistence{.pauses = {0ms, 50ms}, .patience = 60s});
    static inline auto& changes_ = *new Watched<int>(Rank::connection_attempts, 0);
    int questions_ = 0;
    shell::Subscription answering_ = app_.listen("ssh-fingerprint-question-h1", [this](const std::string&) {
        ++questions_;
        EXPECT_TRUE(attempts_.confirm_fingerprint("h1", {}, true));
    });
};

TEST_F(Tunnels, LeadToWhatTheHostSees) {
    const int port = free_port();
    const auto status = fmt::format(
        R"({{"tunnels":[{{"hostId":"h1","hostName":"host h1","state":"open","error":null,"forwards":[{{"id":"f1","localPort":{},"targetHost":"127.0.0.1","targetPort":{},"sticksToSession":false,"error":null}}]}}],"failed":[],"opened":)",
        port, echo_.port());
    EXPECT_EQ(start("h1", forward("f1", port)), status + "true}");
    EXPECT_EQ(echo_through(port), "hello");
    const std::string much(3'000'000, 'x');
    EXPECT_TRUE(echo_through(port, much) == much);
    EXPECT_EQ(start("h1", forward("f1", port)), status + "false}");
    EXPECT_EQ(tunnels_.started(), 1u);
    EXPECT_EQ(call("tunnel_stop", R"({"hostEntryId":"h1","forwardId":"f1"})"), "null");
    EXPECT_EQ(echo_through(port), "refused");
    EXPECT_EQ(call("tunnel_list", "{}"), "[]");
    EXPECT_TRUE(server_.logs("Received disconnect"));
}

TEST_F(Tunnels, TellWhichForwardsFail) {
    const auto taken = listen_on_loopback();
    const int port = free_port(), other = free_port();
    EXPECT_TRUE(start("h1", forward("f1", port)).contains(R"("failed":[])"));
    const auto outcome = start("h1", forward("f1", port) + "," + forward("f2", port_of(taken.get())) + "," +
                                         forward("f3", other));
    EXPECT_TRUE(outcome.contains(fmt::format(
        R"("failed":[{{"id":"f2","localPort":{0},"message":"Port {0} is already in use on this computer. Choose another local port."}}])",
        port_of(taken.get()))))
        << outcome;
    EXPECT_EQ(echo_through(other), "hello");
    load("h2", server_.port());
    EXPECT_TRUE(start("h2", forward("x", port))
                    .contains(fmt::format("Local port {} is already forwarded to 127.0.0.1:{} through "
                                          "\\\"host h1\\\".",
                                          port, echo_.port())));
    EXPECT_EQ(tunnels_.snapshot().size(), 1u);
    EXPECT_EQ(start("none", ""), "SSH Host entry not loaded: none. Call host_load first.");
    load("wrong", server_.port(), "no");
    const int free = free_port();
    EXPECT_EQ(start("wrong", forward("f", free)), "Failed to connect: Authentication failed");
    EXPECT_EQ(echo_through(free), "refused");
}

TEST_F(Tunnels, ShowWhyConnectionsThroughThemFail) {
    const int port = free_port();
    const auto nowhere = fmt::format(
        R"({{"id":"f","localPort":{},"targetHost":"127.0.0.1","targetPort":{}}})", port, free_port());
    start("h1", nowhere);
    EXPECT_EQ(echo_through(port), "");
    EXPECT_TRUE(shows("Is anything listening there?"));
}

TEST_F(Tunnels, ComeBackByThemselves) {
    const int port = free_port();
    start("h1", forward("f1", port));
    ASSERT_EQ(echo_through(port), "hello");
    server_.kill();
    ASSERT_TRUE(shows(R"("state":"reconnecting")"));
    std::string echoed;
    tasks::Task client([&](const std::stop_token&) { echoed = echo_through(port); });
    server_.restart();
    client.wait();
    EXPECT_EQ(echoed, "hello");
    EXPECT_TRUE(shows(R"("state":"open")"));
    EXPECT_EQ(questions_, 1);

    server_.kill();
    server_.restart(true);
    EXPECT_TRUE(
        shows(R"("state":"lost","error":"Failed to connect: \"host h1\" presents another host key than)"
              R"( the one velith trusts. Connect to it in velith to check the new key.")"));
    EXPECT_EQ(questions_, 1);
    EXPECT_EQ(echo_through(port), "");
}

TEST_F(Tunnels, EndWithTheirTerminals) {
    ASSERT_TRUE(start("h1", "").contains(R"("tunnels":[])"));
    const int port = free_port(), lasting = free_port();
    ASSERT_TRUE(connect("h1", "h1").contains("sessionId"));
    ASSERT_TRUE(connect("h1", "s2").contains("sessionId"));
    start("h1", forward("f1", port), R"(,"sessionId":"h1")");
    start("h1", forward("f1", port), R"(,"sessionId":"s2")");
    start("h1", forward("f2", lasting));
    EXPECT_EQ(call("ssh_disconnect", R"({"sessionId":"h1"})"), "null");
    EXPECT_EQ(echo_through(port), "hello");
    EXPECT_EQ(call("ssh_disconnect", R"({"sessionId":"s2"})"), "null");
    EXPECT_EQ(echo_through(port), "refused");
    EXPECT_EQ(echo_through(lasting), "hello");
    EXPECT_TRUE(start("h1", forward("f1", port), R"(,"sessionId":"s2")").contains(R"("opened":false)"));
    EXPECT_EQ(echo_through(port), "refused");
}

// Two terminals of one host come up together and want the same forward.
TEST_F(Tunnels, BelongToEverybodyWhoAsked) {
    const int port = free_port();
    const ForwardSpec spec{"f", {}, static_cast<std::uint16_t>(port), "127.0.0.1", 1};
    tasks::Event first_connects, second_waits;
    const auto request = [&](const std::string& session, Opener open) {
        return StartRequest{.host_id = "h",
                            .host_name = session,
                            .forwards = {spec},
                            .session_id = session,
                            .owner_epoch = sessions_.owner_epoch(),
                            .open = std::move(open)};
    };
    tasks::Task first([&](const std::stop_token&) {
        const auto outcome = tunnels_.start(request("s1", [&](auto&) {
            first_connects.set();
            second_waits.wait();
            return Fail(jump::ConnectFailure{"no"});
        }));
        EXPECT_EQ(outcome.error(), "no");
    });
    first_connects.wait();
    tasks::Task second([&](const std::stop_token&) {
        const auto outcome = tunnels_.start(request("s2", [&](auto&) {
            first.wait();
            EXPECT_EQ(tunnels_.forward_count(), 1u);
            return Fail(jump::ConnectFailure{"neither"});
        }));
        EXPECT_EQ(outcome.error(), "neither");
    });
    while (tunnels_.snapshot().at(0).hostName != "s2")
        std::this_thread::yield();
    second_waits.set();
    second.wait();
    EXPECT_EQ(tunnels_.forward_count(), 0u);
    EXPECT_EQ(tunnels_.started(), 1u);
}

TEST_F(Tunnels, EndWithTheirAccount) {
    const int port = free_port();
    start("h1", forward("f1", port));
    sign_in("u2");
    EXPECT_EQ(echo_through(port), "refused");
    EXPECT_EQ(call("tunnel_list", "{}"), "[]");
    EXPECT_TRUE(server_.logs("Received disconnect"));
}

TEST_F(Tunnels, AreStoppedWhileTheyConnect) {
    const auto silent = listen_on_loopback();
    load("silent", port_of(silent.get()));
    const int port = free_port();
    tasks::Task impatience([&](const std::stop_token&) {
        const Descriptor peer(accept(silent.get(), nullptr, nullptr));
        EXPECT_EQ(call("tunnel_stop_host", R"({"hostEntryId":"silent"})"), "null");
    });
    EXPECT_EQ(start("silent", forward("f1", port)), "The tunnel was stopped.");
    impatience.wait();
    EXPECT_EQ(echo_through(port), "refused");
}

TEST_F(Tunnels, AreAskedAboutBeforeTheProgramEnds) {
    std::size_t answer = 0;
    std::vector<std::string> messages;
    QuitQuestion question(app_, tunnels_, [&](const shell::Question& asked, const shell::Window&) {
        messages.push_back(asked.message);
        EXPECT_FALSE(question.confirm(window_)); // one at a time
        return answer;
    });
    EXPECT_TRUE(question.confirm(window_));
    start("h1", forward("f1", free_port()));
    EXPECT_FALSE(question.confirm(window_));
    answer = 1;
    EXPECT_TRUE(question.confirm(window_));
    EXPECT_TRUE(question.confirm(window_));
    const std::string one = "1 port forward is running. Quitting stops it.";
    EXPECT_EQ(messages, (std::vector{one, one}));
    start("h1", forward("f2", free_port()));
    EXPECT_TRUE(question.confirm(window_));
    EXPECT_EQ(messages.back(), "2 port forwards are running. Quitting stops them.");
}

} // namespace
} // namespace velith::ssh::tunnel
