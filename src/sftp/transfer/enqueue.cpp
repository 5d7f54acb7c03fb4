#include "sftp/transfer/enqueue.h"

#include "sftp/paths/paths.h"
#include "sftp/transfer/download_safety.h"
#include "sftp/transfer/file_status.h"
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
    return {.batchId = id::generate(),
            .sessionId = request.session_id,
            .direction = direction,
            .displayName = display_name(direction == Upload ? request.local_path : request.remote_path),
            .localRootPath = request.local_path,
            .remoteRootPath = request.remote_path,
            .totalFiles = tree.files.size() + tree.unread.size(),
            .totalDirectories = tree.directories.size(),
            .totalBytes = tree.total_bytes,
            .createdAt = system_time().utc_ms(),
            .leftOut = tree.left_out.names.empty() ? std::nullopt : std::optional(tree.left_out)};
}

TransferRequest in_batch(TransferRequest request, const TransferBatch& batch) {
    request.parent_batch_id = batch.batchId;
    return request;
}

// Ends when the session is closed meanwhile.
Result<FolderTree, AppError> read_folder(TransferQueue& queue, const std::string& session_id,
                                         const std::string& folder, Unsendable unsendable,
                                         const FolderReport& report) {
    const auto is_open = [&]() -> Result<void, AppError> {
        TRY(queue.client_of(session_id));
        return {};
    };
    TRY(is_open());
    return collect_local_tree(folder, unsendable, is_open, report);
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

Result<LeftOut, AppError> find_left_out(TransferQueue& queue, const std::string& session_id,
                                        const std::string& local_path) {
    return TRY(read_folder(queue, session_id, local_path, Unsendable::leave_out, {})).left_out;
}

Result<TransferBatch, AppError> enqueue_directory_upload(TransferQueue& queue, const TransferRequest& request,
                                                         const FolderReport& report) {
    auto tree = TRY(read_folder(queue, request.session_id, request.local_path, request.unsendable, report));
    const auto batch = new_batch(Upload, request, tree);

    const auto sftp = TRY(queue.client_of(request.session_id));
    auto jobs = TRY(prepare_upload(*sftp, in_batch(request, batch), std::move(tree)));
    queue.enqueue_batch(batch, std::move(jobs), sftp);
    return batch;
}

Result<TransferBatch, AppError>
enqueue_directory_download(TransferQueue& queue, const TransferRequest& request, const FolderReport& report) {
    const auto sftp = TRY(queue.client_of(request.session_id));
    auto tree = TRY(collect_remote_tree(*sftp, request.remote_path, MAX_DOWNLOAD_ENTRIES, report));
    const auto batch = new_batch(Download, request, tree);
    auto jobs = TRY(prepare_download(in_batch(request, batch), std::move(tree)));
    queue.enqueue_batch(batch, std::move(jobs), sftp);
    return batch;
}

} // namespace velith::sftp
