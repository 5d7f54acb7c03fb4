#pragma once

#include "ssh/session/manager.h"
#include "ssh_connection/peer.h"
#include "support/heard_page.h"

namespace velith::ssh::test {

// Sessions on a real server, and a page that hears of "s".
class TerminalsTest : public testing::Test {
  protected:
    using Message = HeardPage::Message;

    TerminalsTest() {
        page_.listen("ssh-data-s");
        page_.listen("ssh-disconnected-s");
    }

    // A command in place of a shell prints exactly what it was told to.
    OpenedShell open(const std::string& command) const {
        auto connection = sign_in(server_);
        auto channel = connection->exec(command, {});
        if (!channel)
            throw std::runtime_error(channel.error().text);
        return {std::move(connection), std::move(*channel), {}};
    }

    void start(const std::string& command, const std::string& id = "s") {
        ASSERT_TRUE(sessions_.add_session_for_owner(sessions_.owner_epoch(), id, open(command)));
    }

    // What the page hears until the session's end, and that.
    std::string heard() {
        std::string text;
        for (;;) {
            const auto message = page_.next();
            if (message.name != "ssh-data-s")
                return text + "|" + message.text;
            text += message.text;
        }
    }

    // The program keeps its state to the end as well.
    static shell::App kept_app() {
        static auto* apps = new std::vector<shell::App>;
        return apps->emplace_back(shell::App::without_windows());
    }

    SshServer server_;
    shell::App app_ = kept_app();
    SshSessionManager& sessions_ = app_.manage<SshSessionManager>(app_);
    HeardPage page_{app_};
};

} // namespace velith::ssh::test
