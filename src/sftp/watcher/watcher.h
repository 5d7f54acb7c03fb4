#pragma once

#include "error/app_error.h"
#include "sftp/files/reading.h"
#include "sftp/transfer/queue_state.h"
#include "sftp/watcher/save_watcher.h"
#include "shell/app.h"

namespace velith::sftp {

struct ActiveWatcher {
    std::string watchId;
    std::string sessionId;
    std::string remotePath;
    std::string localPath;
    std::string programPath;
};
BOOST_DESCRIBE_STRUCT(ActiveWatcher, (), (watchId, sessionId, remotePath, localPath, programPath))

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
    using Download = std::function<Result<FileContent, AppError>(std::string_view label)>;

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

    // For the transfer queue. Unless the person has said "Overwrite", which is a job's conflict policy, a
    // save replaces only the text with which its program began.
    std::optional<SaveUpload> upload_begins(const TransferJob& job);

    // When a page is loaded again, or gets a tab from another window, it sends
    // "sftp://file-session-taken-over". Then it hears again of the saves that aren't on the server.
    void listen_for_pages(shell::App app);

    // The files that seem to be open still, and those with a save that isn't on the server. One whose program
    // has ended counts again from its next save on.
    std::vector<ActiveWatcher> list_for_session(const std::string& session_id);
    // What the copy's program has saved under other names. Nobody uploads that.
    std::vector<std::string> list_files_beside(const std::string& watch_id);
    // The watch ids of the copies that programs may still have which velith has started. A program that is
    // started for another file often passes that one on to its first window, and ends.
    std::vector<std::string> list_in_use();
    // What was saved in copies of an earlier velith that was killed, or that kept them since their saves
    // hadn't arrived. Each save is given once.
    std::vector<std::string> take_left();
    std::size_t watcher_count();

    void stop_watch(const std::string& watch_id);
    // A session that is connected again has another id. Its copies go on through that one.
    void hand_over(const std::string& session_id, const std::string& next_session_id);
    void stop_all_for_session(const std::string& session_id);
    // For a change of account: no copy stays.
    void stop_all(const std::vector<std::string>& closed_session_ids);
    // For the end of velith: only the copies stay that hold a save which isn't on the server.
    void clean_up();

  private:
    struct Watcher;
    struct Shared;

    Result<ActiveWatcher, AppError> reopen(const shell::App& app, const std::shared_ptr<Watcher>& watcher,
                                           const std::string& program_path, const Download& download);
    Result<void, AppError> start_program(const shell::App& app, const std::shared_ptr<Watcher>& watcher,
                                         const std::string& program_path);
    // Neither gives one that was stopped.
    std::vector<std::shared_ptr<Watcher>> of_session(const std::string& session_id) const;
    std::shared_ptr<Watcher> find(const std::string& watch_id) const;
    // The watcher of the copy whose save an upload brings to the server, also one that was stopped. The
    // session isn't compared: an upload may begin before the copy was handed over.
    std::shared_ptr<Watcher> of_save(const std::string& local_path, const std::string& remote_path) const;
    // Removes the copy, unless that alone holds a save.
    void end_watch(Watcher& watcher);
    void repeat_reports(const shell::App& app, const std::string& session_id) const;
    void program_ended(const shell::App& app, Watcher& watcher, pid_t program, bool was_killed,
                       bool was_handed_over);

    std::shared_ptr<Shared> shared_;
};

} // namespace velith::sftp
