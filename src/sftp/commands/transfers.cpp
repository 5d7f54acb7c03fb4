/*
 * Lets the page start, list, steer and clear transfers, all in the one queue that is reached
 * through the session manager. The four commands that enqueue ask the update gate first, describe
 * the work as a TransferJob and pass it to enqueue_file or enqueue_folder. The commands for
 * existing jobs go straight to the queue and don't ask the gate, so running work can still be
 * paused, resumed or cancelled while new work is refused. While a folder is read, a callback made
 * here sends the page the number of files found so far.
 */
#include "sftp/commands/answer.h"
#include "sftp/commands/commands.h"
#include "sftp/manager/manager.h"
#include "sftp/transfer/enqueue.h"
#include "sftp/watcher/watcher.h"
#include "ssh/connect/update_gate.h"

namespace velith::sftp {

using enum SftpTransferDirection;

namespace {

// Uploads take the local path first, downloads the remote one. Both are plain strings, so a swap
// would compile; the named fields of the job keep each in its place.
Result<std::string, std::string>
sftp_enqueue_upload(ssh::UpdateGate& gate, SftpSessionManager& sessions, FileWatcherManager& watchers,
                    const std::string& session_id, const std::string& local_path,
                    const std::string& remote_path, const std::optional<std::string>& batch_id,
                    std::optional<ConflictPolicy> policy) {
    // The gate refuses new work while an update is due. A file that was saved in another program isn't new
    // work: the update itself waits until it is uploaded.
    if (!watchers.is_save(local_path, remote_path))
        TRY(gate.allows("file upload"));
    // The dash stands for a missing batch only in the log. The job gets the optional itself and
    // stays without a parent batch.
    log::debug("[SFTP] Command: sftp_enqueue_upload for session {} local {} → remote {} (batch: {})",
               session_id, local_path, remote_path, batch_id.value_or("-"));
    return answer(enqueue_file(sessions.transfer_queue(), {.sessionId = session_id,
                                                           .direction = Upload,
                                                           .localPath = local_path,
                                                           .remotePath = remote_path,
                                                           .conflictPolicy = policy,
                                                           .parentBatchId = batch_id}),
                  "sftp_enqueue_upload failed for " + local_path, "Failed to enqueue upload");
}

// There is no parameter for a conflict policy here, so that field of the job keeps its default.
Result<std::string, std::string> sftp_enqueue_download(ssh::UpdateGate& gate, SftpSessionManager& sessions,
                                                       const std::string& session_id,
                                                       const std::string& remote_path,
                                                       const std::string& local_path,
                                                       const std::optional<std::string>& batch_id) {
    // Asked without exception: the exemption for files saved in another program applies to uploads
    // only.
    TRY(gate.allows("file download"));
    log::debug("[SFTP] Command: sftp_enqueue_download for session {} remote {} → local {} (batch: {})",
               session_id, remote_path, local_path, batch_id.value_or("-"));
    return answer(enqueue_file(sessions.transfer_queue(), {.sessionId = session_id,
                                                           .direction = Download,
                                                           .localPath = local_path,
                                                           .remotePath = remote_path,
                                                           .parentBatchId = batch_id}),
                  "sftp_enqueue_download failed for " + remote_path, "Failed to enqueue download");
}

// Tells the page a few times a second how many files were found.
FolderReport folder_report(shell::App app, const TransferJob& folder) {
    // A quarter of a second between reports means at most about four events a second, however many
    // files are found.
    constexpr std::chrono::milliseconds pause{250};
    // All that the callback needs is captured by value, so it can outlive this function and the
    // folder passed in. It is mutable because it moves next on and updates the payload. The first
    // report is due 250 ms after its creation, so a folder that is read faster sends none.
    return [app, pause, payload = FolderReadPayload{folder.sessionId, folder.localPath, folder.remotePath},
            next = std::chrono::steady_clock::now() + pause](std::size_t files) mutable {
        // The steady clock never goes backwards, so a change of the system time can't hold reports
        // back or let them through early.
        const auto now = std::chrono::steady_clock::now();
        if (now < next)
            return;
        // Counted from now and not from the former due time, so a long gap is followed by one
        // report instead of a burst. With calls at 100, 260, 400 and 520 ms, those at 260 and 520
        // are sent: after 260 the next is due at 510.
        next = now + pause;
        // A count that arrives during the pause is dropped, not kept for later. The last report
        // can therefore be lower than the final number of files, and must not be taken for the
        // total.
        payload.files = files;
        app.emit("sftp-folder-read", payload);
    };
}

// When the page doesn't send leaves_out, it counts as false. The flag is passed on to
// enqueue_folder, while the callback reports the progress of the reading.
Result<TransferBatch, std::string>
sftp_enqueue_directory_upload(const shell::App& app, ssh::UpdateGate& gate, SftpSessionManager& sessions,
                              const std::string& session_id, const std::string& local_path,
                              const std::string& remote_path, std::optional<bool> leaves_out) {
    TRY(gate.allows("folder upload"));
    log::debug("[SFTP] Command: sftp_enqueue_directory_upload for session {} local {} → remote {}",
               session_id, local_path, remote_path);
    // Describes the folder as a whole, not a single file. The same object goes to enqueue_folder
    // and to folder_report, so the events carry the same session and paths as the work they belong
    // to.
    const TransferJob folder{
        .sessionId = session_id, .direction = Upload, .localPath = local_path, .remotePath = remote_path};
    return answer(enqueue_folder(sessions.transfer_queue(), folder, leaves_out.value_or(false),
                                 folder_report(app, folder)),
                  "sftp_enqueue_directory_upload failed for " + local_path,
                  "Failed to enqueue directory upload");
}

Result<TransferBatch, std::string>
sftp_enqueue_directory_download(const shell::App& app, ssh::UpdateGate& gate, SftpSessionManager& sessions,
                                const std::string& session_id, const std::string& remote_path,
                                const std::string& local_path) {
    TRY(gate.allows("folder download"));
    log::debug("[SFTP] Command: sftp_enqueue_directory_download for session {} remote {} → local {}",
               session_id, remote_path, local_path);
    const TransferJob folder{
        .sessionId = session_id, .direction = Download, .localPath = local_path, .remotePath = remote_path};
    // The flag that an upload takes from the page is always true for a download.
    return answer(enqueue_folder(sessions.transfer_queue(), folder, true, folder_report(app, folder)),
                  "sftp_enqueue_directory_download failed for " + remote_path,
                  "Failed to enqueue directory download");
}

// The list is returned as the queue gives it, without answer(), so there is no text for a failure
// here. The same holds for the batches below.
Result<std::vector<TransferJob>, std::string> sftp_list_jobs(SftpSessionManager& sessions,
                                                             const std::string& session_id) {
    log::debug("[SFTP] Command: sftp_list_jobs for session {}", session_id);
    return sessions.transfer_queue().list_jobs(session_id);
}

Result<std::vector<TransferBatch>, std::string> sftp_list_transfer_batches(SftpSessionManager& sessions,
                                                                           const std::string& session_id) {
    log::debug("[SFTP] Command: sftp_list_transfer_batches for session {}", session_id);
    return sessions.transfer_queue().list_batches(session_id);
}

// The queue's call gives nothing to check, so the page is told of success once it returns.
Result<void, std::string> sftp_clear_finished_jobs(SftpSessionManager& sessions,
                                                   const std::string& session_id) {
    log::info("[SFTP] Command: sftp_clear_finished_jobs for session {}", session_id);
    sessions.transfer_queue().clear_finished_jobs(session_id);
    return {};
}

// The body of sftp_pause_job and its like.
auto job_command(std::string_view verb, Result<void, AppError> (TransferQueue::*action)(const std::string&)) {
    // Copies the verb and the member pointer into the handler, which is called long after this
    // function has returned. The verb is only a view, so its text must live as long as the
    // handler; the string literals passed at registration do.
    return [=](SftpSessionManager& sessions, const std::string& job_id) {
        log::info("[SFTP] Command: sftp_{}_job for {}", verb, job_id);
        // Calls the chosen queue method through its pointer, which works because all four have the
        // same signature. For "pause" the texts become "sftp_pause_job failed for" with the job's
        // id, and "Failed to pause job".
        return answer((sessions.transfer_queue().*action)(job_id),
                      fmt::format("sftp_{}_job failed for {}", verb, job_id),
                      fmt::format("Failed to {} job", verb));
    };
}

// The optional lets the page be told that a job has no conflict without making that an error.
Result<std::optional<JobConflictPayload>, std::string> sftp_get_job_conflict(SftpSessionManager& sessions,
                                                                             const std::string& job_id) {
    return sessions.transfer_queue().get_job_conflict(job_id);
}

// The policy given here is for one job that already exists. It is separate from the policy that an
// upload can bring along when it is enqueued.
Result<void, std::string> sftp_resolve_conflict(SftpSessionManager& sessions, const std::string& job_id,
                                                ConflictPolicy policy) {
    log::info("[SFTP] Command: sftp_resolve_conflict for job {} with policy {}", job_id, case_name(policy));
    return answer(sessions.transfer_queue().resolve_conflict(job_id, policy),
                  "sftp_resolve_conflict failed for " + job_id, "Failed to resolve conflict");
}

} // namespace

void register_transfer_commands(shell::Commands& commands) {
    commands.add("sftp_enqueue_upload", sftp_enqueue_upload);
    commands.add("sftp_enqueue_download", sftp_enqueue_download);
    commands.add("sftp_enqueue_directory_upload", sftp_enqueue_directory_upload);
    commands.add("sftp_enqueue_directory_download", sftp_enqueue_directory_download);
    commands.add("sftp_list_jobs", sftp_list_jobs);
    commands.add("sftp_list_transfer_batches", sftp_list_transfer_batches);
    commands.add("sftp_clear_finished_jobs", sftp_clear_finished_jobs);
    // The verb must match the middle of the command's name, since the handler builds its log lines
    // from it. A mismatch would compile and put the wrong command into the log.
    commands.add("sftp_pause_job", job_command("pause", &TransferQueue::pause_job));
    commands.add("sftp_resume_job", job_command("resume", &TransferQueue::resume_job));
    commands.add("sftp_cancel_job", job_command("cancel", &TransferQueue::cancel_job));
    commands.add("sftp_retry_job", job_command("retry", &TransferQueue::retry_job));
    commands.add("sftp_get_job_conflict", sftp_get_job_conflict);
    commands.add("sftp_resolve_conflict", sftp_resolve_conflict);
    // This name is the same for all folders, so the page tells them apart by the session and the
    // paths in the payload. The three names below have a placeholder instead. The payload type
    // must stay the one that folder_report emits.
    commands.declare_event<FolderReadPayload>("sftp-folder-read");
    commands.declare_event<JobProgressPayload>("sftp-job-progress-{}");
    commands.declare_event<JobStatusPayload>("sftp-job-status-{}");
    commands.declare_event<JobConflictPayload>("sftp-job-conflict-{}");
}

} // namespace velith::sftp
