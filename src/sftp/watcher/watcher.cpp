/*
 * Ties the copies, their saves and the programs that edit them together for the app. Opening a
 * remote file downloads it, writes a copy, watches that and starts the program; a detached thread
 * waits for the program and then calls `program_ended`. Saves go out as events, and the callbacks
 * from `upload_begins` settle whether the copy is still the only holder of a saved text. A watcher
 * that is stopped with an unsent save stays in the table with its copy; `end_watch` removes both
 * otherwise, while `stop_all` drops everything.
 */
#include "sftp/watcher/watcher.h"

#include "sftp/watcher/edit_copy.h"
#include "shell/installed_programs.h"
#include "utils/id.h"
#include "utils/log.h"
#include "utils/process.h"
#include "utils/text.h"

#include <algorithm>
#include <fmt/format.h>
#include <set>
#include <sys/wait.h>
#include <thread>

namespace velith::sftp {

namespace fs = std::filesystem;

// One remote file opened in a session, with its copy. It is shared by the table, the report
// callback in `SaveWatcher` and the threads that wait for programs, so it outlives its removal
// from the table while one of them still uses it.
struct FileWatcherManager::Watcher {
    Watcher(const ActiveWatcher& info, fs::path copy)
        : copy(std::move(copy)), info_(Rank::file_watcher, info) {}

    ActiveWatcher info() { return *info_.lock(); }

    void set_info(const ActiveWatcher& info) { *info_.lock() = info; }

    const fs::path copy;
    // Stays 0 when `add` fails. Linux numbers watches from 1, so `end_watch` then finds no save
    // and just cleans up the copy.
    SaveWatcher::Id saves = 0;
    std::atomic<bool> has_ended = false;              // its program, and nobody has saved since
    std::atomic<bool> is_stopped = false;             // nobody hears of its saves any more
    Guarded<std::monostate> turn{Rank::watched_file}; // held while the copy is written or its watch ended
    // Of the server's text with which the program began, or which it has saved.
    Guarded<std::optional<Stamp>> stamp{Rank::file_watchers};

  private:
    Guarded<ActiveWatcher> info_;
};

// Held by a shared pointer because copies of the manager live on in detached threads and
// callbacks.
struct FileWatcherManager::Shared {
    struct Table {
        // By watch id. One that was stopped stays as long as its copy alone holds a save.
        std::map<std::string, std::shared_ptr<Watcher>> watchers;
        // Of all sessions that had a copy. What programs have saved beside it stays there.
        std::set<fs::path> folders;
    };

    explicit Shared(SaveDelays delays) : handed_over(delays.handed_over), saves(delays) {}

    const std::chrono::milliseconds handed_over;
    Guarded<Table> table{Rank::file_watchers};
    // A multiset, since the same program may run several times: started twice and ended once, its
    // path is still in here.
    Guarded<std::multiset<std::string>> running{Rank::file_watchers}; // the paths of programs
    SaveWatcher saves;
    shell::Subscription arriving_pages;
};

namespace {

void report_save(shell::App app, const ActiveWatcher& info) {
    app.emit("sftp://file-watcher-changed",
             FileWatcherChangedPayload{info.watchId, info.sessionId, info.localPath, info.remotePath});
}

void report_end(shell::App app, const ActiveWatcher& info, bool is_whole = true) {
    app.emit(is_whole ? "sftp://file-watcher-stopped" : "sftp://file-save-cut-off", info.watchId);
}

// `program_path` is the program itself, or its desktop entry.
Result<pid_t, AppError> launch_external_program(const std::string& program_path, const fs::path& copy) {
    const auto fail = [&](const IoError& error) {
        return Fail(IoError{error.code, fmt::format("Failed to launch '{}': {}", program_path, error.text)});
    };
    std::vector<std::string> words{program_path, copy};
    if (program_path.ends_with(".desktop")) {
        auto command = shell::command_of(program_path, copy);
        if (!command)
            return fail(IoError::other(command.error()));
        words = std::move(*command);
    }
    const auto process = start_process({.words = std::move(words)});
    if (!process)
        return fail(process.error());
    return *process;
}

} // namespace

FileWatcherManager::FileWatcherManager(SaveDelays delays) : shared_(std::make_shared<Shared>(delays)) {}

Result<ActiveWatcher, AppError> FileWatcherManager::open_with_external(const shell::App& app,
                                                                       const std::string& session_id,
                                                                       const std::string& remote_path,
                                                                       const std::string& program_path,
                                                                       const Download& download) {
    log::debug("[SFTP] open_with_external: {} with {}", remote_path, program_path);
    // Within a session one remote file has one copy. A stopped watcher isn't found here, so the
    // file then gets a new copy although the old one may still be kept.
    for (const auto& watcher : of_session(session_id))
        if (watcher->info().remotePath == remote_path)
            return reopen(app, watcher, program_path, download);

    // Downloaded before anything is created, so a failure leaves nothing to clean up.
    const auto content = TRY(download("open_with_external"));
    const auto folder = session_folder(session_id);
    if (!folder)
        return Fail(AppError::InvalidInput("Invalid SFTP session id"));
    // Entered before the copy is made, so `clean_up` and `stop_all` know the folder even if the
    // next step fails.
    shared_->table.lock()->folders.insert(*folder);
    const auto copy = TRY(create_edit_copy(*folder, local_leaf_name(remote_path), content.bytes));

    const ActiveWatcher info{id::generate(), session_id, remote_path, text::to_utf8(copy.native()),
                             program_path};
    const auto watcher = std::make_shared<Watcher>(info, copy);
    *watcher->stamp.lock() = content.stamp;
    auto started = [&]() -> Result<void, AppError> {
        // The copy is watched before the program starts, or its first save could go unseen.
        watcher->saves = TRY(shared_->saves.add(copy, [app, watcher] {
            if (watcher->is_stopped)
                return;
            // A save after the program's end shows that something still edits the copy, so the
            // watcher counts as live again. `repeat_reports` triggers the same callback and has to
            // undo this.
            watcher->has_ended = false;
            report_save(app, watcher->info());
        }));
        shared_->table.lock()->watchers[info.watchId] = watcher;
        log::debug("[FileWatcher] start_watch: Watching {} (watch_id={})", info.localPath, info.watchId);
        return start_program(app, watcher, program_path);
    }();
    if (!started) {
        end_watch(*watcher);
        return Fail(std::move(started.error()));
    }
    return info;
}

Result<void, AppError> FileWatcherManager::start_program(const shell::App& app,
                                                         const std::shared_ptr<Watcher>& watcher,
                                                         const std::string& program_path) {
    const auto start = std::chrono::steady_clock::now();
    const auto process = TRY(launch_external_program(program_path, watcher->copy));
    shared_->saves.add_program(watcher->saves, process);
    shared_->running.lock()->insert(program_path);
    watcher->has_ended = false;
    // Not a task: the end of velith waits for those, and an editor may well stay open.
    std::thread([=, manager = *this]() mutable {
        const auto status = wait_for_process(process);
        // `extract` takes out a single entry, where erasing by key would drop those of other
        // running instances too.
        manager.shared_->running.lock()->extract(program_path);
        const auto ran_for = std::chrono::steady_clock::now() - start;
        // With the default of 5000 ms, an exit with 0 after 300 ms counts as handed over; an exit
        // with 0 after 6000 ms, or with another status, does not.
        const bool was_handed_over = status == 0 && ran_for < manager.shared_->handed_over;
        manager.program_ended(app, *watcher, process, status && WIFSIGNALED(*status), was_handed_over);
    }).detach();
    return {};
}

Result<ActiveWatcher, AppError> FileWatcherManager::reopen(const shell::App& app,
                                                           const std::shared_ptr<Watcher>& watcher,
                                                           const std::string& program_path,
                                                           const Download& download) {
    log::debug("[SFTP] open_with_external: reopen — file already watched at {}", watcher->info().localPath);
    // An unsent save exists only in the copy, so it is reported again and no download replaces it.
    if (!shared_->saves.report_unsent(watcher->saves)) {
        // Read before the download. If this is 3 and a program saves meanwhile, `overwrite` finds
        // 4 and leaves the copy alone, and the stamp stays as well.
        const auto changes = shared_->saves.changes(watcher->saves);
        const auto content = TRY(download("re_download_to_local"));
        // Taken after the download, so that a slow transfer doesn't hold up `end_watch`, and given
        // back before the program starts.
        const auto turn = watcher->turn.lock();
        if (TRY(shared_->saves.overwrite(watcher->saves, content.bytes, changes)))
            *watcher->stamp.lock() = content.stamp;
    }
    // Without its watcher, whatever the program saved would stay on this computer.
    if (watcher->is_stopped)
        return Fail(AppError::NotFound("Watcher vanished during reopen"));
    TRY(start_program(app, watcher, program_path));
    auto info = watcher->info();
    info.programPath = program_path;
    watcher->set_info(info);
    return info;
}

Result<void, AppError> FileWatcherManager::write_and_suppress(const std::string& watch_id,
                                                              std::string_view content) {
    const auto watcher = find(watch_id);
    if (!watcher) {
        log::warn("[FileWatcher] write_and_suppress: Unknown watcher {}", watch_id);
        return {};
    }
    const auto turn = watcher->turn.lock();
    // No count is passed, so only an unsent save keeps the copy from being written. The stamp is
    // computed from the text, as there is no download that brings one.
    if (TRY(shared_->saves.overwrite(watcher->saves, as_bytes(content))))
        *watcher->stamp.lock() = Stamp::of(as_bytes(content));
    log::debug("[FileWatcher] write_and_suppress: Updated \"{}\" (watcher={})", watcher->info().localPath,
               watch_id);
    return {};
}

bool FileWatcherManager::is_save(const std::string& local_path, const std::string& remote_path) const {
    return of_save(local_path, remote_path) != nullptr;
}

std::optional<SaveUpload> FileWatcherManager::upload_begins(const TransferJob& job) {
    // Uploads with no policy or with Overwrite go on. For any other policy there are no callbacks,
    // so the save stays unsent here.
    if (job.conflictPolicy.value_or(ConflictPolicy::Overwrite) != ConflictPolicy::Overwrite)
        return std::nullopt;
    const auto watcher = of_save(job.localPath, job.remotePath);
    if (!watcher)
        return std::nullopt;
    // Without a policy, the stamp of the server's text that the save is based on goes along; an
    // explicit Overwrite gets none.
    const auto replaces = job.conflictPolicy ? std::nullopt : *watcher->stamp.lock();
    // "Overwrite" also holds for what the program saves meanwhile.
    const auto found = [watcher](const std::optional<Stamp>& old) { *watcher->stamp.lock() = old; };
    // `changes` is fetched right here, as the upload begins. A program's write during the upload
    // then raises the count, `upload_completed` says false, and the copy stays unsent and without
    // a new note.
    const auto ended = [shared = shared_, watcher, changes = shared_->saves.upload_begins(watcher->saves)](
                           const std::optional<Stamp>& uploaded) {
        *watcher->stamp.lock() = uploaded; // half a save may be replaced unasked
        if (uploaded && shared->saves.upload_completed(watcher->saves, changes))
            note_known(watcher->copy);
    };
    return SaveUpload{replaces, ended, found};
}

void FileWatcherManager::listen_for_pages(shell::App app) {
    shared_->arriving_pages =
        app.listen("sftp://file-session-taken-over", [app, manager = *this](const std::string& payload) {
            if (const auto session_id = json::read<std::string>(payload))
                manager.repeat_reports(app, *session_id);
        });
}

void FileWatcherManager::repeat_reports(const shell::App& app, const std::string& session_id) const {
    for (const auto& watcher : of_session(session_id)) {
        // Read first, because the report sets `has_ended` to false in the callback from
        // `open_with_external`. A watcher whose program hadn't ended gets no end event.
        const bool had_ended = watcher->has_ended;
        if (!shared_->saves.report_unsent(watcher->saves) || !had_ended)
            continue;
        watcher->has_ended = true; // which a new save would have changed
        report_end(app, watcher->info());
    }
}

std::vector<ActiveWatcher> FileWatcherManager::list_for_session(const std::string& session_id) {
    std::vector<ActiveWatcher> found;
    for (const auto& watcher : of_session(session_id))
        if (!watcher->has_ended || shared_->saves.is_unsent(watcher->saves))
            found.push_back(watcher->info());
    return found;
}

std::vector<std::string> FileWatcherManager::list_files_beside(const std::string& watch_id) {
    std::vector<std::string> paths;
    if (const auto watcher = find(watch_id))
        for (const auto& path : files_beside(watcher->copy))
            paths.push_back(text::to_utf8(path.native()));
    return paths;
}

std::vector<std::string> FileWatcherManager::list_in_use() {
    const auto running = *shared_->running.lock();
    const auto watchers = shared_->table.lock()->watchers;
    std::vector<std::string> watch_ids;
    // An editor started for one file may take over a second in the same window, and the second
    // file's own process ends at once. That file still counts as in use as long as a process with
    // the same program path runs.
    for (const auto& [id, watcher] : watchers)
        if (running.contains(watcher->info().programPath) || shared_->saves.has_programs(watcher->saves))
            watch_ids.push_back(id);
    return watch_ids;
}

std::vector<std::string> FileWatcherManager::take_left() {
    const auto own_folders = shared_->table.lock()->folders;
    std::vector<std::string> paths;
    for (const auto& copy : all_edit_copies()) {
        // For {root}/{session}/{random}/{name}, going up twice gives {root}/{session}, the form
        // kept in `folders`. Sessions that this run has made copies for are skipped.
        if (own_folders.contains(copy.parent_path().parent_path()) || is_known(copy))
            continue;
        // Noted at once, so the next call doesn't name it again unless it has changed.
        note_known(copy);
        paths.push_back(text::to_utf8(copy.native()));
    }
    return paths;
}

std::size_t FileWatcherManager::watcher_count() {
    const auto table = shared_->table.lock();
    return std::ranges::count_if(table->watchers, [](const auto& entry) {
        return !entry.second->has_ended && !entry.second->is_stopped;
    });
}

void FileWatcherManager::stop_watch(const std::string& watch_id) {
    if (const auto watcher = find(watch_id)) {
        log::info("[FileWatcher] stop_watch: Stopped watcher {}", watch_id);
        end_watch(*watcher);
    }
}

void FileWatcherManager::hand_over(const std::string& session_id, const std::string& next_session_id) {
    for (const auto& watcher : of_session(session_id)) {
        auto info = watcher->info();
        // Only the id changes. The copy stays in the folder of the old session, so `copy` and
        // `localPath` remain valid.
        info.sessionId = next_session_id;
        watcher->set_info(info);
    }
}

void FileWatcherManager::stop_all_for_session(const std::string& session_id) {
    for (const auto& watcher : of_session(session_id)) {
        log::info("[FileWatcher] stop_all_for_session: Stopping watcher {} for session {}",
                  watcher->info().watchId, session_id);
        end_watch(*watcher);
    }
    if (const auto folder = session_folder(session_id))
        ::rmdir(folder->c_str()); // unless copies were kept
}

void FileWatcherManager::stop_all(const std::vector<std::string>& closed_session_ids) {
    auto [watchers, folders] = std::exchange(*shared_->table.lock(), {});
    if (!watchers.empty())
        log::info("[FileWatcher] stop_all: Stopping {} watcher(s) of the previous account", watchers.size());
    for (const auto& [id, watcher] : watchers) {
        // Set first, so that from here on neither a due report nor an ending program sends an
        // event.
        watcher->is_stopped = true;
        // Unlike `end_watch`, this drops unsent saves too, as their folders are deleted below.
        shared_->saves.remove(watcher->saves);
    }
    for (const auto& session_id : closed_session_ids)
        if (const auto folder = session_folder(session_id))
            folders.insert(*folder);
    for (const auto& folder : folders) {
        std::error_code failure;
        // It gives up where somebody else removes a file first: a page that closes the session, or a program.
        do
            fs::remove_all(folder, failure);
        while (failure == std::errc::no_such_file_or_directory);
        if (failure)
            log::warn("[FileWatcher] stop_all: Failed to remove {}: {}", folder.native(), failure.message());
    }
}

void FileWatcherManager::clean_up() {
    // A copy of the table, because `end_watch` locks the real one and erases from it. The copy
    // also keeps each watcher alive meanwhile.
    const Shared::Table table = *shared_->table.lock();
    for (const auto& [id, watcher] : table.watchers)
        end_watch(*watcher);
    for (const auto& folder : table.folders)
        ::rmdir(folder.c_str()); // unless something was kept
}

std::vector<std::shared_ptr<FileWatcherManager::Watcher>>
FileWatcherManager::of_session(const std::string& session_id) const {
    std::vector<std::shared_ptr<Watcher>> found;
    const auto table = shared_->table.lock();
    for (const auto& [id, watcher] : table->watchers)
        if (!watcher->is_stopped && watcher->info().sessionId == session_id)
            found.push_back(watcher);
    return found;
}

std::shared_ptr<FileWatcherManager::Watcher> FileWatcherManager::find(const std::string& watch_id) const {
    const auto table = shared_->table.lock();
    const auto found = table->watchers.find(watch_id);
    return found != table->watchers.end() && !found->second->is_stopped ? found->second : nullptr;
}

std::shared_ptr<FileWatcherManager::Watcher>
FileWatcherManager::of_save(const std::string& local_path, const std::string& remote_path) const {
    // Stopped watchers are included, unlike in `find`: their last save may still be uploaded, and
    // that upload must be able to settle it.
    const auto table = shared_->table.lock();
    for (const auto& [id, watcher] : table->watchers)
        if (const auto info = watcher->info(); info.localPath == local_path && info.remotePath == remote_path)
            return watcher;
    return nullptr;
}

// The caller must hold its own pointer to the watcher, since erasing the table's entry may
// otherwise destroy it here. Taking `turn` waits for a write in progress, so the copy isn't
// deleted under it.
void FileWatcherManager::end_watch(Watcher& watcher) {
    const auto turn = watcher.turn.lock();
    watcher.is_stopped = true;
    if (!shared_->saves.remove_if_sent(watcher.saves)) {
        log::warn("[FileWatcher] Keeping {}: its last save is not on the server", watcher.info().localPath);
        return;
    }
    shared_->table.lock()->watchers.erase(watcher.info().watchId);
    cleanup_local_file(watcher.copy);
}

void FileWatcherManager::program_ended(const shell::App& app, Watcher& watcher, pid_t program,
                                       bool was_killed, bool was_handed_over) {
    // Called even for a stopped watcher, since `SaveWatcher` must drop the process from its list.
    const bool is_whole = shared_->saves.program_ended(watcher.saves, program, was_killed);
    if (watcher.is_stopped)
        return;
    // After a hand-over another window edits the file, and other programs may still have it open;
    // in both cases no end is reported.
    if (is_whole && (was_handed_over || shared_->saves.has_programs(watcher.saves)))
        return;
    // Opening the file again must not bring half a save to the server, so that gets a new copy.
    watcher.is_stopped = !is_whole;
    watcher.has_ended = true;
    const auto info = watcher.info();
    log::info("[FileWatcher] program_ended: {} is watched on without its program (watch_id={})",
              info.localPath, info.watchId);
    report_end(app, info, is_whole);
}

} // namespace velith::sftp
