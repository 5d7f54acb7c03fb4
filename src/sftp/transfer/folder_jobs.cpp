#include "sftp/transfer/folder_jobs.h"

#include "local_fs/paths.h"
#include "sftp/files/failure.h"
#include "sftp/paths/paths.h"
#include "sftp/transfer/download_safety.h"
#include "sftp/transfer/failures.h"
#include "utils/id.h"

#include <algorithm>
#include <deque>
#include <fmt/core.h>

namespace velith::sftp {

using enum SftpTransferDirection;

namespace {

constexpr std::size_t most_folders_under_way = 64;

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

// Makes the local folders and returns the root without links. All names are checked before anything is made.
Result<std::string, AppError> make_local_folders(const std::string& root, const FolderTree& tree) {
    TRY(reject_traversal_in_local_path(root));
    std::vector<std::pair<std::string, std::uint32_t>> folders{{root, tree.permissions_of_copy}};
    for (const auto& [relative, permissions] : tree.directories)
        folders.emplace_back(TRY(join_under_download_root(root, relative)), permissions);
    std::vector<std::string> files;
    for (const auto& file : tree.files)
        files.push_back(TRY(join_under_download_root(root, file.relative_path)));
    for (const auto& unread : tree.unread)
        files.push_back(TRY(join_under_download_root(root, unread.relative_path)));

    DownloadLinkCheck links(root);
    for (const auto& [folder, permissions] : folders) {
        TRY(links.refuse_links(folder));
        if (const auto made = local_fs::create_folders(folder, permissions); !made)
            return Fail(IoError{made.error().code, fmt::format("Failed to create local directory '{}': {}",
                                                               folder, made.error().text)});
    }
    for (const auto& file : files)
        TRY(links.refuse_links(file));
    return without_links(root);
}

// `place_of` gives the other side's path for a relative one.
std::vector<TransferJob> jobs_for(SftpTransferDirection direction, const TransferRequest& request,
                                  FolderTree tree,
                                  const std::function<std::string(const std::string&)>& place_of) {
    std::vector<TransferJob> jobs;
    const auto add = [&](std::string source, const std::string& relative_path,
                         std::optional<std::uint64_t> size) {
        auto target = place_of(relative_path);
        if (direction == Download)
            std::swap(source, target);
        jobs.push_back(new_job(
            direction, {request.session_id, std::move(source), std::move(target), request.parent_batch_id},
            size));
    };
    for (auto& file : tree.files)
        add(std::move(file.path), file.relative_path, file.size);
    for (auto& unread : tree.unread) {
        add(std::move(unread.path), unread.relative_path, {});
        jobs.back().status = JobStatus::Failed;
        jobs.back().errorMessage = unread.reason.display();
    }
    return jobs;
}

void add_left_out(TransferBatch& batch, const LeftOut& more) {
    if (more.names.empty())
        return;
    auto all = batch.leftOut.value_or(LeftOut());
    all.links += more.links;
    all.others += more.others;
    all.names.insert(all.names.end(), more.names.begin(), more.names.end());
    batch.leftOut = std::move(all);
}

} // namespace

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

Result<std::vector<TransferJob>, AppError> prepare_upload(SftpClient& sftp, const TransferRequest& request,
                                                          FolderTree tree) {
    TRY(ensure_remote_directory(sftp, request.remote_path, tree.permissions_of_copy));
    TRY(ensure_remote_directories(sftp, request.remote_path, tree.directories));
    return jobs_for(Upload, request, std::move(tree), [&](const std::string& relative) {
        return remote_child_path(request.remote_path, relative);
    });
}

Result<std::vector<TransferJob>, AppError> prepare_download(const TransferRequest& request, FolderTree tree) {
    const auto root = TRY(make_local_folders(request.local_path, tree));
    return jobs_for(Download, request, std::move(tree), [&](const std::string& relative) {
        return join_under_download_root(root, relative).value().native(); // make_local_folders has checked it
    });
}

Result<std::string, AppError> without_links(const std::string& folder) {
    auto path = local_fs::locate(folder);
    if (!path)
        return Fail(
            IoError{path.error().code, fmt::format("Failed to inspect '{}': {}", folder, path.error().text)});
    return path->native();
}

Result<void, AppError> queue_folder(JobRun& run) {
    const auto& job = run.job;
    const bool is_upload = job.direction == Upload;
    const auto go_on = [&]() -> Result<void, AppError> {
        run.activity.touch();
        if (run.cancel.stop_requested() || run.stalled.stop_requested())
            return Fail(cancellation("Transfer cancelled"));
        return {};
    };
    const auto report = [&](std::size_t) { run.activity.touch(); };
    auto tree = TRY(is_upload ? collect_local_tree(job.localPath, Unsendable::leave_out, go_on, report)
                              : collect_remote_tree(*run.sftp, job.remotePath, MAX_DOWNLOAD_ENTRIES, report));
    TRY(go_on());
    const auto left_out = tree.left_out;
    const TransferRequest request{job.sessionId, job.localPath, job.remotePath, job.parentBatchId};
    if (!is_upload) // the path had no links when the job was made
        TRY(DownloadLinkCheck("/").refuse_links(job.localPath));
    auto jobs = TRY(is_upload ? prepare_upload(*run.sftp, request, std::move(tree))
                              : prepare_download(request, std::move(tree)));

    const auto state = run.queue->lock();
    TRY(go_on());
    const auto batch = std::ranges::find(state->batches, *job.parentBatchId, &TransferBatch::batchId);
    if (batch != state->batches.end()) {
        batch->totalFiles += jobs.size();
        add_left_out(*batch, left_out);
    }
    for (auto& inner : jobs)
        state->add(std::move(inner));
    return {};
}

} // namespace velith::sftp
