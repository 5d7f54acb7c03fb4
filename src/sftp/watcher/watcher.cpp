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

struct FileWatcherManager::Watcher {
    const ActiveWatcher info;
    const fs::path copy;
    SaveWatcher::Id saves = 0;
    std::atomic<bool> is_unanswered = false;          // a save was reported, and no upload has begun since
    std::atomic<bool> has_ended = false;              // its program, and nobody has saved since
    Guarded<std::monostate> turn{Rank::watched_file}; // held while the copy is written or its watch ended
    // Of the server's text with which the program began, or which it has saved.
    Guarded<std::optional<Stamp>> stamp{Rank::file_watchers};
};

struct FileWatcherManager::Shared {
    using Watchers = std::map<std::string, std::shared_ptr<Watcher>>; // by watch id

    struct Table {
        Watchers watchers;
        // All that were made. A copy can outlast its watcher and its session, but not the account.
        std::set<fs::path> copies;
        Watchers unsent; // whose watch has ended before their save was on the server, by their copies' paths

        // The watcher of the copy whose save an upload brings to the server. The session isn't compared:
        // after a lost connection, saves are uploaded through a new one.
        std::shared_ptr<Watcher> of_save(const std::string& local_path,
                                         const std::string& remote_path) const {
            for (const auto* all : {&watchers, &unsent})
                for (const auto& [id, watcher] : *all)
                    if (watcher->info.localPath == local_path && watcher->info.remotePath == remote_path)
                        return watcher;
            return nullptr;
        }
    };

    explicit Shared(SaveDelays delays) : handed_over(delays.handed_over), saves(delays) {}

    // True when the copy holds a save that isn't on the server.
    bool end_watch(const std::shared_ptr<Watcher>& watcher) {
        const auto& copy = watcher->info.localPath;
        table.lock()->unsent[copy] = watcher; // first: an upload that completes meanwhile takes it out again
        const bool is_unsent = saves.remove(watcher->saves);
        if (!is_unsent)
            table.lock()->unsent.erase(copy);
        return is_unsent;
    }

    const std::chrono::milliseconds handed_over;
    Guarded<Table> table{Rank::file_watchers};
    SaveWatcher saves;
    shell::Subscription arriving_pages;
};

namespace {

void report_save(shell::App app, const ActiveWatcher& info) {
    app.emit("sftp://file-watcher-changed",
             FileWatcherChangedPayload{info.watchId, info.sessionId, info.localPath, info.remotePath});
}

void report_end(shell::App app, const ActiveWatcher& info) {
    app.emit("sftp://file-watcher-stopped", info.watchId);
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

fs::path folder_of_session(const fs::path& copy) {
    return copy.parent_path().parent_path();
}

fs::file_time_type time_of(const std::string& copy) {
    std::error_code ignored; // a missing file has the earliest time
    return fs::last_write_time(copy, ignored);
}

} // namespace

FileWatcherManager::FileWatcherManager(SaveDelays delays) : shared_(std::make_shared<Shared>(delays)) {}

Result<ActiveWatcher, AppError> FileWatcherManager::open_with_external(const shell::App& app,
                                                                       const std::string& session_id,
                                                                       const std::string& remote_path,
                                                                       const std::string& program_path,
                                                                       const Download& download) {
    log::debug("[SFTP] open_with_external: {} with {}", remote_path, program_path);
    if (const auto watcher =
            find([&](auto& info) { return info.sessionId == session_id && info.remotePath == remote_path; }))
        return reopen(app, *watcher, program_path, download);

    const auto content = TRY(download("open_with_external"));
    const auto folder = session_folder(session_id);
    if (!folder)
        return Fail(AppError::InvalidInput("Invalid SFTP session id"));
    const auto copy = TRY(create_edit_copy(*folder, local_leaf_name(remote_path), content.bytes));
    shared_->table.lock()->copies.insert(copy);

    // The copy is watched before the program starts, or its first save could go unseen.
    const ActiveWatcher info{id::generate(), session_id, remote_path, text::to_utf8(copy.native()),
                             program_path};
    const std::shared_ptr<Watcher> watcher(new Watcher{info, copy});
    *watcher->stamp.lock() = content.stamp;
    watcher->saves = TRY(shared_->saves.add(copy, [app, watcher] {
        watcher->has_ended = false;
        watcher->is_unanswered = true;
        report_save(app, watcher->info);
    }));
    shared_->table.lock()->watchers[info.watchId] = watcher;
    log::debug("[FileWatcher] start_watch: Watching {} (watch_id={})", info.localPath, info.watchId);

    if (auto started = start_program(app, *watcher, program_path); !started) {
        take(info.watchId);
        shared_->saves.remove(watcher->saves);
        return Fail(std::move(started.error()));
    }
    return info;
}

Result<void, AppError> FileWatcherManager::start_program(const shell::App& app, Watcher& watcher,
                                                         const std::string& program_path) {
    const auto start = std::chrono::steady_clock::now();
    const auto process = TRY(launch_external_program(program_path, watcher.copy));
    shared_->saves.add_program(watcher.saves, process);
    watcher.has_ended = false;
    // Not a task: the end of velith waits for those, and an editor may well stay open.
    std::thread([=, manager = *this, id = watcher.info.watchId]() mutable {
        const auto status = wait_for_process(process);
        const auto ran_for = std::chrono::steady_clock::now() - start;
        const bool was_handed_over = status == 0 && ran_for < manager.shared_->handed_over;
        manager.program_ended(app, id, process, status && WIFSIGNALED(*status), was_handed_over);
    }).detach();
    return {};
}

Result<ActiveWatcher, AppError> FileWatcherManager::reopen(const shell::App& app, Watcher& watcher,
                                                           const std::string& program_path,
                                                           const Download& download) {
    log::debug("[SFTP] open_with_external: reopen — file already watched at {}", watcher.info.localPath);
    if (!shared_->saves.report_unsent(watcher.saves)) {
        const auto changes = shared_->saves.changes(watcher.saves);
        const auto content = TRY(download("re_download_to_local"));
        const auto turn = watcher.turn.lock();
        if (TRY(shared_->saves.overwrite(watcher.saves, content.bytes, changes)))
            *watcher.stamp.lock() = content.stamp;
    }
    const auto is_live = [&] { return shared_->table.lock()->watchers.contains(watcher.info.watchId); };
    // Without its watcher, whatever the program saved would stay on this computer.
    if (!is_live())
        return Fail(AppError::NotFound("Watcher vanished during reopen"));
    TRY(start_program(app, watcher, program_path));
    return watcher.info;
}

Result<void, AppError> FileWatcherManager::write_and_suppress(const std::string& watch_id,
                                                              std::string_view content) {
    const auto watcher = find([&](auto& info) { return info.watchId == watch_id; });
    if (!watcher) {
        log::warn("[FileWatcher] write_and_suppress: Unknown watcher {}", watch_id);
        return {};
    }
    const auto turn = watcher->turn.lock();
    if (TRY(shared_->saves.overwrite(watcher->saves, as_bytes(content))))
        *watcher->stamp.lock() = Stamp::of(as_bytes(content));
    log::debug("[FileWatcher] write_and_suppress: Updated \"{}\" (watcher={})", watcher->info.localPath,
               watch_id);
    return {};
}

bool FileWatcherManager::is_save(const std::string& local_path, const std::string& remote_path) const {
    return shared_->table.lock()->of_save(local_path, remote_path) != nullptr;
}

std::optional<SaveUpload> FileWatcherManager::upload_begins(const TransferJob& job) {
    if (job.conflictPolicy.value_or(ConflictPolicy::Overwrite) != ConflictPolicy::Overwrite)
        return std::nullopt;
    const auto watcher = shared_->table.lock()->of_save(job.localPath, job.remotePath);
    if (!watcher)
        return std::nullopt;
    watcher->is_unanswered = false;
    const auto replaces = job.conflictPolicy ? std::nullopt : *watcher->stamp.lock();
    const auto ended = [shared = shared_, watcher, changes = shared_->saves.upload_begins(watcher->saves),
                        copy = job.localPath,
                        written = time_of(job.localPath)](const std::optional<Stamp>& uploaded) {
        *watcher->stamp.lock() = uploaded; // half a save may be replaced unasked
        if (!uploaded)
            return;
        shared->saves.upload_completed(watcher->saves, changes);
        if (time_of(copy) != written) // somebody has saved since
            return;
        note_known(copy);
        shared->table.lock()->unsent.erase(copy);
    };
    return SaveUpload{replaces, ended};
}

void FileWatcherManager::listen_for_pages(shell::App app) {
    shared_->arriving_pages =
        app.listen("sftp://file-session-taken-over", [app, manager = *this](const std::string& payload) {
            if (const auto session_id = json::read<std::string>(payload))
                manager.repeat_unanswered_reports(app, *session_id);
        });
}

void FileWatcherManager::repeat_unanswered_reports(const shell::App& app,
                                                   const std::string& session_id) const {
    const auto table = shared_->table.lock();
    for (const auto& [id, watcher] : table->watchers)
        if (watcher->info.sessionId == session_id && watcher->is_unanswered) {
            report_save(app, watcher->info);
            if (watcher->has_ended)
                report_end(app, watcher->info);
        }
}

std::vector<ActiveWatcher> FileWatcherManager::list_for_session(const std::string& session_id) {
    std::vector<ActiveWatcher> found;
    const auto table = shared_->table.lock();
    for (const auto& [id, watcher] : table->watchers)
        if (watcher->info.sessionId == session_id && (!watcher->has_ended || watcher->is_unanswered))
            found.push_back(watcher->info);
    return found;
}

std::optional<ActiveWatcher> FileWatcherManager::get(const std::string& watch_id) {
    const auto table = shared_->table.lock();
    const auto found = table->watchers.find(watch_id);
    if (found == table->watchers.end())
        return std::nullopt;
    return found->second->info;
}

std::vector<std::string> FileWatcherManager::list_files_beside(const std::string& watch_id) {
    std::vector<std::string> paths;
    if (const auto watcher = find([&](auto& info) { return info.watchId == watch_id; }))
        for (const auto& path : files_beside(watcher->copy))
            paths.push_back(text::to_utf8(path.native()));
    return paths;
}

std::vector<std::string> FileWatcherManager::take_left() {
    std::set<fs::path> own_folders;
    for (const auto& copy : shared_->table.lock()->copies)
        own_folders.insert(copy.parent_path());
    std::vector<std::string> paths;
    for (const auto& copy : all_edit_copies()) {
        if (own_folders.contains(copy.parent_path()) || is_known(copy))
            continue;
        note_known(copy);
        paths.push_back(text::to_utf8(copy.native()));
    }
    return paths;
}

std::size_t FileWatcherManager::watcher_count() {
    const auto table = shared_->table.lock();
    return std::ranges::count_if(table->watchers, [](auto& entry) { return !entry.second->has_ended; });
}

void FileWatcherManager::stop_watch(const std::string& watch_id) {
    if (const auto watcher = take(watch_id)) {
        log::info("[FileWatcher] stop_watch: Stopped watcher {}", watch_id);
        end_watch(watcher);
    }
}

void FileWatcherManager::stop_all_for_session(const std::string& session_id) {
    while (const auto watcher = find([&](auto& info) { return info.sessionId == session_id; })) {
        const auto& watch_id = watcher->info.watchId;
        log::info("[FileWatcher] stop_all_for_session: Stopping watcher {} for session {}", watch_id,
                  session_id);
        if (take(watch_id))
            end_watch(watcher);
    }
    if (const auto folder = session_folder(session_id))
        ::rmdir(folder->c_str()); // unless copies were kept
}

void FileWatcherManager::stop_all(const std::vector<std::string>& closed_session_ids) {
    const auto [watchers, copies, unsent] = std::exchange(*shared_->table.lock(), {});
    if (!watchers.empty())
        log::info("[FileWatcher] stop_all: Stopping {} watcher(s) of the previous account", watchers.size());
    for (const auto& [id, watcher] : watchers) {
        shared_->saves.remove(watcher->saves);
        cleanup_local_file(watcher->copy);
    }
    std::set<fs::path> folders;
    for (const auto& copy : copies)
        folders.insert(folder_of_session(copy));
    for (const auto& session_id : closed_session_ids)
        if (const auto folder = session_folder(session_id))
            folders.insert(*folder);
    for (const auto& folder : folders) {
        std::error_code failure;
        fs::remove_all(folder, failure);
        if (failure)
            log::warn("[FileWatcher] stop_all: Failed to remove {}: {}", folder.native(), failure.message());
    }
}

void FileWatcherManager::clean_up() {
    const auto watchers = std::exchange(shared_->table.lock()->watchers, {});
    for (const auto& [id, watcher] : watchers)
        shared_->end_watch(watcher);

    const Shared::Table table = *shared_->table.lock();
    for (const auto& copy : table.copies) {
        if (!table.unsent.contains(text::to_utf8(copy.native())))
            cleanup_local_file(copy);
        ::rmdir(folder_of_session(copy).c_str()); // unless something was kept
    }
}

std::shared_ptr<FileWatcherManager::Watcher>
FileWatcherManager::find(const std::function<bool(const ActiveWatcher&)>& fits) {
    const auto table = shared_->table.lock();
    for (const auto& [id, watcher] : table->watchers)
        if (fits(watcher->info))
            return watcher;
    return nullptr;
}

std::shared_ptr<FileWatcherManager::Watcher> FileWatcherManager::take(const std::string& watch_id) {
    const auto taken = shared_->table.lock()->watchers.extract(watch_id);
    return taken ? taken.mapped() : nullptr;
}

void FileWatcherManager::end_watch(const std::shared_ptr<Watcher>& watcher) {
    const auto turn = watcher->turn.lock();
    if (shared_->end_watch(watcher))
        log::warn("[FileWatcher] Keeping {}: its last save is not on the server", watcher->info.localPath);
    else
        cleanup_local_file(watcher->copy);
}

void FileWatcherManager::program_ended(const shell::App& app, const std::string& watch_id, pid_t program,
                                       bool was_killed, bool was_handed_over) {
    const auto watcher = find([&](auto& info) { return info.watchId == watch_id; });
    if (!watcher)
        return;
    if (!shared_->saves.program_ended(watcher->saves, program, was_killed)) {
        // Opening the file again must not bring half a save to the server, so that gets a new copy.
        const auto turn = watcher->turn.lock();
        if (take(watch_id))
            shared_->end_watch(watcher);
    } else if (was_handed_over || shared_->saves.has_programs(watcher->saves)) {
        return;
    }
    watcher->has_ended = true;
    log::info("[FileWatcher] program_ended: {} is watched on without its program (watch_id={})",
              watcher->info.localPath, watch_id);
    report_end(app, watcher->info);
}

} // namespace velith::sftp
