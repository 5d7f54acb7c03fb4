/*
 * Checks a chosen file or folder against its session's client and puts the resulting jobs into the
 * queue. A single file is looked up once, for its kind and size, and becomes one job. A folder is
 * walked first, and the tree that comes back supplies both the batch's totals and its jobs. Both
 * ways need a client for the session, and stop before queuing if there is none.
 */
#include "sftp/transfer/enqueue.h"

#include "sftp/files/file_status.h"
#include "sftp/paths/paths.h"
#include "sftp/transfer/download_safety.h"
#include "utils/id.h"

namespace velith::sftp {

using enum SftpTransferDirection;

namespace {

std::string display_name(std::string_view folder) {
    // For "/" nothing is found, and npos + 1 wraps to 0: the name is then empty, and the folder's
    // own text is shown.
    const auto name = remote_name(folder.substr(0, folder.find_last_not_of('/') + 1));
    return std::string(name.empty() ? folder : name);
}

TransferBatch new_batch(const TransferJob& folder, const FolderTree& tree) {
    std::uint64_t total_bytes = 0;
    for (const auto& file : tree.files)
        total_bytes += file.size;
    // Unread entries count as files but add no bytes: 3 files of 10 bytes and 1 unread give 4
    // files, 30 bytes.
    return {.batchId = id::generate(),
            .sessionId = folder.sessionId,
            .direction = folder.direction,
            .displayName = display_name(source_of(folder).path),
            .localRootPath = folder.localPath,
            .remoteRootPath = folder.remotePath,
            .totalFiles = tree.files.size() + tree.unread.size(),
            .totalDirectories = tree.directories.size(),
            .totalBytes = total_bytes,
            .createdAt = system_time().utc_ms(),
            .leftOut = tree.left_out.empty() ? std::nullopt : std::optional(summary_of(tree.left_out))};
}

} // namespace

Result<std::string, AppError> enqueue_file(TransferQueue& queue, TransferJob job) {
    const bool is_upload = job.direction == Upload;
    if (!is_upload)
        TRY(reject_traversal_in_local_path(job.localPath));
    const auto sftp = TRY(queue.client_of(job.sessionId));
    // A failed lookup isn't returned here: the job is queued all the same, with totalBytes as it
    // came.
    const auto source = is_upload ? local_status(job.localPath, Links::follow)
                                  : remote_status(*sftp, job.remotePath, Links::follow);
    const bool is_folder = source && source->kind == FileStatus::Kind::folder;
    if (is_folder && !job.parentBatchId)
        return Fail(AppError::InvalidInput(is_upload ? "Directory transfer not supported yet."
                                                     : "Use enqueue_directory_download for directories."));
    job.jobId = id::generate();
    if (source && !is_folder)
        job.totalBytes = source->size;
    return queue.enqueue(std::move(job), sftp);
}

Result<TransferBatch, AppError> enqueue_folder(TransferQueue& queue, TransferJob folder, bool leaves_out,
                                               const FolderReport& report) {
    const auto sftp = TRY(queue.client_of(folder.sessionId));
    // Asks the queue anew at each call, so a session that has gone since the start ends the walk.
    const auto is_open = [&]() -> Result<void, AppError> {
        TRY(queue.client_of(folder.sessionId));
        return {};
    };
    const auto tree = TRY(copy_folders(*sftp, folder, leaves_out, is_open, report));
    const auto batch = new_batch(folder, tree);
    // Must precede jobs_for, which gets the batch's id through the folder.
    folder.parentBatchId = batch.batchId;
    queue.enqueue_batch(batch, jobs_for(folder, tree), sftp);
    return batch;
}

} // namespace velith::sftp
