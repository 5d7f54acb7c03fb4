#pragma once

#include "sftp/commands/commands.h"
#include "sftp/manager/manager.h"
#include "support/served_folder.h"

#include <fmt/core.h>
#include <set>

namespace velith::sftp {

namespace fs = std::filesystem;
using support::ScriptedSftpServer;
using support::SftpRequest;
using support::SftpServer;
using support::SftpServerProcess;

// The commands as pages call them, on a session with the real server unless another client is used.
class FileCommands : public ServedFolder {
  protected:
    FileCommands() {
        register_file_commands(commands_);
        use(server_.client);
    }

    void use(std::shared_ptr<SftpClient> client) {
        static int sessions_made = 0;
        session_id_ = std::to_string(++sessions_made);
        auto session =
            std::make_shared<StoredSftpSession>(SftpSessionInfo{.sessionId = session_id_}, std::move(client));
        ASSERT_TRUE(sessions_.add_session_for_owner(sessions_.owner_epoch(), std::move(session)));
    }

    // The answer's JSON, or the text of its failure. Further arguments are JSON members.
    std::string call(const std::string& command, const std::string& path, const std::string& further = "") {
        const auto arguments =
            fmt::format(R"({{"sessionId":"{0}","path":{1},"from":{1}{2}{3}}})", session_id_,
                        json::to_text(path), further.empty() ? "" : ",", further);
        const auto answer = commands_.run(*commands_.find(command), command, app_, window_, arguments);
        return answer.ok ? answer.text.reveal() : json::read<std::string>(answer.text.reveal()).value();
    }

    // All that is in the folder, at any depth.
    std::set<std::string> tree() const {
        std::set<std::string> names;
        for (const auto& entry : fs::recursive_directory_iterator(folder.path()))
            names.insert(entry.path().lexically_relative(folder.path()));
        return names;
    }

    struct stat status_of(const std::string& name) const {
        struct stat status{};
        ::lstat(path(name).c_str(), &status);
        return status;
    }

    SftpServer server_;
    std::string session_id_;

  private:
    shell::App app_ = shell::App::without_windows();
    shell::Window window_{nullptr};
    shell::Commands commands_;
    SftpSessionManager& sessions_ = app_.manage<SftpSessionManager>(app_);
};

using Names = std::set<std::string>;

} // namespace velith::sftp
