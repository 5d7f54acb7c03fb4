/*
 * Lets the page open a remote file in a program on this computer and manage the local copies that
 * are watched meanwhile. Opening is the one command with several steps: it resolves the path, lets
 * the watcher manager fetch and open the copy, and then checks that the session still exists. The
 * other commands are thin calls to the watcher manager, apart from the list of programs, which
 * needs neither a session nor a watcher.
 */
#include "sftp/commands/answer.h"
#include "sftp/commands/commands.h"
#include "sftp/files/reading.h"
#include "sftp/manager/manager.h"
#include "sftp/watcher/edit_copy.h"
#include "sftp/watcher/watcher.h"
#include "shell/installed_programs.h"

namespace velith::sftp {

namespace {

// 512 MiB, or 536,870,912 bytes. The product is worked out as int before it is widened, so a
// factor of 2048 in place of 512 would overflow a 32-bit int.
constexpr std::uint64_t largest_copy = 512 * 1024 * 1024;

Result<ActiveWatcher, AppError> open_with_external(const shell::App& app, SftpSessionManager& sessions,
                                                   FileWatcherManager& watchers,
                                                   const std::string& session_id,
                                                   const std::string& remote_path,
                                                   const std::string& program_path) {
    // Passed on as a callback, so the file is read when the watcher manager asks for it. The
    // session is looked up again at that moment, since it may have ended by then. Everything is
    // captured by reference, so the callback must not be kept beyond this call.
    const auto download = [&](std::string_view label) -> Result<FileContent, AppError> {
        const auto sftp = TRY(sessions.get_active_sftp(session_id));
        return read_remote_file_capped(*sftp, remote_path, label, largest_copy);
    };
    // Needs an active session, so a missing one ends the command before any copy is made. The
    // watcher gets the path that results here, not the one the page sent.
    const auto path = TRY(without_link(*TRY(sessions.get_active_sftp(session_id)), remote_path));
    auto opened = watchers.open_with_external(app, session_id, path, program_path, download);
    // If the session was closed meanwhile, its other copies were removed, but not this new one.
    if (const auto session = sessions.get_session(session_id); opened && !session) {
        // Can stop everything under this id, because the session is gone and none of its watchers
        // can be of use any more. The page then gets the reason why the session is missing,
        // although the opening itself succeeded.
        watchers.stop_all_for_session(session_id);
        return Fail(session.error());
    }
    // Either the opening failed, and its own error goes back, or the session was still there after
    // the copy was made. A close from then on finds the new watcher, since it stops the watchers
    // after closing.
    return opened;
}

Result<ActiveWatcher, std::string>
sftp_open_with_external(const shell::App& app, SftpSessionManager& sessions, FileWatcherManager& watchers,
                        const std::string& session_id, const std::string& remote_path,
                        const std::string& program_path) {
    log::debug("[SFTP] Command: sftp_open_with_external for session {} path {}", session_id, remote_path);
    return answer(open_with_external(app, sessions, watchers, session_id, remote_path, program_path),
                  "sftp_open_with_external failed for session " + session_id,
                  "Failed to open with external program");
}

// Only the last part of the remote path counts, in the form it would have as a local file name.
// The host isn't asked.
Result<std::vector<shell::InstalledProgram>, Refusal> sftp_list_programs(const std::string& remote_path) {
    return shell::programs_for(local_leaf_name(remote_path));
}

// The page names the watch and not a path, so the watcher manager decides which local file is
// written.
Result<void, std::string> sftp_write_watched_file(FileWatcherManager& watchers, const std::string& watch_id,
                                                  const std::string& content) {
    return answer(watchers.write_and_suppress(watch_id, content),
                  "sftp_write_watched_file failed for " + watch_id, "Failed to write watched file");
}

Result<std::vector<ActiveWatcher>, Refusal> sftp_list_file_watchers(FileWatcherManager& watchers,
                                                                    const std::string& session_id) {
    return watchers.list_for_session(session_id);
}

Result<std::vector<std::string>, Refusal> sftp_list_files_beside(FileWatcherManager& watchers,
                                                                 const std::string& watch_id) {
    return watchers.list_files_beside(watch_id);
}

Result<std::vector<std::string>, Refusal> sftp_list_copies_in_use(FileWatcherManager& watchers) {
    return watchers.list_in_use();
}

Result<std::vector<std::string>, Refusal> sftp_take_left_copies(FileWatcherManager& watchers) {
    return watchers.take_left();
}

// Nothing is taken back from stop_watch, so the page gets success as soon as it returns.
Result<void, Refusal> sftp_stop_file_watcher(FileWatcherManager& watchers, const std::string& watch_id) {
    watchers.stop_watch(watch_id);
    return {};
}

} // namespace

void register_watcher_commands(shell::Commands& commands) {
    commands.add("sftp_list_programs", sftp_list_programs);
    commands.add("sftp_open_with_external", sftp_open_with_external);
    commands.add("sftp_write_watched_file", sftp_write_watched_file);
    commands.add("sftp_list_file_watchers", sftp_list_file_watchers);
    commands.add("sftp_list_files_beside", sftp_list_files_beside);
    commands.add("sftp_list_copies_in_use", sftp_list_copies_in_use);
    commands.add("sftp_take_left_copies", sftp_take_left_copies);
    commands.add("sftp_stop_file_watcher", sftp_stop_file_watcher);
    commands.declare_event<FileWatcherChangedPayload>("sftp://file-watcher-changed");
    commands.declare_event<std::string>("sftp://file-watcher-stopped");
    commands.declare_event<std::string>("sftp://file-save-cut-off");
}

} // namespace velith::sftp
