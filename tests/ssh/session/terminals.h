#pragma once

#include "ssh/connection/peer.h"
#include "ssh/session/manager.h"
#include "support/comes_true.h"
#include "support/heard_page.h"
#include "support/kept_app.h"

namespace velith::ssh::test {

// Sessions on a real server, and a page that hears of "s".
class TerminalsTest : public testing::Test {
  protected:
    TerminalsTest() { attach(page_); }

    static void attach(HeardPage& page) {
        page.listen("ssh-data-s");
        page.listen("ssh-disconnected-s");
    }

    // A command in place of a shell prints exactly what it was told to.
    OpenedShell open(const std::string& command) const {
        auto connection = sign_in(server_);
        auto channel = connection->exec(command, {});
        if (!channel)
            throw std::runtime_error(channel.error().text);
        return {std::move(connection), std::move(*channel), {}};
    }

    // Null when it has ended already.
    std::shared_ptr<SshSession> start(OpenedShell shell, SessionLog log = {}) {
        if (!sessions_.add_session_for_owner(sessions_.owner_epoch(), "s", std::move(shell), std::move(log)))
            throw std::runtime_error("the session was refused");
        return sessions_.find("s");
    }

    std::shared_ptr<SshSession> start(const std::string& command, SessionLog log = {}) {
        return start(open(command), std::move(log));
    }

    // What the page hears until the session's end, and that.
    static std::string heard(HeardPage& page) {
        std::string text;
        for (;;) {
            const auto message = page.next();
            if (message.name != "ssh-data-s")
                return text + "|" + message.text;
            text += message.text;
        }
    }

    SshServer server_;
    shell::App app_ = kept_app();
    SshSessionManager& sessions_ = app_.manage<SshSessionManager>(app_);
    HeardPage page_{app_};
};

// More than all buffers on the way hold, and no two lines alike.
inline std::string numbered_lines(int count) {
    std::string text;
    for (int i = 0; i < count; ++i)
        text += fmt::format("{:063}\n", i);
    return text;
}

inline std::string print_lines(int count) {
    return fmt::format("seq -f %063.0f 0 {}", count - 1);
}

} // namespace velith::ssh::test
