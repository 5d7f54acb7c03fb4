#include "sftp/transfer/enqueue.h"

#include "local_fs/paths.h"
#include "sftp/files/failure.h"
#include "sftp/paths/paths.h"
#include "sftp/transfer/download_safety.h"
#include "sftp/transfer/file_status.h"
#include "utils/id.h"

#include <deque>
#include <fmt/core.h>

namespace velith::sftp {

using enum SftpTransferDirection;

namespace {

constexpr std::size_t most_folders_under_way = 64;

TransferJob new_job(SftpTransferDirection direction, TransferRequest request,
                    std::optional<std::uint64_t> size) {
    return {.jobId = id::generate(),
            .sessionId = std::move(request.session_id),
            .direction = direction,
            .localPath = std::move(request.local_path),
            .remotePath = std::move(request.remote_path),
            .status = JobStatus::Queued,
            .totalBytes = size,
            .conflictPolicy = request.conflict_policy,
            .parentBatchId = std::move(request.parent_batch_id)};
}

bool is_folder(const Found& status) {
    return status && status->kind == FileStatus::Kind::folder;
}

std::optional<std::uint64_t> size_of(const Found& status) {
    return status ? std::optional(status->size) : std::nullopt;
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
            .totalFiles = tree.files.size(),
            .totalDirectories = tree.directories.size(),
            .totalBytes = tree.total_bytes,
            .createdAt = system_time().utc_ms(),
            .leftOut = tree.left_out.names.empty() ? std::nullopt : std::optional(tree.left_out)};
}

Result<void, AppError> ensure_remote_directory(SftpClient& sftp, const std::string& path,
                                               std::uint32_t permissions) {
    auto found = sftp.stat(path);
    if (!found) {
        if (sftp.make_dir(path, {.permissions = permissions}))
            return {};
        found = sftp.stat(path); // somebody else may have been faster
    }
    if (!TRY(step(found, "enqueue_directory_upload", "Failed to create remote directory")).is_dir())
        return Fail(AppError::InvalidInput(
            fmt::format("Cannot upload folder because '{}' is a file on the remote host.", path)));
    return {};
}

// Most of the folders are new, so all are made without a look first. Only when that fails, the server is
// asked what is there.
Result<void, AppError> ensure_remote_directories(SftpClient& sftp, const std::string& root,
                                                 const std::vector<FolderTree::Folder>& folders) {
    const auto path_of = [&](const FolderTree::Folder& folder) {
        return remote_child_path(root, folder.relative_path);
    };
    std::deque<Pending<void>> answers;
    for (std::size_t asked = 0; const auto& folder : folders) {
        for (; asked < folders.size() && answers.size() < most_folders_under_way; ++asked)
            answers.push_back(sftp.begin_make_dir(path_of(folders[asked]),
                                                  {.permissions = folders[asked].permissions_of_copy}));
        const auto made = answers.front()({});
        answers.pop_front();
        if (!made)
            TRY(ensure_remote_directory(sftp, path_of(folder), folder.permissions_of_copy));
    }
    return {};
}

// When the turn of a folder's file comes, no link may be on its path (see open_local). So those that lead to
// the folder are followed now.
Result<std::string, AppError> without_links(const std::string& folder) {
    auto path = local_fs::locate(folder);
    if (!path)
        return Fail(
            IoError{path.error().code, fmt::format("Failed to inspect '{}': {}", folder, path.error().text)});
    return path->native();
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
    return collect_local_tree(TRY(without_links(folder)), unsendable, is_open, report);
}

// Makes the local folders and returns each file's local path. All names are checked before anything is made.
Result<std::vector<std::string>, AppError> prepare_directory_download(const std::string& root,
                                                                      const FolderTree& tree) {
    TRY(reject_traversal_in_local_path(root));
    std::vector<std::pair<std::string, std::uint32_t>> folders{{root, tree.permissions_of_copy}};
    for (const auto& [relative, permissions] : tree.directories)
        folders.emplace_back(TRY(join_under_download_root(root, relative)), permissions);
    std::vector<std::string> files;
    for (const auto& file : tree.files)
        files.push_back(TRY(join_under_download_root(root, file.relative_path)));

    DownloadLinkCheck links(root);
    for (const auto& [folder, permissions] : folders) {
        TRY(links.refuse_links(folder));
        if (const auto made = local_fs::create_folders(folder, permissions); !made)
            return Fail(IoError{made.error().code, fmt::format("Failed to create local directory '{}': {}",
                                                               folder, made.error().text)});
    }
    for (const auto& file : files)
        TRY(links.refuse_links(file));
    const auto real_root = TRY(without_links(root));
    for (std::size_t i = 0; i < files.size(); ++i)
        files[i] = TRY(join_under_download_root(real_root, tree.files[i].relative_path));
    return files;
}

} // namespace

Result<std::string, AppError> enqueue_upload(TransferQueue& queue, const TransferRequest& request) {
    TRY(queue.client_of(request.session_id));
    const auto source = local_status(request.local_path, Links::follow);
    if (is_folder(source))
        return Fail(AppError::InvalidInput("Directory transfer not supported yet."));
    return queue.enqueue(new_job(Upload, request, size_of(source)));
}

Result<std::string, AppError> enqueue_download(TransferQueue& queue, const TransferRequest& request) {
    TRY(reject_traversal_in_local_path(request.local_path));
    const auto sftp = TRY(queue.client_of(request.session_id));
    const auto source = remote_status(*sftp, request.remote_path, Links::follow);
    if (is_folder(source))
        return Fail(AppError::InvalidInput("Use enqueue_directory_download for directories."));
    return queue.enqueue(new_job(Download, request, size_of(source)));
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
    TRY(ensure_remote_directory(*sftp, request.remote_path, tree.permissions_of_copy));
    TRY(ensure_remote_directories(*sftp, request.remote_path, tree.directories));

    std::vector<TransferJob> jobs;
    for (auto& file : tree.files) {
        auto remote_path = remote_child_path(request.remote_path, file.relative_path);
        jobs.push_back(
            new_job(Upload, {request.session_id, std::move(file.path), std::move(remote_path), batch.batchId},
                    file.size));
    }
    queue.enqueue_batch(batch, std::move(jobs));
    return batch;
}

Result<TransferBatch, AppError>
enqueue_directory_download(TransferQueue& queue, const TransferRequest& request, const FolderReport& report) {
    const auto sftp = TRY(queue.client_of(request.session_id));
    auto tree = TRY(collect_remote_tree(*sftp, request.remote_path, MAX_DOWNLOAD_ENTRIES, report));
    const auto batch = new_batch(Download, request, tree);
    auto local_paths = TRY(prepare_directory_download(request.local_path, tree));

    std::vector<TransferJob> jobs;
    for (std::size_t i = 0; auto& file : tree.files)
        jobs.push_back(new_job(
            Download, {request.session_id, std::move(local_paths[i++]), std::move(file.path), batch.batchId},
            file.size));
    queue.enqueue_batch(batch, std::move(jobs));
    return batch;
}

} // namespace velith::sftp
