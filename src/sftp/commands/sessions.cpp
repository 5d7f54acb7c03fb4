/*
 * Carries out the page's commands for the life of an SFTP session: opening and closing it, asking
 * its state, setting its directory, and taking or dropping root. The handlers keep no state of
 * their own. They log the call, pass it to the session manager or to a function that works on it,
 * and give the page a failure as a text, a Refusal or the bare AppError. Closing also involves the
 * file watchers, whose hand-over and stopping must stay in order around the close itself. The
 * function at the end ties the command names to the handlers.
 */
#include "sftp/commands/answer.h"
#include "sftp/commands/commands.h"
#include "sftp/manager/open_session.h"
#include "sftp/manager/privilege.h"
#include "sftp/watcher/watcher.h"
#include "shell/window.h"
#include "ssh/connect/update_gate.h"

namespace velith::sftp {

namespace {

// A refusal by the update gate returns before anything is logged or opened. After that, opened
// holds either the new session or the reason for the failure, and both ways out go through the one
// answer() at the end.
Result<SftpSessionInfo, std::string> sftp_open_session(const shell::App& app, const shell::Window& caller,
                                                       SftpSessionManager& sessions,
                                                       const SftpOpenSessionInput& input) {
    // What is unsaved there can only be saved through a new session, and the update waits for it.
    if (!input.continues)
        TRY(app.state<ssh::UpdateGate>()->allows("SFTP session"));
    log::info("[SFTP] Command: sftp_open_session for host {}", input.hostEntryId);
    auto opened = open_session_from_input(app, sessions, input);
    // The page may go away during the last steps, which can't be cancelled. Only the page would have learnt
    // the session's id, so nobody else could close the session.
    if (opened && caller.page_end().stop_requested()) {
        (void)sessions.close_session(opened->sessionId);
        // The result of closing is dropped on purpose: the page is gone, and the command ends as
        // cancelled whether or not the close worked.
        opened = Fail(AppError::InvalidInput("Connection cancelled"));
    }
    return answer(std::move(opened), "sftp_open_session failed for host " + input.hostEntryId,
                  "Failed to open SFTP session");
}

Result<void, std::string> sftp_close_session(SftpSessionManager& sessions, FileWatcherManager& watchers,
                                             const std::string& session_id,
                                             const std::optional<std::string>& next_session_id) {
    log::info("[SFTP] Command: sftp_close_session for {}", session_id);
    // Comes before stop_all_for_session, which gets the old id and would otherwise end the very
    // watchers that the next session is to have.
    if (next_session_id)
        watchers.hand_over(session_id, *next_session_id);
    auto closed = sessions.close_session(session_id);
    // The watchers are stopped after the session is closed: if a file is being opened in another program
    // meanwhile, either that command finds the session gone, or the file's watcher is found here.
    watchers.stop_all_for_session(session_id);
    // The result of the close is held back until the watchers are stopped, so a close that fails
    // still stops them.
    return answer(std::move(closed), "sftp_close_session failed for " + session_id,
                  "Failed to close SFTP session");
}

Result<std::string, std::string> sftp_get_session_state(SftpSessionManager& sessions,
                                                        const std::string& session_id) {
    log::debug("[SFTP] Command: sftp_get_session_state for session {}", session_id);
    return answer(sessions.get_session_state(session_id),
                  "sftp_get_session_state failed for session " + session_id, "Failed to get session state");
}

Result<void, std::string> sftp_set_current_directory(SftpSessionManager& sessions,
                                                     const std::string& session_id, const std::string& path) {
    log::debug("[SFTP] Command: sftp_set_current_directory for session {} to {}", session_id, path);
    return answer(sessions.set_current_directory(session_id, path),
                  "sftp_set_current_directory failed for session " + session_id,
                  "Failed to set current directory");
}

// The log tells whether a password came along, never the password itself. The steps sit in a
// lambda so that an early return by TRY also passes through the rewording below.
Result<elevation::SftpElevationOutcome, Refusal> sftp_enable_elevation(const shell::App& app,
                                                                       SftpSessionManager& sessions,
                                                                       const std::string& session_id,
                                                                       std::optional<SecureString> password) {
    log::info("[SFTP] Command: sftp_enable_elevation for session {} ({})", session_id,
              password ? "with a password" : "without a password");
    const auto elevate = [&]() -> Result<elevation::SftpElevationOutcome, AppError> {
        // A password is only used after the host key is confirmed, and a failure here returns
        // before enable_elevation is reached. Without a password this check is skipped.
        if (password)
            TRY(confirm_host_key(app, sessions, session_id));
        // The lambda holds password by reference and moves it away here, so it must be called only
        // once.
        return enable_elevation(sessions, session_id, std::move(password));
    };
    return reworded(elevate(), [&](const AppError& error) {
        log::error("[SFTP] Command: sftp_enable_elevation failed for session {}: {}", session_id,
                   error.display());
        return Refusal(elevation::elevation_message(error));
    });
}

// Unlike its counterpart, this hands the AppError to the page unchanged. The error is only looked
// at for the log, and info is returned as it came.
Result<SftpSessionInfo, AppError> sftp_disable_elevation(SftpSessionManager& sessions,
                                                         const std::string& session_id) {
    log::info("[SFTP] Command: sftp_disable_elevation for session {}", session_id);
    auto info = disable_elevation(sessions, session_id);
    if (!info)
        log::error("[SFTP] Command: sftp_disable_elevation failed for session {}: {}", session_id,
                   info.error().display());
    return info;
}

} // namespace

void register_session_commands(shell::Commands& commands) {
    commands.add("sftp_open_session", sftp_open_session);
    commands.add("sftp_close_session", sftp_close_session);
    commands.add("sftp_get_session_state", sftp_get_session_state);
    commands.add("sftp_set_current_directory", sftp_set_current_directory);
    commands.add("sftp_enable_elevation", sftp_enable_elevation);
    commands.add("sftp_disable_elevation", sftp_disable_elevation);

    commands.declare_event<std::string>("sftp-session-lost");
}

} // namespace velith::sftp
