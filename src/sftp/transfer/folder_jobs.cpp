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

std::ptrdiff_t depth_of(const FolderTree::Folder& folder) {
    return std::ranges::count(folder.relative_path, '/');
}

// A folder that the server is making.
struct NewFolder {
    std::string path;
    std::ptrdiff_t depth;
    Pending<void> making;
    Pending<Attributes> looking; // at what is there, should the server refuse to make it

    NewFolder(SftpClient& sftp, std::string at, std::uint32_t permissions, std::ptrdiff_t depth)
        : path(std::move(at)), depth(depth), making(sftp.begin_make_dir(path, {.permissions = permissions})),
          looking(sftp.begin_lstat(path)) {}

    // A folder that is there already is as good, and so is a link to one.
    Result<void, AppError> finish(SftpClient& sftp) {
        const auto made = making({});
        if (made)
            return {};
        auto found = looking({});
        if (found && found->is_link())
            found = sftp.stat(path);
        if (!found) // the first refusal tells the reason: without a right there, nothing is found either
            return step(made, "enqueue_directory_upload", "Failed to create remote directory");
        if (!found->is_dir())
            return Fail(AppError::InvalidInput(
                fmt::format("Cannot upload folder because '{}' is a file on the remote host.", path)));
        return {};
    }
};

Result<void, AppError> make_remote_folders(SftpClient& sftp, const std::string& root,
                                           const FolderTree& tree) {
    TRY(NewFolder(sftp, root, tree.permissions_of_copy, -1).finish(sftp));
    std::vector<const FolderTree::Folder*> folders;
    for (const auto& folder : tree.directories)
        folders.push_back(&folder);
    std::ranges::sort(folders, {}, [](const auto* folder) {
        return std::pair(depth_of(*folder), std::string_view(folder->relative_path));
    });
    std::deque<NewFolder> under_way;
    const auto finish_first = [&] {
        auto first = std::move(under_way.front());
        under_way.pop_front();
        return first.finish(sftp);
    };
    for (const auto* folder : folders) {
        // A server may work on several requests at once, so those for the folders above come first.
        const auto depth = depth_of(*folder);
        while (!under_way.empty() &&
               (under_way.front().depth < depth || under_way.size() == most_folders_under_way))
            TRY(finish_first());
        under_way.emplace_back(sftp, remote_child_path(root, folder->relative_path),
                               folder->permissions_of_copy, depth);
    }
    while (!under_way.empty())
        TRY(finish_first());
    return {};
}

// All names are checked before anything is made.
Result<void, AppError> make_local_folders(const std::string& root, const FolderTree& tree) {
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
    return {};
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
            .replaces = std::move(request.replaces),
            .parentBatchId = std::move(request.parent_batch_id)};
}

Result<std::vector<TransferJob>, AppError> prepare_upload(SftpClient& sftp, const TransferRequest& request,
                                                          FolderTree tree) {
    TRY(make_remote_folders(*sftp.for_one_work(), request.remote_path, tree));
    return jobs_for(Upload, request, std::move(tree), [&](const std::string& relative) {
        return remote_child_path(request.remote_path, relative);
    });
}

Result<std::vector<TransferJob>, AppError> prepare_download(const TransferRequest& request, FolderTree tree) {
    TRY(make_local_folders(request.local_path, tree));
    return jobs_for(Download, request, std::move(tree), [&](const std::string& relative) {
        // make_local_folders has checked it
        return join_under_download_root(request.local_path, relative).value().native();
    });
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
        state->add(std::move(inner), run.session_client);
    return {};
}

} // namespace velith::sftp
