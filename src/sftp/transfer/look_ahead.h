#pragma once

#include "sftp/client/pace.h"
#include "sftp/files/file_status.h"
#include "sftp/transfer/scheduler.h"
#include "utils/clock.h"
#include "utils/guarded.h"

#include <unordered_map>

// On a line with high latency, a small file's time goes into round trips. So the server is asked what the
// next jobs will want to know while earlier ones run. Nothing on the server changes before a job runs.
namespace velith::sftp {

// How long an answer is as good as a new one.
inline constexpr std::chrono::seconds best_before{2};

// What asking ahead has shown of a session's connection and server.
struct LineRecord {
    std::size_t most_files = 32; // that may be opened ahead
    std::size_t under_way = 0;   // bytes of files that are being fetched ahead
    std::size_t held = 0;        // files that are or may soon be open ahead
    Pace pace;
    std::chrono::steady_clock::duration quickest = std::chrono::steady_clock::duration::max();
};

using SharedLineRecord = std::shared_ptr<Watched<LineRecord>>;

// What is asked ahead about one job's remote file: its status, and the opened source of a download with its
// first bytes. Answers that are too old aren't given.
class AskedAhead {
  public:
    AskedAhead(const TransferJob& job, const std::shared_ptr<SftpClient>& sftp, const Clock& clock,
               SharedLineRecord line);

    // Waits for the answers, and keeps them until they are taken, dropped or too old.
    void ask(std::shared_ptr<SftpClient> sftp);

    // For the job that runs. Both wait for an answer that is under way, and give it once. When they give
    // nothing, the job has to ask the server itself.
    std::optional<Found> status(const std::shared_ptr<SftpClient>& sftp, const std::string& path, Links links,
                                const std::stop_token& stop);
    std::optional<RemoteFile> source(const std::shared_ptr<SftpClient>& sftp, const std::stop_token& stop);

    // Gives up the answers. The file that was opened ahead is closed soon.
    void drop() { dropped_.request_stop(); }

    bool is_current(const std::shared_ptr<SftpClient>& sftp) const;

  private:
    struct Answers {
        std::optional<Found> status;
        std::optional<RemoteFile> source;
        bool are_complete = false;
    };

    void put_questions(SftpClient& sftp);
    std::optional<RemoteFile> open_source(SftpClient& sftp, std::uint64_t size);

    const std::string path_;
    const bool is_download_;
    const std::weak_ptr<SftpClient> sftp_;
    const Clock& clock_;
    const std::chrono::steady_clock::time_point asked_at_;
    const PathWatch watch_;
    const SharedLineRecord line_;
    const std::size_t size_; // of what is fetched ahead
    std::size_t under_way_;  // the line's bytes in flight when this was asked, its own included
    std::stop_source dropped_;
    Watched<Answers> answers_{Rank::sftp_client};
};

// Chooses what is asked ahead. The queue's lock guards it.
class LookAhead {
  public:
    explicit LookAhead(const Clock& clock) : clock_(clock) {}

    LookAhead(const LookAhead&) = delete;

    ~LookAhead() { drop_all(); }

    // Call it when a job starts, with the jobs that wait in its session and all jobs that run.
    void ask_for_next(const std::string& session_id, const std::shared_ptr<SftpClient>& sftp,
                      const Scheduler::Waiting& waiting, std::span<const TransferJob> running);
    // Hands the job that starts what was asked ahead for it. Null when nothing was.
    std::shared_ptr<AskedAhead> take(const TransferJob& job);
    void drop(const TransferJob& job);
    // Closes the files that are open ahead in a session. The returned record tells when that is done.
    SharedLineRecord make_room(const std::string& session_id);
    void drop_session(const std::string& session_id);
    void drop_all();

  private:
    struct Session {
        std::unordered_map<std::string, std::shared_ptr<AskedAhead>> asked; // by the job's id
        SharedLineRecord line = std::make_shared<Watched<LineRecord>>(Rank::sftp_client);
    };

    const Clock& clock_;
    std::map<std::string, Session> sessions_;
};

} // namespace velith::sftp
