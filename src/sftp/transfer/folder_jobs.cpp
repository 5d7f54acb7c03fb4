/*
 * Turns a folder into transfer jobs. copy_folders reads the source tree and makes its folders at
 * the destination, then jobs_for makes a job for each file and a failed one for each unread entry.
 * queue_folder does both for a job that is in the queue already and adds the outcome under the
 * queue's lock. Folders that can't be made are gathered by relative path, and what lies below them
 * is dropped from the tree, so that no file gets a job without a folder to go into.
 */
#include "sftp/transfer/folder_jobs.h"

#include "local_fs/paths.h"
#include "sftp/files/failure.h"
#include "sftp/paths/paths.h"
#include "sftp/transfer/copying.h"
#include "sftp/transfer/download_safety.h"
#include "utils/id.h"

#include <algorithm>
#include <deque>
#include <fmt/core.h>
#include <map>

namespace velith::sftp {

using enum SftpTransferDirection;

namespace {

constexpr std::size_t most_folders_under_way = 64;

// Why folders couldn't be made at the destination, by their relative paths.
using Unmade = std::map<std::string, AppError, std::less<>>;

// Whether the path or a folder above it is among them. For "a/b/c" it looks up "a/b/c", "a/b" and
// "a". Cutting at slashes keeps "a/bc" from counting as inside "a/b".
bool is_in(const Unmade& folders, std::string_view path) {
    while (!folders.contains(path)) {
        const auto end = path.rfind('/');
        if (end == path.npos)
            return false;
        path = path.substr(0, end);
    }
    return true;
}

// Counts from 0: "a" has depth 0 and "a/b" has depth 1.
std::ptrdiff_t depth_of(const FolderTree::Folder& folder) {
    return std::ranges::count(folder.relative_path, '/');
}

// A folder that the server is making.
struct NewFolder {
    // Declared before the two requests, as members are initialised in this order and both requests
    // read it.
    const std::string path;
    // Only a reference, so the folder in the tree must outlive this object.
    const FolderTree::Folder& in_tree;
    Pending<void> making;
    Pending<Attributes> looking; // at what is there, should the server refuse to make it

    NewFolder(SftpClient& sftp, std::string at, const FolderTree::Folder& in_tree)
        : path(std::move(at)), in_tree(in_tree),
          making(sftp.begin_make_dir(path, {.permissions = in_tree.permissions_of_copy})),
          looking(sftp.begin_lstat(path)) {}

    // The reason if there is no folder then. One that was there before is as good, and so is a link to one.
    // Fails if the server doesn't answer.
    Result<std::optional<AppError>, AppError> finish(SftpClient& sftp) {
        constexpr std::string_view operation = "enqueue_directory_upload";
        constexpr std::string_view failure = "Failed to create remote directory";
        const auto made = making({});
        if (made)
            return std::nullopt;
        auto found = looking({});
        // The first look shows the link itself, so a second one must follow it to see whether a
        // folder is behind it.
        if (found && found->is_link())
            found = sftp.stat(path);
        if (found && found->is_dir())
            return std::nullopt;
        if (found)
            return AppError::InvalidInput(
                fmt::format("Cannot upload folder because '{}' is a file on the remote host.", path));
        if (!found.error().is_refusal())
            TRY(step(found, operation, failure));
        // The server has refused to tell what is there, so the reason given is why the folder
        // couldn't be made.
        return failed_step(operation, failure, made.error().text);
    }
};

Result<Unmade, AppError> make_remote_folders(SftpClient& sftp, const std::string& root,
                                             const FolderTree& tree) {
    // Stands for the root, with an empty relative path. It is finished before any other folder is
    // asked for, and without it the whole upload fails.
    const FolderTree::Folder top{.permissions_of_copy = tree.permissions_of_copy};
    if (auto reason = TRY(NewFolder(sftp, root, top).finish(sftp)))
        return Fail(*std::move(reason));
    std::vector<const FolderTree::Folder*> folders;
    for (const auto& folder : tree.directories)
        folders.push_back(&folder);
    // Sorts by level first and by path within a level, so "b" comes before "a/x". Only pointers
    // are sorted, and the tree keeps its own order.
    std::ranges::sort(folders, {}, [](const auto* folder) {
        return std::pair(depth_of(*folder), std::string_view(folder->relative_path));
    });

    Unmade unmade;
    std::deque<NewFolder> under_way;
    const auto finish_first = [&]() -> Result<void, AppError> {
        if (auto reason = TRY(under_way.front().finish(sftp)))
            unmade.emplace(under_way.front().in_tree.relative_path, *std::move(reason));
        under_way.pop_front();
        return {};
    };
    // With 100 folders on one level, 64 are asked for at once, and the 65th waits until the first
    // is finished.
    for (const auto* folder : folders) {
        // Those of one level are asked for together. The levels above must be there by then.
        while (!under_way.empty() && (under_way.size() == most_folders_under_way ||
                                      depth_of(under_way.front().in_tree) < depth_of(*folder)))
            TRY(finish_first());
        // All shallower levels are finished here, so a missing parent is known already. What is
        // below it is neither asked for nor noted by itself.
        if (!is_in(unmade, folder->relative_path))
            under_way.emplace_back(sftp, remote_child_path(root, folder->relative_path), *folder);
    }
    while (!under_way.empty())
        TRY(finish_first());
    return unmade;
}

// All names are checked before anything is made.
Result<Unmade, AppError> make_local_folders(const std::string& root, const FolderTree& tree) {
    TRY(reject_traversal_in_local_path(root));
    // The joined paths of files are thrown away, as only the check counts here. jobs_for makes the
    // same call later and takes its value without asking whether it failed.
    for (const auto& file : tree.files)
        TRY(join_under_download_root(root, file.relative_path));
    for (const auto& unread : tree.unread)
        TRY(join_under_download_root(root, unread.relative_path));
    // Parallel to the tree's folders: paths[i] belongs to tree.directories[i].
    std::vector<std::filesystem::path> paths;
    for (const auto& folder : tree.directories)
        paths.push_back(TRY(join_under_download_root(root, folder.relative_path)));

    DownloadLinkCheck links(root);
    const auto make = [&](const std::filesystem::path& folder,
                          std::uint32_t permissions) -> Result<void, AppError> {
        // Must come before the making, which could otherwise go through a link to somewhere else.
        TRY(links.refuse_links(folder));
        if (const auto made = local_fs::create_folders(folder, permissions); !made)
            return Fail(IoError{made.error().code, fmt::format("Failed to create local directory '{}': {}",
                                                               folder.native(), made.error().text)});
        return {};
    };
    // A failure of the root ends everything, while one further down is only noted in the loop
    // below.
    TRY(make(root, tree.permissions_of_copy));
    Unmade unmade;
    for (std::size_t i = 0; i < paths.size(); ++i) {
        const auto& [relative, permissions] = tree.directories[i];
        if (is_in(unmade, relative))
            continue;
        if (auto made = make(paths[i], permissions); !made)
            unmade.emplace(relative, std::move(made.error()));
    }
    return unmade;
}

// Adds to what the batch has already. The names aren't cut here: three that are there and three
// more make six. A batch from which nothing was left out keeps an empty optional.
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

Result<FolderTree, AppError> copy_folders(SftpClient& sftp, const TransferJob& folder, bool leaves_out,
                                          const std::function<Result<void, AppError>()>& is_wanted,
                                          const FolderReport& report) {
    const bool is_upload = folder.direction == Upload;
    const auto source = source_of(folder).path;
    auto tree = TRY(is_upload ? collect_local_tree(source, is_wanted, report)
                              : collect_remote_tree(sftp, source, MAX_DOWNLOAD_ENTRIES, report));
    // The remote walk isn't given this function, so a download that is no longer wanted stops
    // here, before any folder is made.
    TRY(is_wanted());
    // Also before anything is made, so a refused folder leaves nothing behind at the destination.
    if (!leaves_out && !tree.left_out.empty()) {
        const auto& [relative, is_link] = tree.left_out.front();
        return Fail(not_uploaded(remote_child_path(source, relative), is_link));
    }
    auto unmade = TRY(is_upload ? make_remote_folders(*sftp.for_one_work(), folder.remotePath, tree)
                                : make_local_folders(folder.localPath, tree));
    const auto is_lost = [&](const auto& entry) { return is_in(unmade, entry.relative_path); };
    if (!unmade.empty()) {
        std::erase_if(tree.directories, is_lost);
        std::erase_if(tree.files, is_lost);
        std::erase_if(tree.unread, is_lost);
        std::erase_if(tree.left_out, is_lost);
    }
    // Must follow the erasing, which would take these entries away again: is_lost holds for the
    // unmade folders themselves too.
    for (auto& [relative, reason] : unmade)
        tree.unread.push_back({remote_child_path(source, relative), relative, std::move(reason)});
    return tree;
}

std::vector<TransferJob> jobs_for(const TransferJob& folder, const FolderTree& tree) {
    std::vector<TransferJob> jobs;
    // The reference returned is good only until the next job is added, which may move the whole
    // vector. Callers use it at once.
    const auto add = [&](const std::string& source, const std::string& relative_path) -> TransferJob& {
        const bool is_upload = folder.direction == Upload;
        return jobs.emplace_back(TransferJob{
            .jobId = id::generate(),
            .sessionId = folder.sessionId,
            .direction = folder.direction,
            .localPath = is_upload
                             ? source
                             : join_under_download_root(folder.localPath, relative_path).value().native(),
            .remotePath = is_upload ? remote_child_path(folder.remotePath, relative_path) : source,
            .parentBatchId = folder.parentBatchId});
    };
    for (const auto& file : tree.files)
        add(file.path, file.relative_path).totalBytes = file.size;
    for (const auto& unread : tree.unread) {
        auto& job = add(unread.path, unread.relative_path);
        // Set to failed from the start, with the reason as its message, so that the entry shows up
        // among the jobs instead of going missing.
        job.status = JobStatus::Failed;
        job.errorMessage = unread.reason.display();
    }
    return jobs;
}

// The job must have a parent batch, since the id is used below without a check.
Result<void, AppError> queue_folder(JobRun& run) {
    const auto& job = run.job;
    const auto is_wanted = [&]() -> Result<void, AppError> {
        run.activity.touch();
        TRY(go_on(run));
        return {};
    };
    const auto tree =
        TRY(copy_folders(*run.sftp, job, true, is_wanted, [&](std::size_t) { run.activity.touch(); }));
    auto jobs = jobs_for(job, tree);

    // Taken only now, so that the slow walk doesn't hold up the queue. The run may have been
    // cancelled meanwhile, so that is asked again under the lock.
    const auto state = run.queue->lock();
    TRY(go_on(run));
    const auto batch = std::ranges::find(state->batches, *job.parentBatchId, &TransferBatch::batchId);
    if (batch != state->batches.end()) {
        // Failed jobs count too: 10 files and 2 unread entries add 12.
        batch->totalFiles += jobs.size();
        add_left_out(*batch, summary_of(tree.left_out));
    }
    for (auto& inner : jobs)
        state->add(std::move(inner), run.session_client);
    return {};
}

} // namespace velith::sftp
