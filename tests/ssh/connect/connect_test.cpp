#include "ssh/connect/connect_host.h"
#include "support/comes_true.h"
#include "support/connecting_program.h"
#include "support/footprint.h"
#include "support/odd_ssh_server.h"
#include "support/program_end.h"
#include "support/ssh_server.h"
#include "support/written_log.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <random>

namespace velith::ssh {
namespace {

using namespace std::chrono_literals;
using namespace support;
using hosts::DecryptedSshHost;
using hosts::SshHostAuthType;

class Connecting : public testing::Test, protected ConnectingProgram {
  protected:
    Connecting() {
        hear("ssh-jump-progress");
        subscriptions_.push_back(
            app_.listen("ssh-fingerprint-question-s1", [this](const std::string&) { question_(); }));
        subscriptions_.push_back(app_.listen("ssh-data-s1", [output = output_](const std::string& bytes) {
            output->lock()->append(as_text(json::read<Bytes>(bytes).value()));
            output->notify();
        }));
    }

    void hear(const std::string& event) {
        subscriptions_.push_back(app_.listen(event, [event, events = events_](const std::string& payload) {
            events->lock()->push_back(event + " " + payload);
        }));
    }

    std::vector<std::string> take_events() { return std::exchange(*events_->lock(), {}); }

    // With a password.
    void load(const std::string& id, int port, std::vector<std::string> jump_hosts = {}) {
        load_host(id, {.name = "host " + id,
                       .host = "127.0.0.1",
                       .port = static_cast<std::uint16_t>(port),
                       .username = "anna",
                       .authType = SshHostAuthType::password,
                       .password = SecureString("secret"),
                       .jumpHostIds = std::move(jump_hosts)});
    }

    std::string connect(const std::string& host_id, const std::string& more = "") {
        return ConnectingProgram::connect(host_id, "s1", more);
    }

    void answer(bool accept) { EXPECT_TRUE(attempts_.confirm_fingerprint("s1", {}, accept)); }

    // Waits until the shell has printed it.
    bool prints(std::string_view text) {
        auto output = output_->lock();
        return output_->wait(output, {}, std::chrono::steady_clock::now() + support::patience,
                             [&](const std::string& now) { return now.contains(text); });
    }

    const std::string connected_ = R"({"connectionId":"s1","sessionId":"s1","sessionLog":null})";

    std::function<void()> question_ = [this] { answer(true); };
    // A terminal that is still open prints on while the test ends, so what hears it owns these too.
    using Events = Guarded<std::vector<std::string>>;
    using Output = Watched<std::string>;
    std::shared_ptr<Events> events_ = std::make_shared<Events>(Rank::log);
    std::shared_ptr<Output> output_ = std::make_shared<Output>(Rank::log);
    std::vector<shell::Subscription> subscriptions_;
};

TEST_F(Connecting, OpensATerminal) {
    const SshServer server("LogLevel DEBUG1");
    load("h1", server.port());
    question_ = [&] {
        EXPECT_FALSE(server.log().contains("userauth-request"));
        answer(false);
    };
    EXPECT_EQ(connect("h1"),
              "Failed to connect: Fingerprint verification failed: User rejected the new fingerprint");
    EXPECT_TRUE(server.logs("11: Fingerprint verification failed"));

    question_ = [this] { answer(true); };
    EXPECT_EQ(connect("h1"), connected_);
    ASSERT_TRUE(sessions_.find("s1")->send(as_bytes("stty size; echo $TERM\n")));
    EXPECT_TRUE(prints("120 80\r\nxterm-256color"));
    question_ = [] { ADD_FAILURE() << "asked again"; };
    EXPECT_EQ(connect("h1"), connected_);
}

TEST_F(Connecting, GoesThroughJumpHosts) {
    const SshServer servers[3];
    load("a", servers[0].port());
    load("b", servers[1].port());
    load("t", servers[2].port(), {"a", "b"});
    EXPECT_EQ(connect("t"), connected_);
    const auto progress = [&](const std::string& hop, const std::string& id, const std::string& stage) {
        const auto port = std::to_string(servers[id == "a" ? 0 : id == "b" ? 1 : 2].port());
        return R"(ssh-jump-progress {"connectionId":"s1","hop":)" + hop + R"(,"hostId":")" + id +
               R"(","hostName":"host )" + id + R"(","hostname":"127.0.0.1","port":)" + port +
               R"(,"stage":")" + stage + R"("})";
    };
    const std::string first = R"({"index":1,"count":2})", second = R"({"index":2,"count":2})";
    EXPECT_EQ(take_events(),
              (std::vector{progress(first, "a", "connecting"), progress(first, "a", "verified"),
                           progress(first, "a", "signedIn"), progress(second, "b", "connecting"),
                           progress(second, "b", "verified"), progress(second, "b", "signedIn"),
                           progress("null", "t", "connecting"), progress("null", "t", "verified")}));
    auto& device = *app_.state<cache::DeviceCache>();
    const auto known = known_hosts::KnownHostsAccess::for_connection(account_, device.keys, device.folder,
                                                                     sessions_.owner_epoch())
                           ->current()
                           .value();
    const auto at = [&](int i) { return fmt::format("127.0.0.1:{}", servers[i].port()); };
    EXPECT_TRUE(known.noted({at(2), {at(0), at(1)}}));
    EXPECT_FALSE(known.noted({at(2)}));
    ASSERT_TRUE(sessions_.find("s1")->send(as_bytes("echo $((6 * 7))\n")));
    EXPECT_TRUE(prints("42"));
    const WrittenLog log;
    EXPECT_EQ(call("ssh_disconnect", R"({"sessionId":"s1"})"), "null");
    EXPECT_EQ(log.count("[SSH] Closing 2 jump host session(s)"), 1u);
    // Each goodbye goes through the hosts before it: that all arrive shows their order.
    for (const auto& server : servers)
        EXPECT_TRUE(server.logs("Received disconnect")) << server.log();
}

// As after an upgrade, which makes the keys that a server lacks.
TEST_F(Connecting, KnowsAServerThatHasGotAnotherKeyBesideItsOwn) {
    const TemporaryFolder keys;
    const auto key_file = (keys / "rsa").string();
    output_of("ssh-keygen -q -t rsa -N '' -C '' -f " + key_file);
    const SshServer server("LogLevel VERBOSE\nHostKey " + key_file);
    const auto endpoint = fmt::format("127.0.0.1:{}", server.port());
    const auto known_as = [&](const std::string& fingerprint) {
        known_hosts::KnownHosts known;
        known.confirm({endpoint}, fingerprint); // from when no type was noted
        return known;
    };
    auto& device = *app_.state<cache::DeviceCache>();
    const auto access = known_hosts::KnownHostsAccess::for_connection(account_, device.keys, device.folder,
                                                                      sessions_.owner_epoch())
                            .value();
    const auto times_dialled = [&] {
        const auto log = server.log();
        return std::ranges::count_if(text::split(log, '\n'),
                                     [](auto line) { return line.contains("Connection from"); });
    };
    int warnings = 0;
    const auto warning = app_.listen("ssh-fingerprint-mismatch-s1", [&](const std::string&) {
        ++warnings;
        answer(false);
    });
    question_ = [] { ADD_FAILURE() << "asked about a key that is known"; };
    load("web", server.port());

    const auto rsa = inspect_presented_key(*read_file(key_file + ".pub")).value();
    ASSERT_TRUE(access.update([&](auto& known) { known = known_as(rsa.fingerprint); }));
    EXPECT_EQ(connect("web"), connected_);
    EXPECT_EQ(access.current()->noted({endpoint})->type, std::optional(rsa.type));
    const auto before = times_dialled();
    EXPECT_EQ(connect("web"), connected_);
    EXPECT_EQ(times_dialled(), before + 1) << "asked for the wrong key first";

    // A tab goes on at another address of the machine, also with a login that was approved for it.
    load_entry("own", vault::Identity{.username = "anna", .password = SecureString("secret")});
    ASSERT_TRUE(
        access.update([&](auto& known) { known.approve({"web", "own", endpoint, rsa.fingerprint}); }));
    load("web", server.port());
    hosts_.lock()->find("web")->host = "localhost";
    EXPECT_TRUE(connect("web", R"(,"overrideIdentityId":"own","continues":{"sessionId":"s1","divider":""})")
                    .ends_with(R"("isOtherMachine":false})"));

    ASSERT_TRUE(access.update([&](auto& known) { known = known_as("SHA256:another"); }));
    load("web", server.port());
    EXPECT_TRUE(connect("web").ends_with("User rejected the new fingerprint"));
    EXPECT_EQ(warnings, 1);
}

// A teammate who owns the jump host can have any machine answer behind it.
TEST_F(Connecting, SendsNoPasswordOfOnesOwnToTheMachineOfATeammate) {
    const SshServer gate, teammates("LogLevel DEBUG1");
    load("gate", gate.port());
    load("team's", teammates.port(), {"gate"});
    load("own", teammates.port(), {"gate"});
    {
        const auto hosts = hosts_.lock();
        hosts->find("gate")->teamId = hosts->find("team's")->teamId = "t1";
        hosts->find("own")->serverFingerprint = "SHA256:own";
        hosts->find("own")->username = "owner";
    }
    EXPECT_EQ(connect("team's"), connected_);
    const auto warning = app_.listen("ssh-fingerprint-mismatch-s1", [&](const std::string& payload) {
        EXPECT_TRUE(payload.contains(R"("expected":"SHA256:own")")) << payload;
        answer(false);
    });
    EXPECT_TRUE(connect("own").ends_with("User rejected the new fingerprint"));
    EXPECT_FALSE(teammates.log().contains("owner"));
}

TEST_F(Connecting, TellsWhereItFails) {
    const SshServer gate, closed_gate("AllowTcpForwarding no"), server("KbdInteractiveAuthentication no");
    const OddSshServer without_shell("refuse = {'shell'}\n");
    const OddSshServer rude("rude = 'go\\x1b\\n away' + 'y' * 10000\n");
    const auto address = [](int port) { return fmt::format("(anna@127.0.0.1:{})", port); };
    const int nobody = free_port();
    load("gate", gate.port());
    load("closed", closed_gate.port());
    load("server", server.port());
    load("lost", nobody);
    load("rude", rude.port());
    load("odd", without_shell.port());
    load_host("no-login", {.name = "x", .authType = SshHostAuthType::none});
    load_host("wrong", {.name = "wrong",
                        .host = "127.0.0.1",
                        .port = static_cast<std::uint16_t>(server.port()),
                        .username = "anna",
                        .authType = SshHostAuthType::password,
                        .password = SecureString("no")});
    load("behind-gate", server.port(), {"gate"});
    load("behind-closed", server.port(), {"gate", "closed"});
    load("behind-lost", server.port(), {"lost"});
    load("behind-wrong", server.port(), {"gate", "wrong"});
    load("lost-behind-gate", nobody, {"gate"});
    load("odd-behind-gate", without_shell.port(), {"gate"});
    load("behind-no-login", server.port(), {"gate", "no-login"});
    load("loop", server.port(), {"loop"});

    const std::string no_login = "Authentication failed: This host has no default credentials. Please set an "
                                 "override identity to connect.";

    const struct {
        std::string host;
        std::string error;
    } rows[] = {
        {"x", "SSH Host entry not loaded: x. Call host_load first."},
        {"no-login", no_login},
        {"behind-no-login", "Failed to connect: Jump host 2/2 \"x\": " + no_login},
        {"loop", "Failed to connect: \"host loop\" would be connected through itself. Check its jump hosts."},
        {"wrong", "Failed to connect: Authentication failed"},
        {"behind-wrong",
         fmt::format("Failed to connect: Jump host 2/2 \"wrong\" {}: Authentication failed: Password "
                     "authentication failed",
                     address(server.port()))},
        {"lost", "Failed to connect: Connection refused"},
        {"behind-lost", fmt::format("Failed to connect: Jump host 1/1 \"host lost\" {}: Connection refused",
                                    address(nobody))},
        {"lost-behind-gate",
         fmt::format("Failed to connect: Jump host 1/1 \"host gate\" {} could not open a tunnel to \"host "
                     "lost-behind-gate\" {}: the connection failed",
                     address(gate.port()), address(nobody))},
        {"behind-closed",
         fmt::format("Failed to connect: Jump host 2/2 \"host closed\" {} could not open a tunnel to \"host "
                     "behind-closed\" {}: forwarding is not allowed there (AllowTcpForwarding)",
                     address(closed_gate.port()), address(server.port()))},
        {"rude", "Failed to connect: Authentication failed: Received SSH_MSG_DISCONNECT: 11:go away" +
                     std::string(161, 'y')},
        {"odd", "Failed to connect: Failed to request shell"},
        {"odd-behind-gate",
         fmt::format("Failed to connect: Target \"host odd-behind-gate\" {}, via host gate): "
                     "Failed to request shell",
                     address(without_shell.port()).substr(0, address(without_shell.port()).size() - 1))},
    };

    for (const auto& [host, error] : rows)
        EXPECT_EQ(connect(host), error);
    for (const auto* one : {&gate, &closed_gate, &server})
        EXPECT_TRUE(comes_true([&] { return one->connections() == 0; }));
    EXPECT_EQ(call("ssh_cancel_connection", R"({"connectionId":"s1"})"), "Connection not found: s1");
}

TEST_F(Connecting, SignsInWithKeysAndIdentitiesOfTheVault) {
    const SshServer server("PasswordAuthentication no\nKbdInteractiveAuthentication no");
    output_of("ssh-keygen -q -p -P '' -N phrase -f " + server.key_file());
    load_entry("k1", vault::SshKey{.private_key = SecureString(read_file(server.key_file()).value()),
                                   .passphrase = SecureString("phrase")});
    load_entry("i1", vault::Identity{.username = "anna", .ssh_key_id = "k1"});
    DecryptedSshHost host{.name = "key",
                          .host = "127.0.0.1",
                          .port = static_cast<std::uint16_t>(server.port()),
                          .username = "anna",
                          .authType = SshHostAuthType::public_key,
                          .sshKeyId = "k1"};
    load_host("with-key", host);
    host.authType = SshHostAuthType::identity;
    host.identityId = "i1";
    load_host("with-identity", host);
    host.authType = SshHostAuthType::none;
    load_host("with-nothing", host);

    hear("ssh-fingerprint-question-s1");
    hear("ssh-fingerprint-saved-with-key");
    hear("ssh-key-decrypt-start");
    hear("ssh-key-decrypt-complete");
    const auto heard = [&] {
        std::string names;
        for (const auto& event : take_events())
            if (!event.starts_with("ssh-jump"))
                names += event.substr(4, event.find(' ') - 3);
        return names;
    };
    EXPECT_EQ(connect("with-key"), connected_);
    EXPECT_EQ(heard(), "fingerprint-saved-with-key key-decrypt-start key-decrypt-complete ");
    EXPECT_TRUE(vault_.lock()->get_parsed_key("k1"));
    EXPECT_EQ(connect("with-identity"), connected_);
    EXPECT_EQ(heard(), "");
    EXPECT_EQ(connect("with-nothing", R"(,"overrideIdentityId":"i1")"), connected_);
    EXPECT_EQ(heard(), "fingerprint-question-s1 ");
    EXPECT_EQ(connect("with-nothing", R"(,"overrideIdentityId":"i1")"), connected_);
    EXPECT_EQ(heard(), "");
}

TEST_F(Connecting, TellsAPersonWhenAPasswordServesAndNotTheKey) {
    const SshServer server("AuthorizedKeysFile none");
    load_entry("k1", vault::SshKey{.private_key = SecureString(read_file(server.key_file()).value())});
    load_entry("i1",
               vault::Identity{.username = "anna", .password = SecureString("secret"), .ssh_key_id = "k1"});
    for (const std::string name : {"gate", "web"})
        load_host(name, {.name = name,
                         .host = "127.0.0.1",
                         .port = static_cast<std::uint16_t>(server.port()),
                         .username = "anna",
                         .authType = SshHostAuthType::identity,
                         .identityId = "i1",
                         .jumpHostIds =
                             name == "web" ? std::vector<std::string>{"gate"} : std::vector<std::string>()});
    hear("ssh-password-served");
    const auto told = [&] {
        auto events = take_events();
        std::erase_if(events, [](const auto& event) { return event.starts_with("ssh-jump"); });
        return events;
    };
    const auto refused_by = [](const std::string& name) {
        return R"(ssh-password-served {"connectionId":"s1","hostName":")" + name +
               R"(","username":"anna","keyId":"k1","fault":"refused"})";
    };
    EXPECT_EQ(connect("web"), connected_);
    EXPECT_EQ(told(), (std::vector{refused_by("gate"), refused_by("web")}));

    ASSERT_TRUE(connect_host(app_, sessions_.owner_epoch(), {{}, "web"}, unattended_options(""), {}));
    EXPECT_EQ(told(), std::vector<std::string>());
}

TEST_F(Connecting, WarnsWhenAServerHasANewKey) {
    SshServer server;
    load_entry("k1", vault::SshKey{.private_key = SecureString(read_file(server.key_file()).value())});
    load_host("h1", {.name = "key",
                     .host = "127.0.0.1",
                     .port = static_cast<std::uint16_t>(server.port()),
                     .username = "anna",
                     .authType = SshHostAuthType::public_key,
                     .sshKeyId = "k1"});
    const auto fingerprint = [&] {
        const auto line = output_of("echo " + server.host_key() + " | ssh-keygen -lf -");
        return std::string(text::split_words(line).at(1));
    };
    const auto first = fingerprint();
    question_ = [] { ADD_FAILURE() << "asked"; };
    ASSERT_EQ(connect("h1"), connected_);
    using std::filesystem::perms;
    EXPECT_EQ(std::filesystem::directory_iterator(folder_ / "known-hosts")->status().permissions(),
              perms::owner_read | perms::owner_write);

    server.kill();
    server.restart(true);
    int warnings = 0;
    const auto warning = app_.listen("ssh-fingerprint-mismatch-s1", [&](const std::string& payload) {
        ++warnings;
        EXPECT_TRUE(payload.contains(
            fmt::format(R"("fingerprint":"{}","expected":"{}","kind":"changed")", fingerprint(), first)))
            << payload;
        EXPECT_EQ(call("ssh_confirm_fingerprint", R"({"connectionId":"s1","accept":true,"hostId":"h2"})"),
                  "The fingerprint question for this host is no longer open");
        EXPECT_EQ(call("ssh_confirm_fingerprint", R"({"connectionId":"s1","accept":true,"hostId":"h1"})"),
                  "null");
    });
    hear("ssh-fingerprint-updated-h1");
    take_events();
    EXPECT_EQ(connect("h1"), connected_);
    EXPECT_TRUE(take_events().at(1).starts_with("ssh-fingerprint-updated-h1"));
    EXPECT_EQ(connect("h1"), connected_);
    EXPECT_EQ(warnings, 1);
}

TEST_F(Connecting, DialsNobodyWhenARuleIsAgainstIt) {
    const int nobody = free_port();
    load("target", nobody, {"gate"});
    load("gate", nobody);
    hosts_.lock()->find("gate")->teamId = "t1";
    for (const char* host : {"gate", "target"})
        EXPECT_EQ(connect(host, R"(,"hardwareKeyTeamIds":["t1"])"),
                  "Failed to connect: \"host gate\" belongs to a team whose organization takes hardware keys "
                  "only. Sign in with a FIDO2 security key.");
    app_.state<UpdateGate>()->check = [](std::string_view activity) {
        return Fail("No " + std::string(activity));
    };
    EXPECT_EQ(connect("gate"), "No SSH session");
    EXPECT_EQ(take_events(), std::vector<std::string>());
}

TEST_F(Connecting, TakesAChosenLoginNowhereElse) {
    const SshServer server;
    const DecryptedSshHost meant{.name = "web",
                                 .host = "127.0.0.1",
                                 .port = static_cast<std::uint16_t>(server.port()),
                                 .username = "anna",
                                 .authType = SshHostAuthType::password,
                                 .password = SecureString("old")};
    const auto with = [&](auto change) {
        auto host = meant;
        change(host);
        return host;
    };
    load_entry("i1", vault::Identity{.username = "anna", .password = SecureString("secret")});
    load("behind", server.port(), {"web"});
    const auto digests = R"(,"loginDigests":{"web":")" + meant.login_digest() + "\"}";
    const auto connect_both = [&] {
        return std::pair(connect("web", R"(,"overrideIdentityId":"i1")" + digests),
                         connect("behind", R"(,"jumpOverrideIdentityIds":{"web":"i1"})" + digests));
    };

    for (const auto& changed : {
             with([](auto& host) { host.host = "localhost"; }),
             with([](auto& host) { host.port = 1; }),
             with([](auto& host) { host.username = "root"; }),
             with([](auto& host) { host.authType = SshHostAuthType::none; }),
             with([](auto& host) { host.password = SecureString("new"); }),
             with([](auto& host) { host.sshKeyId = "k1"; }),
             with([](auto& host) { host.identityId = "i1"; }),
             with([](auto& host) { host.fido2KeyId = "k1"; }),
         }) {
        load_host("web", changed);
        const std::string refused =
            "Failed to connect: The address or login of \"web\" was changed meanwhile. Try again.";
        EXPECT_EQ(connect_both(), std::pair(refused, refused));
    }
    EXPECT_EQ(take_events(), std::vector<std::string>());

    load_host("web", with([](auto& host) {
                  host.name = "www";
                  host.notes = "n";
              }));
    EXPECT_EQ(connect_both(), std::pair(connected_, connected_));
}

TEST_F(Connecting, GoesOnWithTheNewerOfTwoAttemptsWithOneId) {
    const auto silent = listen_on_loopback();
    const SshServer server;
    load("silent", port_of(silent.get()));
    load("h1", server.port());
    std::jthread older([&] { EXPECT_EQ(connect("silent"), "Connection cancelled"); });
    const Descriptor peer(accept(silent.get(), nullptr, nullptr));
    question_ = [&] {
        older.join();
        answer(true);
    };
    EXPECT_EQ(connect("h1"), connected_);
}

TEST_F(Connecting, EndsAtOnceWhereverItIsCancelled) {
    const SshServer servers[3];
    load("a", servers[0].port());
    load("b", servers[1].port(), {"a"});
    load("t", servers[2].port(), {"b"});
    ASSERT_EQ(connect("t"), connected_); // now the keys are known
    ASSERT_TRUE(sessions_.remove_session("s1"));
    const auto is_quiet = [&] {
        return std::ranges::all_of(servers, [](const auto& server) { return server.connections() == 0; });
    };
    ASSERT_TRUE(comes_true(is_quiet));
    const auto threads_before = working_threads();
    const auto open_before = open_descriptors();

    std::mt19937 random(7);
    std::vector<tasks::Task> tries;
    std::atomic<int> cancelled = 0;
    for (int i = 0; i < 50; ++i) {
        const std::chrono::milliseconds timeout(random() % 700);
        const auto id = std::to_string(i);
        tries.emplace_back([=, this, &cancelled](const std::stop_token&) {
            tasks::Task canceller([=, this](const std::stop_token& stop) {
                tasks::wait_for(stop, timeout);
                (void)attempts_.cancel_connection(id);
            });
            const auto answer = ConnectingProgram::connect("t", id);
            if (answer == "Connection cancelled")
                ++cancelled;
            else
                EXPECT_TRUE(sessions_.remove_session(id)) << answer;
        });
        if (tries.size() == 5)
            tries.clear();
    }
    tries.clear();
    EXPECT_GT(cancelled, 0);
    EXPECT_TRUE(comes_true(is_quiet));
    EXPECT_TRUE(comes_true([&] { return open_descriptors() <= open_before; }));
    EXPECT_TRUE(comes_down_to_threads(threads_before));
}

TEST_F(Connecting, EndsWithItsAccount) {
    const SshServer server;
    load("h1", server.port());
    question_ = [this] { sign_in("u2"); };
    EXPECT_EQ(connect("h1"), "Connection cancelled");
    EXPECT_EQ(connect("h1"), "SSH Host entry not loaded: h1. Call host_load first.");
}

TEST_F(Connecting, CanBeCancelledWhileNobodySpeaks) {
    const auto listener = listen_on_loopback();
    load("silent", port_of(listener.get()));
    Descriptor peer;
    tasks::Task canceller([&](const std::stop_token&) {
        peer = Descriptor(accept(listener.get(), nullptr, nullptr));
        EXPECT_EQ(call("ssh_cancel_connection", R"({"connectionId":"s1"})"), "null");
    });
    EXPECT_EQ(connect("silent"), "Connection cancelled");
    canceller.wait();
    receive_all(peer.get()); // ends: nothing is left open
}

// Many servers let only so many begin at once.
TEST_F(Connecting, ComesAgainWhenItIsTurnedAway) {
    const auto listener = listen_on_loopback();
    load("busy", port_of(listener.get()));
    std::atomic<int> visits = 0;
    tasks::Task server([&](const std::stop_token& stop) {
        const std::stop_callback on_stop(stop, [&] { shutdown(listener.get(), SHUT_RDWR); });
        while (const Descriptor visitor{accept(listener.get(), nullptr, nullptr)})
            ++visits;
    });
    EXPECT_EQ(connect("busy"),
              "Failed to connect: The server closed the connection before it identified itself");
    EXPECT_EQ(visits, 4);

    // Never beyond the time for one handshake.
    const HostKeyContext host{.hostname = "127.0.0.1",
                              .port = static_cast<std::uint16_t>(port_of(listener.get()))};
    const jump::RouteOptions options{
        .vault = vault_,
        .verify = HostKeyVerifier::for_connection(app_, sessions_.owner_epoch(), {}).value(),
        .timeout = 299ms};
    EXPECT_FALSE(jump::open_route(options, {}, host, "anna", {}));
    EXPECT_LE(visits, 5);
}

// As a forward comes back by itself.
TEST_F(Connecting, GoesWithoutTheUser) {
    const SshServer server("KbdInteractiveAuthentication no");
    const auto silent = listen_on_loopback();
    load("h1", server.port());
    load("lost", free_port());
    load("silent", port_of(silent.get()));
    const auto connect_alone = [this](const std::string& id, std::chrono::milliseconds timeout = 1min) {
        auto options = unattended_options("");
        options.timeout = timeout;
        const auto connected = connect_host(app_, sessions_.owner_epoch(), {{}, id}, options, {});
        return connected ? "connected"
                         : (connected.error().needs_user ? "user: " : "") + connected.error().text;
    };
    EXPECT_EQ(connect_alone("h1"),
              "user: Failed to connect: velith has not seen the host key of \"host h1\" yet. "
              "Connect to it once in velith, then try again.");
    ASSERT_EQ(connect("h1"), connected_);
    EXPECT_EQ(connect_alone("h1"), "connected");
    EXPECT_EQ(connect_alone("lost"), "Failed to connect: Connection refused");
    EXPECT_EQ(connect_alone("silent", 20ms), "Failed to connect: The connection timed out");
    hosts_.lock()->find("h1")->password = SecureString("old");
    EXPECT_EQ(connect_alone("h1"), "user: Failed to connect: Authentication failed");
}

} // namespace
} // namespace velith::ssh
