#pragma once

#include "error/app_error.h"
#include "sftp/files/file_status.h"
#include "sftp/types/transfer.h"
#include "sftp/watcher/save_watcher.h"
#include "shell/app.h"

namespace velith::sftp {

struct ActiveWatcher {
    std::string watchId;
    std::string sessionId;
    std::string remotePath;
    std::string localPath;
    std::string programPath;
    // The time and size of the server's file when the copy was last equal to it, written as the page does.
    // Nothing when nobody knows.
    std::optional<std::string> stamp = {};
};
BOOST_DESCRIBE_STRUCT(ActiveWatcher, (), (watchId, sessionId, remotePath, localPath, programPath, stamp))

// "sftp://file-watcher-changed". The page answers it with an upload.
struct FileWatcherChangedPayload {
    std::string watchId;
    std::string sessionId;
    std::string localPath;
    std::string remotePath;
};
BOOST_DESCRIBE_STRUCT(FileWatcherChangedPayload, (), (watchId, sessionId, localPath, remotePath))

// The remote files that are open in other programs, each as a local copy that is watched until its session is
// closed: many programs pass the file on to a process that was running already, and end. A copy with a save
// that isn't on the server is neither overwritten nor removed, except when the account changes. All copies of
// a FileWatcherManager share one table of watchers.
class FileWatcherManager {
  public:
    // Gives the server's file. The label names the caller in the log.
    using Download = std::function<Result<Bytes, AppError>(std::string_view label)>;

    explicit FileWatcherManager(SaveDelays delays = {});

    // Opens a copy of the file in the program. If the file has a watcher already, its copy is refreshed, and
    // the program is started on it once more.
    Result<ActiveWatcher, AppError> open_with_external(const shell::App& app, const std::string& session_id,
                                                       const std::string& remote_path,
                                                       const std::string& program_path,
                                                       const Download& download);

    // Writes a text that is on the server already into the copy, which doesn't count as a save.
    Result<void, AppError> write_and_suppress(const std::string& watch_id, std::string_view content);

    // Whether an upload from the local to the remote path brings a program's save to the server.
    bool is_save(const std::string& local_path, const std::string& remote_path) const;

    // For the transfer queue, which calls the returned function when the upload has ended. That notes how it
    // has left the file on the server: the page that began the upload may be gone.
    std::function<void(const UploadEnd&)> upload_begins(const TransferJob& job);

    // A page may be loaded again between the report of a save and its upload. The new page then sends
    // "sftp://file-session-taken-over", and gets the report again.
    void listen_for_pages(shell::App app);

    // For the pages that come later: they must not upload a save over what somebody else has changed.
    void note_stamp(const std::string& watch_id, std::optional<std::string> stamp);

    // The files that seem to be open still, and those with a save that no page has uploaded. One whose
    // program has ended counts again from its next save on.
    std::vector<ActiveWatcher> list_for_session(const std::string& session_id);
    // Also one whose program has ended.
    std::optional<ActiveWatcher> get(const std::string& watch_id);
    // What the copy's program has saved under other names. Nobody uploads that.
    std::vector<std::string> list_files_beside(const std::string& watch_id);
    // What was saved in copies of an earlier velith that was killed, or that kept them since their saves
    // hadn't arrived. Each save is given once.
    std::vector<std::string> take_left();
    std::size_t watcher_count();

    void stop_watch(const std::string& watch_id);
    void stop_all_for_session(const std::string& session_id);
    // For a change of account: no copy stays.
    void stop_all(const std::vector<std::string>& closed_session_ids);
    // For the end of velith: only the copies stay that hold a save which isn't on the server.
    void clean_up();

  private:
    struct Watcher;
    struct Shared;

    Result<ActiveWatcher, AppError> reopen(const shell::App& app, Watcher& watcher,
                                           const std::string& program_path, const Download& download);
    Result<void, AppError> start_program(const shell::App& app, Watcher& watcher,
                                         const std::string& program_path);
    std::shared_ptr<Watcher> find(const std::function<bool(const ActiveWatcher&)>& fits);
    std::shared_ptr<Watcher> take(const std::string& watch_id);
    void end_watch(Watcher& watcher);
    void repeat_unanswered_reports(const shell::App& app, const std::string& session_id) const;
    void program_ended(const shell::App& app, const std::string& watch_id, pid_t program, bool was_killed,
                       bool was_handed_over);

    std::shared_ptr<Shared> shared_;
};

} // namespace velith::sftp
