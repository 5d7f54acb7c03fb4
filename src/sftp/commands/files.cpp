/*
 * Carries out the commands on a session's remote paths: listing, reading, saving, creating,
 * renaming, following links, checking, deleting and changing permissions. Where the client alone
 * does the work, in_session() finds it and calls the operation with it; only the check for
 * existence fetches the client itself. Deleting and changing permissions first ask the session's
 * shell whether root scripts are needed, and then use either the client or a script. Failures
 * travel as AppError and become text for the page in the last step, which is answer() for all
 * commands but saving.
 */
#include "sftp/commands/answer.h"
#include "sftp/commands/commands.h"
#include "sftp/files/changes.h"
#include "sftp/files/listing.h"
#include "sftp/files/overwrite.h"
#include "sftp/files/reading.h"
#include "sftp/files/removal.h"
#include "sftp/manager/manager.h"
#include "sftp/manager/session_shell.h"
#include "sftp/root_shell/scripts.h"
#include "utils/text.h"

#include <fmt/ranges.h>

namespace velith::sftp {

namespace {

// Calls the operation with the session's client and these arguments.
template <class Operation, class... Arguments>
auto in_session(SftpSessionManager& sessions, const std::string& session_id, Operation operation,
                const Arguments&... arguments)
    -> std::invoke_result_t<Operation, SftpClient&, const Arguments&...> {
    // If the session has no client to give, the failure leaves from here as the operation's own
    // result type, and the operation isn't called. The return type is therefore written out in the
    // signature: it has to hold both this failure and the operation's result.
    const auto sftp = TRY(sessions.get_active_sftp(session_id));
    return operation(*sftp, arguments...);
}

// A tool names each file that it couldn't delete, and there can be thousands.
AppError with_few_lines(const AppError& error) {
    // The limit includes the closing "and … more" line, so at most five of the tool's own lines
    // are kept.
    constexpr std::size_t most_lines = 6;
    // Another kind of error has no such text. It gets an empty list, which is below the limit, and
    // so comes back unchanged.
    const auto* io = error.as<IoError>();
    auto lines = io ? text::split(io->text, '\n') : std::vector<std::string_view>();
    if (lines.size() <= most_lines)
        return error;
    // Has to be counted before the list is cut. Of 9 lines, 5 are kept and 9 - 6 + 1 = 4 are left
    // out, which makes "and 4 more" the sixth line. The shortest text that is cut has 7 lines and
    // gives "and 2 more", so one line alone is never hidden.
    const auto more = fmt::format("and {} more", lines.size() - most_lines + 1);
    lines.resize(most_lines - 1);
    // The lines are views into the old error's text, which is still alive while they are joined
    // into a new one. The code is carried over, so the shortened error is of the same sort as the
    // full one.
    return IoError{io->code, fmt::format("{}\n{}", fmt::join(lines, "\n"), more)};
}

// As root, entries are deleted and their permissions changed by scripts: SFTP works on whole paths, and would
// follow a link that another account has put on the way. Where no script runs, the client's guard looks out
// for these links.
Result<void, AppError> delete_entry(SftpSessionManager& sessions, const std::string& session_id,
                                    const std::string& path, bool listed_as_file) {
    // Stands before the choice between client and script, so that it holds for both, and before
    // the session is looked up.
    TRY(check_delete_path(path));
    log::debug("[SFTP] delete: Deleting {} for session {}", path, session_id);
    const auto session = TRY(sessions.get_session(session_id));
    const SessionShell shell(*session);
    if (!shell.needs_root_scripts())
        return delete_remote_path(*session->sftp, path, listed_as_file);
    // Building the script can fail by itself. Nothing has been sent for the deletion by then.
    const auto script = TRY(root_shell::delete_as_root_script(path, session->root_login, listed_as_file));
    // TRY would pass the error on in full, but here it has to be shortened first. A failure
    // doesn't mean that nothing was deleted: the tool names the files that it couldn't delete, and
    // others may be gone.
    if (const auto deleted = shell.run(script, "delete"); !deleted)
        return Fail(with_few_lines(deleted.error()));
    log::debug("[SFTP] delete: Removed {} as root", path);
    return {};
}

Result<void, AppError> chmod_entry(SftpSessionManager& sessions, const std::string& session_id,
                                   const std::string& path, ModeChange change,
                                   std::optional<std::uint32_t> listed_uid, bool listed_as_file) {
    log::debug("[SFTP] chmod: Setting permissions {:o} on {} for session {}", change.bits, path, session_id);
    const auto session = TRY(sessions.get_session(session_id));
    const SessionShell shell(*session);
    // The client's way isn't given `listed_uid`. Only the script below gets it, together with the
    // session's `root_login`.
    if (!shell.needs_root_scripts())
        return change_permissions(*session->sftp, path, change, listed_as_file);
    const auto script =
        TRY(root_shell::chmod_as_root_script(path, change, listed_uid, session->root_login, listed_as_file));
    TRY(shell.run(script, "chmod"));
    log::debug("[SFTP] chmod: Set permissions on {} as root", path);
    return {};
}

Result<SftpDirListing, std::string> sftp_list_dir(SftpSessionManager& sessions, const std::string& session_id,
                                                  const std::string& path) {
    log::debug("[SFTP] Command: sftp_list_dir for session {} path {}", session_id, path);
    log::debug("[SFTP] list_dir: Listing directory {} for session {}", path, session_id);
    // A session without a client and a listing that failed arrive here as the same type, so
    // answer() logs and words both alike. The other commands that use in_session() with answer()
    // rely on this too.
    return answer(in_session(sessions, session_id, list_dir, path),
                  "sftp_list_dir failed for session " + session_id, "Failed to list directory");
}

Result<std::string, std::string> sftp_read_file(SftpSessionManager& sessions, const std::string& session_id,
                                                const std::string& path) {
    log::debug("[SFTP] Command: sftp_read_file for session {} path {}", session_id, path);
    log::debug("[SFTP] read_file: Reading {} for session {}", path, session_id);
    return answer(in_session(sessions, session_id, read_text_file, path),
                  "sftp_read_file failed for session " + session_id, "Failed to read file");
}

// Without `replaces`, whatever the file holds is lost, and the page hears no stamp.
Result<std::optional<Stamp>, std::string> sftp_write_file(SftpSessionManager& sessions,
                                                          const std::string& session_id,
                                                          const std::string& path, const std::string& content,
                                                          const std::optional<Stamp>& replaces) {
    log::debug("[SFTP] write_file: Writing {} for session {}", path, session_id);
    // An empty `replaces` is handed on as well, so write_remote_file() itself has to tell a save
    // that expects a certain stamp from one that overwrites whatever is there.
    const auto saved = in_session(sessions, session_id, write_remote_file, path, content, replaces);
    // Does by hand what answer() does elsewhere. The page gets the same form of message, the
    // phrase, a colon and the cause, but the log line has its own prefix and doesn't name the
    // session.
    if (!saved) {
        log::error("[SFTP Command] sftp_write_file error: {}", saved.error().display());
        return Fail("Failed to write file: " + saved.error().display());
    }
    log::debug("[SFTP] write_file: Successfully wrote {} ({} bytes)", path, content.size());
    // A successful save yields a stamp in either case. It is returned only to a caller that sent
    // one, who can then pass the new stamp as `replaces` with the next save.
    return replaces ? std::optional(*saved) : std::nullopt;
}

Result<void, std::string> sftp_create_file(SftpSessionManager& sessions, const std::string& session_id,
                                           const std::string& path) {
    log::debug("[SFTP] Command: sftp_create_file for session {} path {}", session_id, path);
    log::debug("[SFTP] create_file: Creating file {} for session {}", path, session_id);
    return answer(in_session(sessions, session_id, create_file, path),
                  "sftp_create_file failed for session " + session_id, "Failed to create file");
}

Result<void, std::string> sftp_mkdir(SftpSessionManager& sessions, const std::string& session_id,
                                     const std::string& path) {
    log::debug("[SFTP] Command: sftp_mkdir for session {} path {}", session_id, path);
    log::debug("[SFTP] mkdir: Creating directory {} for session {}", path, session_id);
    return answer(in_session(sessions, session_id, create_directory, path),
                  "sftp_mkdir failed for session " + session_id, "Failed to create directory");
}

Result<void, std::string> sftp_rename(SftpSessionManager& sessions, const std::string& session_id,
                                      const std::string& from, const std::string& to) {
    log::info("[SFTP] Command: sftp_rename for session {} from {} to {}", session_id, from, to);
    log::info("[SFTP] rename: Renaming {} → {} for session {}", from, to, session_id);
    // The log line for a failure names both paths here, since the session alone wouldn't tell
    // which rename it was.
    return answer(in_session(sessions, session_id, rename_entry, from, to),
                  fmt::format("sftp_rename failed for session {} from {} to {}", session_id, from, to),
                  "Failed to rename");
}

Result<std::string, std::string> sftp_resolve_link(SftpSessionManager& sessions,
                                                   const std::string& session_id, const std::string& path) {
    return answer(in_session(sessions, session_id, without_link, path),
                  "sftp_resolve_link failed for session " + session_id, "Failed to follow the link");
}

Result<std::optional<SftpFileEntry>, std::string>
sftp_check_exists(SftpSessionManager& sessions, const std::string& session_id, const std::string& path) {
    log::debug("[SFTP] Command: sftp_check_exists for session {} path {}", session_id, path);
    const auto sftp = sessions.get_active_sftp(session_id);
    // `sftp` is a result that holds a pointer, hence the two stars, and it may be dereferenced
    // only after the test. Both branches end as one result, so a missing client is reported by
    // answer() like a failed check.
    return answer(sftp ? check_remote_exists(**sftp, path) : Fail(sftp.error()),
                  "sftp_check_exists failed for session " + session_id, "Failed to check existence");
}

Result<void, std::string> sftp_delete(SftpSessionManager& sessions, const std::string& session_id,
                                      const std::string& path, std::optional<bool> listed_as_file) {
    log::debug("[SFTP] Command: sftp_delete for session {} path {}", session_id, path);
    // A page that doesn't say how the entry was listed counts as false, so the operation is told
    // of a file only after an explicit true.
    return answer(delete_entry(sessions, session_id, path, listed_as_file.value_or(false)),
                  "sftp_delete failed for session " + session_id, "Failed to delete");
}

Result<void, std::string> sftp_chmod(SftpSessionManager& sessions, const std::string& session_id,
                                     const std::string& path, std::uint32_t mode,
                                     std::optional<std::uint32_t> listed_uid,
                                     std::optional<std::uint32_t> kept, std::optional<bool> listed_as_file) {
    log::debug("[SFTP] Command: sftp_chmod for session {} path {} mode {:o}", session_id, path, mode);
    // Without `kept`, ModeChange::special takes its place. The change is made once, here, so the
    // client's way and the root script work from the same one.
    const ModeChange change(mode, kept.value_or(ModeChange::special));
    return answer(chmod_entry(sessions, session_id, path, change, listed_uid, listed_as_file.value_or(false)),
                  "sftp_chmod failed for session " + session_id, "Failed to change permissions");
}

} // namespace

// The page knows the commands by these strings, not by the functions' names. A function can be
// renamed freely, but a changed string leaves its callers without their command.
void register_file_commands(shell::Commands& commands) {
    commands.add("sftp_list_dir", sftp_list_dir);
    commands.add("sftp_read_file", sftp_read_file);
    commands.add("sftp_write_file", sftp_write_file);
    commands.add("sftp_create_file", sftp_create_file);
    commands.add("sftp_mkdir", sftp_mkdir);
    commands.add("sftp_rename", sftp_rename);
    commands.add("sftp_check_exists", sftp_check_exists);
    commands.add("sftp_resolve_link", sftp_resolve_link);
    commands.add("sftp_delete", sftp_delete);
    commands.add("sftp_chmod", sftp_chmod);
}

} // namespace velith::sftp
