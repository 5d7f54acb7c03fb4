/*
 * Lists, unpacks and creates archives on a session's host by running scripts there, and reports
 * which tools the host has for that. An operation checks its arguments first, then probe() makes
 * the session's shell and finds the tools, and then a script is built for those tools and run
 * through the same shell. Listing also parses what its script prints. No result of a probe is
 * kept, so a tool that was installed meanwhile is found by the next command.
 */
#include "sftp/archives/creation.h"
#include "sftp/archives/reading.h"
#include "sftp/commands/answer.h"
#include "sftp/commands/commands.h"
#include "sftp/manager/manager.h"
#include "sftp/manager/session_shell.h"
#include "utils/archive_utils.h"

namespace velith::sftp {

namespace {

using archive_utils::ArchiveContentEntry;
using archive_utils::refuse_nul;
using archives::SftpArchiveCapabilities;

// Keeps the shell beside the tools that were found through it, so that a script built for these
// tools runs in the same session.
struct ProbedHost {
    SessionShell shell;
    SftpArchiveCapabilities tools;
};

// Looks for the host's tools before every operation. The probe always runs as the account that signed in,
// since it also tells that account's id.
Result<ProbedHost, AppError> probe(SftpSessionManager& sessions, const std::string& session_id) {
    const SessionShell shell(*TRY(sessions.get_session(session_id)));
    // The operations' own scripts go through run() instead, so they may run as another account
    // than this probe does.
    const auto output = TRY(shell.run_as_login(archives::tools_probe, "probe_archive_capabilities"));
    return ProbedHost{shell, archives::parse_capabilities(output, shell.root_kind())};
}

Result<SftpArchiveCapabilities, AppError> probe_archive_capabilities(SftpSessionManager& sessions,
                                                                     const std::string& session_id) {
    return TRY(probe(sessions, session_id)).tools;
}

Result<std::vector<ArchiveContentEntry>, Refusal> list_archive_contents(SftpSessionManager& sessions,
                                                                        const std::string& session_id,
                                                                        const std::string& archive_path) {
    // A shell command can't carry a NUL, so such a path is refused before the host is asked
    // anything.
    TRY(refuse_nul(archive_path, "Archive path"));
    const auto [shell, tools] = TRY(probe(sessions, session_id));
    const auto script = TRY(archives::list_script(tools, shell.root_kind(), archive_path));
    const auto listing = TRY(shell.run(script, "list_archive_contents"));
    // Comes before the parsing, so a listing that fails this check is never turned into entries.
    TRY(archive_utils::check_listing_size(listing));
    // The kind is told from the path alone, not from the archive's content. Whatever isn't "zip"
    // is parsed as tar output, so another kind needs a script that prints the same format, or a
    // branch here.
    if (archive_utils::detect_archive_kind_from_path_str(archive_path) == "zip")
        return archive_utils::parse_archive_member_lines(listing);
    return archive_utils::parse_tar_listing(listing);
}

Result<void, Refusal> extract_archive(SftpSessionManager& sessions, const std::string& session_id,
                                      const std::string& archive_path, const std::string& destination,
                                      bool unwraps) {
    TRY(refuse_nul(archive_path, "Archive path"));
    TRY(refuse_nul(destination, "Destination directory"));
    // A relative path would depend on the folder in which the script happens to run. "a.zip" and
    // "~/a.zip" are both turned down, and so is an empty path, all before the probe.
    if (!archive_path.starts_with('/') || !destination.starts_with('/'))
        return Fail(AppError::InvalidInput("Archive extraction needs absolute remote paths."));
    const auto [shell, tools] = TRY(probe(sessions, session_id));
    const auto script =
        TRY(archives::extract_script(tools, shell.root_kind(), archive_path, destination, unwraps));
    TRY(shell.run(script, "extract_archive"));
    return {};
}

Result<void, Refusal> create_archive(SftpSessionManager& sessions, const std::string& session_id,
                                     const archives::NewArchive& archive) {
    // Checked before the probe, so an empty selection costs no round trip.
    if (archive.source_names.empty())
        return Fail(AppError::InvalidInput("Select at least one item to archive."));
    TRY(refuse_nul(archive.base_dir, "Base directory"));
    const auto [shell, tools] = TRY(probe(sessions, session_id));
    // The builder gets the whole request and can still refuse it. Then only the probe has run on
    // the host.
    const auto script = TRY(archives::create_archive_script(tools, shell.root_kind(), archive));
    TRY(shell.run(script, "create_archive"));
    return {};
}

// Logs a failure and passes the Refusal on as it is, whereas answer() would turn the error into a
// plain string.
template <class T>
Result<T, Refusal> logged(Result<T, Refusal> result, std::string_view command,
                          const std::string& session_id) {
    if (!result)
        log::error("[SFTP] Command: {} failed for session {}: {}", command, session_id,
                   result.error().display());
    return result;
}

Result<SftpArchiveCapabilities, std::string> sftp_archive_probe_capabilities(SftpSessionManager& sessions,
                                                                             const std::string& session_id) {
    return answer(probe_archive_capabilities(sessions, session_id),
                  "sftp_archive_probe_capabilities failed for session " + session_id,
                  "Failed to probe archive capabilities");
}

Result<std::vector<ArchiveContentEntry>, Refusal>
sftp_list_archive_contents(SftpSessionManager& sessions, const std::string& session_id,
                           const std::string& archive_path) {
    return logged(list_archive_contents(sessions, session_id, archive_path), "sftp_list_archive_contents",
                  session_id);
}

Result<void, Refusal> sftp_extract_archive(SftpSessionManager& sessions, const std::string& session_id,
                                           const std::string& archive_path, const std::string& destination,
                                           std::optional<bool> unwraps) {
    return logged(extract_archive(sessions, session_id, archive_path, destination, unwraps.value_or(false)),
                  "sftp_extract_archive", session_id);
}

Result<void, Refusal> sftp_create_archive(SftpSessionManager& sessions, const std::string& session_id,
                                          const std::string& base_dir,
                                          const std::vector<std::string>& source_names,
                                          const std::string& output_name, const std::string& format) {
    // The braces fill NewArchive by position, so their order has to follow its own.
    return logged(create_archive(sessions, session_id, {base_dir, source_names, output_name, format}),
                  "sftp_create_archive", session_id);
}

} // namespace

void register_archive_commands(shell::Commands& commands) {
    // The handlers are local to this file, so they are reached from outside only under the names
    // given here.
    commands.add("sftp_archive_probe_capabilities", sftp_archive_probe_capabilities);
    commands.add("sftp_list_archive_contents", sftp_list_archive_contents);
    commands.add("sftp_extract_archive", sftp_extract_archive);
    commands.add("sftp_create_archive", sftp_create_archive);
}

} // namespace velith::sftp
