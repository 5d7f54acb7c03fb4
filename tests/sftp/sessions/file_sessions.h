/*
 * Base for tests that work on file sessions through the program's commands, with JSON in and the
 * answer back as text. It registers the commands, ties the sessions to the reset of the signed-in
 * user and answers the question about a host key. Tests load a host, open a session on it and pass
 * its id to further commands.
 */
#pragma once

#include "sftp/commands/commands.h"
#include "sftp/manager/manager.h"
#include "sftp/watcher/watcher.h"
#include "support/connecting_program.h"
#include "support/program_end.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace velith::sftp::test {

inline const std::string not_opened = "Failed to open SFTP session: ";

// Opens file sessions as a page does, under the connection id "c1", and trusts whatever key it is asked
// about.
class FileSessions : public testing::Test, protected support::ConnectingProgram {
  protected:
    FileSessions() {
        sftp::register_commands(commands_);
        app_.manage<FileWatcherManager>();
        scope_.on_reset(key_manager::ResetStep::file_sessions,
                        [&files = files_](auto& change) { files.close_all_for_owner(change.epoch); });
        // No session is open yet, so what matters is that the manager learns the current owner
        // epoch.
        files_.close_all_for_owner(sessions_.owner_epoch());
    }

    void answer_question() { EXPECT_TRUE(attempts_.confirm_fingerprint("c1", {}, true)); }

    // With a password.
    static hosts::DecryptedSshHost host_at(int port, std::string username = "anna") {
        return {.name = "host",
                .host = "127.0.0.1",
                .port = static_cast<std::uint16_t>(port),
                .username = std::move(username),
                .authType = hosts::SshHostAuthType::password,
                .password = SecureString("secret")};
    }

    // The extra text lands inside "input" and must begin with a comma.
    std::string open(const std::string& host_id, const std::string& more = "") {
        return call(
            "sftp_open_session",
            fmt::format(R"({{"input":{{"hostEntryId":"{}","connectionId":"c1"{}}}}})", host_id, more));
    }

    // Throws the answer itself, so a failed opening shows its reason. This also works in a
    // fixture's constructor, where ASSERT macros cannot be used.
    SftpSessionInfo opened(const std::string& host_id, const std::string& more = "") {
        const auto answer = open(host_id, more);
        const auto info = json::read<SftpSessionInfo>(answer);
        if (!info)
            throw std::runtime_error(answer);
        return *info;
    }

    // Here the extra text stands beside the session id: ,"path":"/a" gives
    // {"sessionId":"…","path":"/a"}.
    std::string ask(const std::string& command, const std::string& session_id, const std::string& more = "") {
        return call(command, fmt::format(R"({{"sessionId":"{}"{}}})", session_id, more));
    }

    SftpSessionManager& files_ = app_.manage<SftpSessionManager>(app_);
    // A test may replace this at any time, as the listener looks it up on each question. It is
    // declared before the subscription and so outlives it.
    std::function<void()> on_question_ = [this] { answer_question(); };
    shell::Subscription questions_ =
        app_.listen("ssh-fingerprint-question-c1", [this](const std::string&) { on_question_(); });
};

} // namespace velith::sftp::test
