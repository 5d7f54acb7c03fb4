#include "ssh/connection/relay_sink.h"
#include "ssh/tunnel/commands/open_host.h"
#include "ssh/tunnel/commands/quit_question.h"
#include "support/footprint.h"
#include "support/odd_ssh_server.h"
#include "support/written_log.h"
#include "tunnels.h"

#include <latch>
#include <sys/resource.h>

namespace velith::ssh::tunnel::test {
namespace {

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
    EXPECT_EQ(call("tunnel_stop", R"({"hostEntryId":"h1","forwardId":"f1"})"), "null");
    EXPECT_EQ(echo_through(port), "refused");
    EXPECT_EQ(call("tunnel_list", "{}"), "[]");
    EXPECT_TRUE(server_.logs("Received disconnect"));
}

TEST_F(Tunnels, LeaveHalfOfTheDescriptorsAndTheMemoryToTheProgram) {
    const int port = free_port();
    EXPECT_TRUE(start("h1", forward("f1", port)).contains(R"("state":"open")"));
    rlimit before;
    getrlimit(RLIMIT_NOFILE, &before);
    for (const auto& [limit, most] : {std::pair<rlim_t, std::size_t>{512, 256}, {before.rlim_max, 2048}}) {
        const rlimit given{limit, before.rlim_max};
        setrlimit(RLIMIT_NOFILE, &given);
        const WrittenLog log;
        const auto open_before = open_descriptors();
        std::vector<Descriptor> taken;
        while (taken.size() < most)
            taken.emplace_back(dup(STDOUT_FILENO));
        Descriptor client = connect_to(port);
        (void)send(client.get(), "hello", 5, MSG_NOSIGNAL);
        shutdown(client.get(), SHUT_WR);
        EXPECT_TRUE(comes_true([&] { return log.count("have to wait") == 1; })) << limit;
        taken.clear();
        EXPECT_EQ(receive_all(client.get()), "hello");
        client = Descriptor();
        // Else the next client could be let in for the descriptors that this one gives back.
        EXPECT_TRUE(comes_true([&] { return open_descriptors() <= open_before; }));
    }
    setrlimit(RLIMIT_NOFILE, &before);
}

TEST_F(Tunnels, LetNobodyFillTheMemoryWithWhatTheyDoNotRead) {
    const int port = free_port();
    EXPECT_TRUE(start("h1", forward("f1", port)).contains(R"("state":"open")"));
    const WrittenLog log;
    auto unread = std::make_unique<RelayCount[]>(512);
    const Descriptor client = connect_to(port);
    (void)send(client.get(), "hello", 5, MSG_NOSIGNAL);
    shutdown(client.get(), SHUT_WR);
    EXPECT_TRUE(comes_true([&] { return log.count("have to wait") == 1; }));
    unread.reset();
    EXPECT_EQ(receive_all(client.get()), "hello");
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

TEST_F(Tunnels, TakeThePlaceOfThoseWithTheirId) {
    const int port = free_port();
    start("h1", forward("f0", port));
    EXPECT_TRUE(start("h1", forward("f0", port, R"(,"name":"web")")).contains(R"("id":"f0","name":"web")"));
    EXPECT_EQ(echo_through(port), "hello");

    // One at a time: a port that is free now may be named twice.
    for (int i = 1; tunnels_.forward_count() < MAX_HOST_FORWARDS; ++i)
        start("h1", forward(fmt::format("f{}", i), free_port()));
    EXPECT_EQ(start("h1", forward("more", free_port())), "A host can forward at most 32 ports at once.");
    EXPECT_TRUE(start("h1", forward("f0", free_port())).contains(R"("failed":[])"));
    EXPECT_EQ(echo_through(port), "refused");
}

TEST_F(Tunnels, ShowWhyConnectionsThroughThemFail) {
    const int port = free_port(), target_port = free_port();
    const auto spec = fmt::format(R"({{"id":"f","localPort":{},"targetHost":"127.0.0.1","targetPort":{}}})",
                                  port, target_port);
    start("h1", spec);
    EXPECT_EQ(echo_through(port), "");
    EXPECT_TRUE(shows(fmt::format(
        "The server could not connect to 127.0.0.1:{}. Is anything listening there?", target_port)));
    const Echo late(target_port);
    EXPECT_EQ(echo_through(port), "hello");
    EXPECT_TRUE(shows(R"("sticksToSession":false,"error":null)"));

    const SshServer closed("AllowTcpForwarding no");
    const OddSshServer odd("no_forwards = (9, 'go\\x1b\\n away' + 'y' * 10000)\n");
    const std::pair<int, std::string> rows[] = {
        {closed.port(), "The server does not allow port forwarding (AllowTcpForwarding)."},
        {odd.port(), fmt::format("The server refused the connection to 127.0.0.1:{} (go away{}).",
                                 target_port, std::string(193, 'y'))},
    };
    for (const auto& [server, text] : rows) {
        tunnels_.stop_host("h1");
        load("h1", server);
        start("h1", spec);
        EXPECT_EQ(echo_through(port), "");
        EXPECT_TRUE(shows(text)) << call("tunnel_list", "{}");
    }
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

    const auto warning = app_.listen("ssh-fingerprint-mismatch-h1", [this](const std::string&) {
        EXPECT_TRUE(attempts_.confirm_fingerprint("h1", {}, true));
    });
    EXPECT_TRUE(start("h1", "").ends_with(R"("opened":true})"));
    EXPECT_EQ(echo_through(port), "hello");

    // Watched again; and a password that is refused goes only once.
    hosts_.lock()->find("h1")->password = SecureString("old");
    server_.kill();
    server_.restart();
    EXPECT_TRUE(shows(R"("state":"lost","error":"Failed to connect: Authentication failed")"));
}

TEST_F(Tunnels, ComeBackWithTheLoginThatWasStoredInPlaceOfATypedOne) {
    load("h1", server_.port(), "old");
    const auto digest = hosts_.lock()->find("h1")->login_digest();
    load_entry("once:h1", vault::Identity{.username = "anna", .password = SecureString("secret")});
    const int port = free_port();
    start("h1", forward("f1", port),
          fmt::format(R"(,"overrideIdentityId":"once:h1","loginDigests":{{"h1":"{}"}})", digest));
    ASSERT_EQ(echo_through(port), "hello");
    load("h1", server_.port());
    vault_.lock()->unload_entry("once:h1");
    server_.kill();
    ASSERT_TRUE(shows(R"("state":"reconnecting")"));
    server_.restart();
    EXPECT_TRUE(shows(R"("state":"open")")) << call("tunnel_list", "{}");
}

TEST_F(Tunnels, GoWhereTheirHostLeadsByNow) {
    const int ports[] = {free_port(), free_port(), free_port()};
    ASSERT_TRUE(start("h1", forward("f0", ports[0])).contains(R"("opened":true)"));
    const SshServer other;
    load("h1", other.port());
    EXPECT_EQ(start("h1", forward("f1", ports[1]), R"(,"mayMove":false)"),
              "The host's running port forwards lead to another address.");
    EXPECT_EQ(start("h1", forward("f1", ports[1]),
                    fmt::format(R"(,"destination":[{{"hostname":"127.0.0.1","port":{}}}])", server_.port())),
              destination_changed);
    EXPECT_EQ(other.connections(), 0);
    EXPECT_EQ(echo_through(ports[0]) + echo_through(ports[1]), "hellorefused");
    EXPECT_TRUE(start("h1", forward("f1", ports[1])).contains(R"("opened":true)"));
    EXPECT_TRUE(comes_true([&] { return server_.connections() == 0; }));
    EXPECT_EQ(other.connections(), 1);

    load("h1", free_port());
    EXPECT_EQ(start("h1", forward("f2", ports[2])), "Failed to connect: Connection refused");
    EXPECT_EQ(tunnels_.snapshot().at(0).state, TunnelState::open);
    EXPECT_EQ(echo_through(ports[0]) + echo_through(ports[1]) + echo_through(ports[2]), "hellohellorefused");
}

TEST_F(Tunnels, ComeBackOnlyToTheMachineTheyWereOpenedTo) {
    const SshServer other;
    load("h1", other.port());
    ASSERT_TRUE(start("h1", forward("f1", free_port())).contains(R"("opened":true)"));
    tunnels_.stop_host("h1");
    ASSERT_TRUE(comes_true([&] { return other.connections() == 0; }));

    load("h1", server_.port());
    const int port = free_port();
    ASSERT_TRUE(start("h1", forward("f1", port)).contains(R"("opened":true)"));
    load("h1", other.port());
    server_.kill();
    EXPECT_TRUE(shows(fmt::format(R"("state":"lost","error":"{}")", destination_changed)));
    EXPECT_EQ(other.connections(), 0);
    EXPECT_TRUE(start("h1", "").ends_with(R"("opened":true})"));
    EXPECT_EQ(echo_through(port), "hello");
}

TEST_F(Tunnels, GiveUpAHostThatStaysAway) {
    const auto epoch = sessions_.owner_epoch();
    auto& hurried =
        start_with({.pauses = {0ms, 10ms}, .timeout = 50ms}, open_interactive(app_, "h1", {{}, "h1"}, epoch),
                   reopener(app_, {{}, "h1"}, epoch));
    server_.kill();
    EXPECT_TRUE(comes_true([&] { return hurried.snapshot().at(0).state == TunnelState::lost; }));
    EXPECT_TRUE(hurried.snapshot().at(0).error.value().starts_with("Failed to connect: "));
    hurried.stop_host("h1");
}

TEST_F(Tunnels, DoNotComeBackAgainAndAgainToAHostThatHangsUpAtOnce) {
    std::atomic<int> begun = 0, hung_up = 0;
    const auto connect_with = [&](const auto& open) {
        ++begun;
        Result<OpenedHost, jump::ConnectFailure> opened = open();
        EXPECT_TRUE(opened);
        if (opened)
            opened->connection.host->close();
        ++hung_up;
        return opened;
    };
    const auto epoch = sessions_.owner_epoch();
    auto& patient = start_with(
        {.pauses = {0ms, 0ms, 1h}, .timeout = 1h},
        [&, open = open_interactive(app_, "h1", {{}, "h1"}, epoch)](auto& stop) {
            return connect_with([&] { return open(stop); });
        },
        [&, reopen = reopener(app_, {{}, "h1"}, epoch)](auto& lost, auto& stop) {
            return connect_with([&] { return reopen(lost, stop); });
        });
    EXPECT_TRUE(comes_true([&] { return hung_up == 3; }));
    std::this_thread::sleep_for(300ms);
    EXPECT_EQ(begun, 3);
    patient.stop_host("h1");
}

TEST_F(Tunnels, StayWithTheSuccessorOfTheirTerminal) {
    const int port = free_port();
    ASSERT_TRUE(connect("h1", "h1").contains("sessionId"));
    start("h1", forward("f1", port), R"(,"sessionId":"h1")");
    const std::weak_ptr old = sessions_.find("h1");
    ASSERT_TRUE(connect("h1", "h1").contains("sessionId"));
    ASSERT_TRUE(comes_true([&] { return old.expired(); }));
    EXPECT_EQ(echo_through(port), "hello");
    ASSERT_TRUE(sessions_.find("h1")->send(as_bytes("exit\n")));
    EXPECT_TRUE(comes_true([&] { return tunnels_.snapshot().empty(); }));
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
    EXPECT_TRUE(comes_true([] { return RelayCount::now() == 0; }));
    {
        const auto client = connect_to(port);
        EXPECT_TRUE(comes_true([] { return RelayCount::now() > 0; }));
        EXPECT_EQ(call("ssh_disconnect", R"({"sessionId":"s2"})"), "null");
        (void)send(client.get(), "late", 4, MSG_NOSIGNAL);
        shutdown(client.get(), SHUT_WR);
        EXPECT_EQ(receive_all(client.get()), "late"); // whoever is connected isn't cut off
    }
    EXPECT_TRUE(comes_true([&] { return echo_through(port) == "refused"; }));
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
}

TEST_F(Tunnels, AreStartedOnceForRequestsThatComeTogether) {
    const auto spec = forward("f1", free_port());
    std::vector<std::jthread> requests;
    for (int i = 0; i < 8; ++i)
        requests.emplace_back([&] { EXPECT_TRUE(start("h1", spec).contains(R"("failed":[])")); });
    requests.clear();
    EXPECT_EQ(tunnels_.forward_count(), 1u);
    EXPECT_EQ(server_.connections(), 1u);
}

// It changes while some have connected, one waits for an answer, and the others are anywhere on their way.
TEST_F(Tunnels, EndWithTheirAccountAsEverythingElseDoes) {
    const SshServer unknown;
    load("unknown", unknown.port());
    std::vector<int> ports{free_port()};
    start("h1", forward("f", ports[0]));
    ASSERT_TRUE(connect("h1", "open").contains("sessionId"));
    tasks::Event is_asked;
    const auto asking = app_.listen("ssh-fingerprint-question-asked", [&](auto&) { is_asked.set(); });
    std::vector<std::jthread> calls;
    calls.emplace_back([&] { EXPECT_EQ(connect("unknown", "asked"), "Connection cancelled"); });
    is_asked.wait();

    std::latch under_way(15);
    const auto progress = app_.listen("ssh-jump-progress", [&](const std::string& step) {
        if (step.contains("connecting"))
            under_way.count_down();
    });
    for (int i = 0; i < 10; ++i)
        calls.emplace_back([this, i] { connect("h1", std::to_string(i)); });
    for (int i = 0; i < 5; ++i) {
        const auto id = fmt::format("forwarding{}", i);
        load(id, server_.port());
        calls.emplace_back(
            [this, id, port = ports.emplace_back(free_port())] { start(id, forward("f", port)); });
        EXPECT_TRUE(comes_true([&] { return tunnels_.forward_count() == ports.size(); }));
    }
    under_way.wait();
    sign_in("u2");
    calls.clear();

    EXPECT_EQ(call("tunnel_list", "{}"), "[]");
    for (const int port : ports)
        EXPECT_EQ(echo_through(port), "refused");
    for (const char* id : {"open", "asked", "0", "1", "2", "3", "4", "5", "6", "7", "8", "9"})
        EXPECT_FALSE(sessions_.record(id)) << id;
    EXPECT_TRUE(unknown.logs("Received disconnect"));
    EXPECT_TRUE(server_.logs("Received disconnect"));
    EXPECT_TRUE(comes_true([&] { return server_.connections() + unknown.connections() == 0; }));
}

TEST_F(Tunnels, AreStoppedWhileTheyConnect) {
    const auto silent = listen_on_loopback();
    load("silent", port_of(silent.get()));
    const int port = free_port();
    tasks::Task canceller([&](const std::stop_token&) {
        const Descriptor peer(accept(silent.get(), nullptr, nullptr));
        EXPECT_EQ(call("tunnel_stop_host", R"({"hostEntryId":"silent"})"), "null");
    });
    EXPECT_EQ(start("silent", forward("f1", port)), "The tunnel was stopped.");
    canceller.wait();
    EXPECT_EQ(echo_through(port), "refused");
}

TEST_F(Tunnels, AreAskedAboutBeforeTheProgramEnds) {
    std::size_t answer = 0;
    std::vector<std::string> messages;
    QuitQuestion question(tunnels_, [&](const shell::Question& asked, const shell::Window&) {
        messages.push_back(asked.message);
        EXPECT_FALSE(question.confirm(window_)); // one at a time
        return answer;
    });
    EXPECT_TRUE(question.confirm(window_));
    start("h1", forward("f1", free_port()));
    EXPECT_FALSE(question.confirm(window_));
    start("h1", forward("f2", free_port()));
    answer = 1;
    EXPECT_TRUE(question.confirm(window_));
    question.is_last_window = [](const shell::Window&) { return false; };
    EXPECT_TRUE(question.confirm(window_));
    EXPECT_EQ(messages, (std::vector<std::string>{"1 port forward is running. Quitting stops it.",
                                                  "2 port forwards are running. Quitting stops them."}));
}

} // namespace
} // namespace velith::ssh::tunnel::test
