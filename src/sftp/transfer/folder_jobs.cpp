#include "sftp/transfer/folder_jobs.h"

#include "local_fs/paths.h"
#include "sftp/files/failure.h"
#include "sftp/paths/paths.h"
#include "sftp/transfer/download_safety.h"
#include "sftp/transfer/failures.h"
#include "utils/id.h"
#include "utils/tasks.h"

#include <algorithm>
#include <deque>
#include <fmt/core.h>
#include <map>
#include <span>

namespace velith::sftp {

using enum SftpTransferDirection;

namespace {

constexpr std::size_t most_folders_under_way = 64;
constexpr std::size_t most_parents_under_way = 16; // each takes a thread

// The folders of an upload at the server, without links, by their relative paths.
using RemoteFolders = std::map<std::string, std::string, std::less<>>;

std::string_view folder_of(std::string_view relative_path) {
    const auto end = relative_path.rfind('/');
    return end == relative_path.npos ? "" : relative_path.substr(0, end);
}

std::string path_in(const RemoteFolders& folders, std::string_view relative_path) {
    return remote_child_path(folders.find(folder_of(relative_path))->second, remote_name(relative_path));
}

// The path of what was found, if that is a folder. A link counts as the folder that it leads to, unless
// another account has made it and leads to what is not its own.
Result<std::string, AppError> existing_folder(SftpClient& sftp, const std::string& path,
                                              Answer<Attributes> found) {
    constexpr std::string_view operation = "enqueue_directory_upload";
    constexpr std::string_view failure = "Failed to create remote directory";
    auto place = path;
    if (found && found->is_link()) {
        place = TRY(step(sftp.follow(path), operation, failure));
        found = sftp.lstat(place);
    }
    if (!TRY(step(found, operation, failure)).is_dir())
        return Fail(AppError::InvalidInput(
            fmt::format("Cannot upload folder because '{}' is a file on the remote host.", path)));
    return place;
}

// Makes those folders of an upload that are in one other, where they are missing, and tells where they are.
class FoldersUnderWay {
  public:
    using Folders = std::span<const FolderTree::Folder* const>;

    FoldersUnderWay(const SftpClient& sftp, std::string above, Folders folders)
        : above_(std::move(above)), folders_(folders),
          task_([this, sftp = sftp.refusing_links()](const std::stop_token&) { places_ = make(*sftp); }) {}

    Result<void, AppError> finish(RemoteFolders& all) {
        task_.wait();
        for (std::size_t i = 0; auto& place : TRY(std::move(places_)))
            all.emplace(folders_[i++]->relative_path, std::move(place));
        return {};
    }

  private:
    struct Question {
        std::string path;
        Pending<void> making;
        Pending<Attributes> looking;
    };

    Result<std::vector<std::string>, AppError> make(SftpClient& sftp) const {
        std::vector<std::string> places;
        std::deque<Question> questions;
        for (std::size_t asked = 0; places.size() < folders_.size();) {
            for (; asked < folders_.size() && questions.size() < most_folders_under_way; ++asked) {
                const auto& folder = *folders_[asked];
                auto path = remote_child_path(above_, remote_name(folder.relative_path));
                auto making = sftp.begin_make_dir(path, {.permissions = folder.permissions_of_copy});
                auto looking = sftp.begin_lstat(path);
                questions.emplace_back(std::move(path), std::move(making), std::move(looking));
            }
            auto [path, making, looking] = std::move(questions.front());
            questions.pop_front();
            places.push_back(making({}) ? std::move(path) : TRY(existing_folder(sftp, path, looking({}))));
        }
        return places;
    }

    const std::string above_;
    const Folders folders_;
    Result<std::vector<std::string>, AppError> places_;
    tasks::Task task_; // last: it uses the others
};

// Each level is made before the next, so that all links on a folder's path are known.
Result<RemoteFolders, AppError> make_remote_folders(SftpClient& sftp, const std::string& root,
                                                    const FolderTree& tree) {
    const auto made = sftp.make_dir(root, {.permissions = tree.permissions_of_copy});
    RemoteFolders folders{{"", made ? root : TRY(existing_folder(sftp, root, sftp.lstat(root)))}};
    std::map<std::ptrdiff_t, std::vector<const FolderTree::Folder*>> levels;
    for (const auto& folder : tree.directories)
        levels[std::ranges::count(folder.relative_path, '/')].push_back(&folder);
    for (const auto& [depth, level] : levels) {
        std::deque<FoldersUnderWay> under_way;
        for (auto first = level.begin(); first != level.end();) {
            const auto above = folder_of((*first)->relative_path);
            const auto end = std::find_if(first, level.end(), [&](const auto* folder) {
                return folder_of(folder->relative_path) != above;
            });
            if (under_way.size() == most_parents_under_way) {
                TRY(under_way.front().finish(folders));
                under_way.pop_front();
            }
            under_way.emplace_back(sftp, folders.find(above)->second, std::span(first, end));
            first = end;
        }
        for (auto& last : under_way)
            TRY(last.finish(folders));
    }
    return folders;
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
            .replaces = std::move(request.replaces),
            .parentBatchId = std::move(request.parent_batch_id)};
}

Result<std::vector<TransferJob>, AppError> prepare_upload(SftpClient& sftp, const TransferRequest& request,
                                                          FolderTree tree) {
    const auto folders = TRY(make_remote_folders(*sftp.refusing_links(), request.remote_path, tree));
    return jobs_for(Upload, request, std::move(tree),
                    [&](const std::string& relative) { return path_in(folders, relative); });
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
        state->add(std::move(inner), run.session_client);
    return {};
}

} // namespace velith::sftp
