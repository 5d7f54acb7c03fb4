#include "sftp/transfer/conflict_check.h"

#include "sftp/files/failure.h"
#include "sftp/paths/paths.h"
#include "sftp/transfer/copying.h"
#include "sftp/transfer/halves.h"
#include "utils/id.h"

#include <fmt/core.h>

namespace velith::sftp {

namespace {

using Kind = FileStatus::Kind;

constexpr int most_rename_tries = 10'000;

// One end of a job.
struct End {
    std::string path;
    bool is_local;
};

Found status_of(JobRun& run, const End& end, Links links) {
    auto status = end.is_local ? local_status(end.path, links) : run.remote_status(end.path, links);
    run.activity.touch();
    return status;
}

// Takes the first free one of "name (1).ending", "name (2).ending", …
preflight::Proceed generate_rename_path(JobRun& run, const End& target) {
    // A name that somebody has taken just before the file was made isn't the one to number.
    if (run.wanted_path.empty())
        run.wanted_path = target.path;
    const auto [parent, name, separator] = split_parent_and_name(run.wanted_path);
    const auto dot = name.rfind('.');
    const auto stem = name.substr(0, dot == 0 ? name.npos : dot);
    const auto path_with = [&](const auto& mark) {
        return join_parent_and_name(parent, separator,
                                    fmt::format("{} ({}){}", stem, mark, name.substr(stem.size())));
    };
    for (int number = 1; number <= most_rename_tries && !run.cancel.stop_requested(); ++number) {
        const auto path = path_with(number);
        const auto taken = status_of(run, {path, target.is_local}, Links::keep);
        if (!taken && run.claim_destination(path))
            return {taken.error()};
    }
    run.claim_destination(path_with(id::generate()));
    return {NoStatus{}};
}

// Whether the file still has the stamp. Where it can't be read, its time and size decide.
bool has_stamp(JobRun& run, const FileStatus& found, std::string_view stamp) {
    const auto seen = stamp_of(found);
    if (stamp == seen)
        return true;
    if (found.kind != Kind::regular || !stamp.starts_with(seen + ' '))
        return false;
    const auto digest = digest_of_remote(run, found.size);
    return !digest || stamp == stamp_of(found, *digest);
}

JobConflictPayload question(const TransferJob& job, const End& source,
                            std::optional<std::int64_t> source_modified, const End& target,
                            const FileStatus& found) {
    const auto source_name =
        source.is_local ? split_parent_and_name(source.path).name : std::string(remote_name(source.path));
    return {
        .jobId = job.jobId,
        .source = {source_name, source.path, job.totalBytes.value_or(0), source_modified},
        .target = {split_parent_and_name(target.path).name, target.path, found.size, found.modified},
        .parentBatchId = job.parentBatchId,
    };
}

} // namespace

preflight::Outcome conflict_preflight(JobRun& run) {
    const bool is_upload = run.job.direction == SftpTransferDirection::Upload;
    const End local{run.job.localPath, true};
    const End remote{run.job.remotePath, false};
    const End& source = is_upload ? local : remote;
    const End& target = is_upload ? remote : local;

    const auto seen = status_of(run, source, Links::follow);
    // If the server didn't answer, the job fails: the source could be a pipe, or a newer file that would be
    // skipped and yet shown as done.
    if (!seen && seen.error().unanswered) {
        const auto& why = seen.error().unanswered->text;
        return preflight::Failed{
            failed_step("conflict_preflight", "Failed to open remote file", why).display()};
    }
    // If the source is missing, the attempt to open it tells that later.
    const auto own = seen.value_or(FileStatus());
    run.source = own;
    if (own.kind == Kind::folder && run.job.parentBatchId) {
        if (const auto itself = status_of(run, source, Links::keep); itself && itself->kind == Kind::folder)
            return preflight::Folder{};
        return preflight::Failed{"A link to a folder is left out: " + source.path};
    }
    if (own.kind == Kind::folder)
        return preflight::Failed{"Directory transfer not supported yet."};
    if (own.kind == Kind::special)
        return preflight::Failed{not_a_regular_file(source.path).display()};
    // A server's file doesn't become a program here: a file manager would start it at a double click,
    // whatever its name promises.
    run.new_permissions = own.of_copy() & (is_upload ? 0777 : 0666);

    const auto found = status_of(run, target, Links::keep);
    // Whoever has queued the job has looked before. That can be an hour ago, as behind a large folder.
    const bool is_known = found || !found.error().unanswered;
    if (run.job.replaces && is_known && !run.owns_destination &&
        (!found || !has_stamp(run, *found, *run.job.replaces)))
        return preflight::Failed{AppError(changed_by_somebody()).display()};
    if (!found)
        return preflight::Proceed{.found_nothing = found.error()};

    auto policy = run.job.conflictPolicy.value_or(ConflictPolicy::Ask);
    // What an earlier run has left could pass for a newer or complete file. But somebody can have put another
    // file in its place since then, and that is asked about like any other.
    if (policy != ConflictPolicy::Overwrite && run.has_left_half()) {
        const bool may_be_half = found->kind == Kind::regular && (!seen || found->size <= own.size);
        const auto is_half = may_be_half && seen ? holds_half(run, found->size) : may_be_half;
        if (!is_half)
            return preflight::Failed{is_half.error().display()};
        if (*is_half)
            policy = ConflictPolicy::Overwrite;
        else
            run.set_owns_destination(false);
    }
    switch (policy) {
    case ConflictPolicy::Ask: return question(run.job, source, own.modified, target, *found);
    case ConflictPolicy::Skip: return preflight::Skip{};
    case ConflictPolicy::Rename: return generate_rename_path(run, target);
    case ConflictPolicy::OverwriteIfNewer: {
        if (own.modified && found->modified && *own.modified > *found->modified)
            break;
        // Half a file that an interrupted job has left is newer than its source, and must not pass for the
        // better file.
        if (found->kind != Kind::regular || found->size >= own.size)
            return preflight::Skip{};
        const auto is_half = holds_half(run, found->size);
        if (!is_half)
            return preflight::Failed{is_half.error().display()};
        if (!*is_half)
            return preflight::Skip{};
        break;
    }
    case ConflictPolicy::Overwrite:
        // Somebody can have saved the file while the question was open.
        if (run.agreed && (run.agreed->size != found->size || run.agreed->modified != found->modified))
            return question(run.job, source, own.modified, target, *found);
        break;
    }
    if (found->kind == Kind::special)
        return preflight::Failed{not_a_regular_file(target.path).display()};
    // Whoever is asked about a file a second time has agreed to lose changes: it may be a log that grows.
    if (run.agreed || run.is_save || policy == ConflictPolicy::OverwriteIfNewer)
        run.replaces = *found;
    const bool times_differ = own.modified && found->modified && *own.modified != *found->modified;
    return preflight::Proceed{.may_be_one_file = seen && found->kind == Kind::regular &&
                                                 own.size == found->size && !times_differ};
}

} // namespace velith::sftp
