/*
 * Opens one SFTP session over SSH and lets a program use it with plain calls that block. The
 * constructor sets up the managers and the session, whose id ask() then adds to the arguments of
 * each command. Transfers may go on after ask() has returned, so await_transfers() follows the
 * queue until no job is left unfinished.
 */
#pragma once

#include "sftp/commands/commands.h"
#include "sftp/manager/manager.h"
#include "sftp/watcher/watcher.h"
#include "ssh_peers.h"

namespace velith::support {

// A file session of anna's, used through the commands. What fails throws.
class FileSession : ConnectingProgram {
  public:
    FileSession(int port, const std::string& key_file) {
        app_.manage<sftp::FileWatcherManager>();
        sftp::register_commands(commands_);
        files_.close_all_for_owner(sessions_.owner_epoch());
        load_key_host(*this, "host", port, key_file);
        const auto opened =
            call("sftp_open_session", R"({"input":{"hostEntryId":"host","connectionId":"c"}})");
        session_id_ = json::read<sftp::SftpSessionInfo>(opened).value().sessionId;
        // Needs the session's id, so it comes after opening. It holds `this`, so the object must
        // stay where it is.
        trust_ = app_.listen("ssh-fingerprint-question-" + session_id_, [this](const std::string&) {
            (void)attempts_.confirm_fingerprint(session_id_, {}, true);
        });
    }

    void await_transfers() {
        while (const auto job_id = unfinished_job()) {
            const auto changed = std::make_shared<tasks::Event>();
            const auto subscription =
                app_.listen("sftp-job-status-" + *job_id, [=](auto&) { changed->set(); });
            // Looks again after subscribing: a job that finished in between sends no further
            // event, and the wait would never end.
            if (unfinished_job() == job_id)
                changed->wait();
        }
    }

    // The answer's JSON. `more` are JSON members, each with its comma.
    std::string ask(const std::string& command, std::map<std::string, std::string> texts,
                    const std::string& more = "") {
        texts["sessionId"] = session_id_;
        // Joins two sets of members by dropping the second one's brace: with "a":1, in `more` it
        // makes {"a":1,"sessionId":"..."}. The id keeps `texts` from being empty, so that comma
        // always has a member after it.
        const auto arguments = "{" + more + json::to_text(texts).substr(1);
        const auto answer = commands_.run(*commands_.find(command), command, app_, window_, arguments);
        if (!answer.ok)
            throw std::runtime_error(answer.text.reveal());
        return answer.text.reveal();
    }

    // The last one.
    std::optional<std::string> unfinished_job() {
        // Goes from the newest job back and throws at the first one with an error.
        const auto jobs = files_.transfer_queue().list_all_jobs();
        for (auto job = jobs.rbegin(); job != jobs.rend(); ++job) {
            if (job->errorMessage)
                throw std::runtime_error(*job->errorMessage);
            if (job->status != sftp::JobStatus::Completed)
                return job->jobId;
        }
        return std::nullopt;
    }

  private:
    sftp::SftpSessionManager& files_ = app_.manage<sftp::SftpSessionManager>(app_);
    std::string session_id_;
    shell::Subscription trust_; // asked for before sudo's password
};

} // namespace velith::support
