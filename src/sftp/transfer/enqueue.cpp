#include "sftp/transfer/enqueue.h"

#include "sftp/files/file_status.h"
#include "sftp/paths/paths.h"
#include "sftp/transfer/download_safety.h"
#include "utils/id.h"

namespace velith::sftp {

using enum SftpTransferDirection;

namespace {

bool is_folder(const Found& status) {
    return status && status->kind == FileStatus::Kind::folder;
}

std::optional<std::uint64_t> size_of(const Found& status) {
    return status && !is_folder(status) ? std::optional(status->size) : std::nullopt;
}

std::string display_name(std::string_view folder) {
    const auto name = remote_name(folder.substr(0, folder.find_last_not_of('/') + 1));
    return std::string(name.empty() ? folder : name);
}

TransferBatch new_batch(SftpTransferDirection direction, const TransferRequest& request,
                        const FolderTree& tree) {
    std::uint64_t total_bytes = 0;
    for (const auto& file : tree.files)
        total_bytes += file.size;
    return {.batchId = id::generate(),
            .sessionId = request.session_id,
            .direction = direction,
            .displayName = display_name(direction == Upload ? request.local_path : request.remote_path),
            .localRootPath = request.local_path,
            .remoteRootPath = request.remote_path,
            .totalFiles = tree.files.size() + tree.unread.size(),
            .totalDirectories = tree.directories.size(),
            .totalBytes = total_bytes,
            .createdAt = system_time().utc_ms(),
            .leftOut = tree.left_out.empty() ? std::nullopt : std::optional(summary_of(tree.left_out))};
}

Result<TransferBatch, AppError> enqueue_tree(TransferQueue& queue, SftpTransferDirection direction,
                                             TransferRequest request, FolderTree tree,
                                             const std::shared_ptr<SftpClient>& sftp) {
    TRY(make_folders(*sftp, direction, request, tree));
    const auto batch = new_batch(direction, request, tree);
    request.parent_batch_id = batch.batchId;
    queue.enqueue_batch(batch, jobs_for(direction, request, std::move(tree)), sftp);
    return batch;
}

} // namespace

Result<std::string, AppError> enqueue_upload(TransferQueue& queue, const TransferRequest& request) {
    const auto sftp = TRY(queue.client_of(request.session_id));
    const auto source = local_status(request.local_path, Links::follow);
    if (is_folder(source) && !request.parent_batch_id)
        return Fail(AppError::InvalidInput("Directory transfer not supported yet."));
    return queue.enqueue(new_job(Upload, request, size_of(source)), sftp);
}

Result<std::string, AppError> enqueue_download(TransferQueue& queue, const TransferRequest& request) {
    TRY(reject_traversal_in_local_path(request.local_path));
    const auto sftp = TRY(queue.client_of(request.session_id));
    const auto source = remote_status(*sftp, request.remote_path, Links::follow);
    if (is_folder(source) && !request.parent_batch_id)
        return Fail(AppError::InvalidInput("Use enqueue_directory_download for directories."));
    return queue.enqueue(new_job(Download, request, size_of(source)), sftp);
}

Result<TransferBatch, AppError> enqueue_directory_upload(TransferQueue& queue, const TransferRequest& request,
                                                         const FolderReport& report) {
    const auto is_open = [&]() -> Result<void, AppError> {
        TRY(queue.client_of(request.session_id));
        return {};
    };
    TRY(is_open());
    auto tree = TRY(collect_local_tree(request.local_path, request.unsendable, is_open, report));
    return enqueue_tree(queue, Upload, request, std::move(tree), TRY(queue.client_of(request.session_id)));
}

Result<TransferBatch, AppError>
enqueue_directory_download(TransferQueue& queue, const TransferRequest& request, const FolderReport& report) {
    const auto sftp = TRY(queue.client_of(request.session_id));
    auto tree = TRY(collect_remote_tree(*sftp, request.remote_path, MAX_DOWNLOAD_ENTRIES, report));
    return enqueue_tree(queue, Download, request, std::move(tree), sftp);
}

} // namespace velith::sftp
