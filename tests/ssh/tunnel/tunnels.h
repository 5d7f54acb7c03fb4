#pragma once

#include "ssh/tunnel/commands/commands.h"
#include "ssh/tunnel/manager.h"
#include "support/comes_true.h"
#include "support/connecting_program.h"
#include "support/program_end.h"
#include "support/ssh_server.h"

#include <gtest/gtest.h>

namespace velith::ssh::tunnel::test {

using namespace std::chrono_literals;
using namespace support;

// Answers every connection with all that it was sent, once that has ended.
class Echo {
  public:
    explicit Echo(int port = 0) : listener_(listen_on_loopback(128, port)) {}

    int port() const { return port_of(listener_.get()); }

  private:
    Descriptor listener_;
    tasks::Task task_{[this](const std::stop_token& stop) {
        const std::stop_callback on_stop(stop, [&] { shutdown(listener_.get(), SHUT_RDWR); });
        while (const Descriptor client{accept(listener_.get(), nullptr, nullptr)}) {
            const auto text = receive_all(client.get());
            (void)send(client.get(), text.data(), text.size(), MSG_NOSIGNAL);
        }
    }};
};

// What comes back through a port; "refused" when nobody listens there.
inline std::string echo_through(int port, const std::string& text = "hello") {
    const auto socket = connect_to(port);
    if (!socket)
        return "refused";
    (void)send(socket.get(), text.data(), text.size(), MSG_NOSIGNAL);
    shutdown(socket.get(), SHUT_WR);
    return receive_all(socket.get());
}

class Tunnels : public testing::Test, protected ConnectingProgram {
  protected:
    Tunnels() {
        register_commands(commands_);
        scope_.on_reset(key_manager::ResetStep::tunnels,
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

    // Another manager, with one forward of "h1".
    TunnelManager& start_with(Persistence persistence, Opener open, Reopener reopen) {
        auto app = kept_app();
        auto& tunnels = app.manage<TunnelManager>(std::move(persistence));
        const auto epoch = sessions_.owner_epoch();
        tunnels.reset_for_owner(epoch);
        EXPECT_TRUE(
            tunnels.start({.host_id = "h1",
                           .forwards = {{"f", {}, static_cast<std::uint16_t>(free_port()), "web", 80}},
                           .owner_epoch = epoch,
                           .open = std::move(open),
                           .reopen = std::move(reopen)}));
        return tunnels;
    }

    // Waits until the list of all forwards has the text in it.
    bool shows(std::string_view text) {
        auto changes = changes_.lock();
        return changes_.wait(changes, {}, std::chrono::steady_clock::now() + support::patience,
                             [&](int) { return json::to_text(tunnels_.snapshot()).contains(text); });
    }

    SshServer server_{"MaxStartups 100"};
    Echo echo_;
    TunnelManager& tunnels_ = app_.manage<TunnelManager>(Persistence{.pauses = {0ms, 50ms}, .timeout = 60s});
    static inline auto& changes_ = *new Watched<int>(Rank::connection_attempts, 0);
    int questions_ = 0;
    shell::Subscription answering_ = app_.listen("ssh-fingerprint-question-h1", [this](const std::string&) {
        ++questions_;
        EXPECT_TRUE(attempts_.confirm_fingerprint("h1", {}, true));
    });
};

} // namespace velith::ssh::tunnel::test
