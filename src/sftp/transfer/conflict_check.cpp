#include "sftp/transfer/conflict_check.h"

#include "sftp/files/failure.h"
#include "sftp/paths/paths.h"
#include "sftp/transfer/earlier_half.h"
#include "sftp/transfer/failures.h"
#include "utils/id.h"

#include <fmt/core.h>

namespace velith::sftp {

namespace {

using Kind = FileStatus::Kind;

constexpr int most_rename_tries = 10'000;

Found status_of(JobRun& run, const End& end, Links links) {
    auto status = end.is_remote ? run.remote_status(end.path, links) : local_status(end.path, links);
    run.activity.touch();
    return status;
}

// Takes the first free one of "name (1).ending", "name (2).ending", …
Found generate_rename_path(JobRun& run) {
    const auto target = destination_of(run.job);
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
        const auto taken = status_of(run, {target.is_remote, path}, Links::keep);
        if (!taken && run.claim_destination(path))
            return taken;
    }
    run.claim_destination(path_with(id::generate()));
    return Fail(NoStatus{});
}

JobConflictPayload question(const JobRun& run, const FileStatus& replaced, bool has_changed) {
    const auto& job = run.job;
    const auto source = source_of(job);
    const auto target = destination_of(job).path;
    const auto source_name =
        source.is_remote ? std::string(remote_name(source.path)) : split_parent_and_name(source.path).name;
    return {
        .jobId = job.jobId,
        .source = {source_name, source.path, job.totalBytes.value_or(0), run.source.modified},
        .target = {split_parent_and_name(target).name, target, replaced.size, replaced.modified},
        .parentBatchId = job.parentBatchId,
        .hasChangedAgain = has_changed ? std::optional(true) : std::nullopt,
    };
}

// False for a folder that couldn't be read when the one above it was queued, and where there is nothing: the
// attempt to open it tells why.
Result<bool, Ending> is_file_to_copy(JobRun& run) {
    const auto source = source_of(run.job);
    const auto found = status_of(run, source, Links::follow);
    // The source could be a pipe, or a newer file that would be skipped and yet shown as done.
    TRY(require_answer(found));
    run.source = found.value_or(FileStatus());
    if (run.source.kind == Kind::special)
        return Fail(not_a_regular_file(source.path));
    if (run.source.kind != Kind::folder)
        return found.has_value();
    if (!run.job.parentBatchId)
        return Fail(Ending("Directory transfer not supported yet."));
    if (const auto itself = status_of(run, source, Links::keep); !itself || itself->kind != Kind::folder)
        return Fail(Ending("A link to a folder is left out: " + source.path));
    return false;
}

// Something is at the destination, and the policy says what becomes of it.
Result<Found, Ending> apply(ConflictPolicy policy, JobRun& run, const FileStatus& replaced) {
    const auto path = destination_of(run.job).path;
    const bool is_newer =
        run.source.modified && replaced.modified && *run.source.modified > *replaced.modified;
    if (policy == ConflictPolicy::Skip || policy == ConflictPolicy::Rename ||
        (policy == ConflictPolicy::OverwriteIfNewer && !is_newer))
        drop_half(run); // a copy that has waited beside the old file for this answer
    if (policy == ConflictPolicy::Skip)
        return Fail(Ending());
    if (policy == ConflictPolicy::Rename)
        return generate_rename_path(run);
    if (replaced.kind == Kind::link)
        return Fail(through_link(json::word_of(run.job.direction), path));
    // Somebody can have saved the file while the question was open.
    const bool has_changed = !run.is_save && run.expected && !run.expected->may_be_of(replaced.stamp());
    if (policy == ConflictPolicy::Ask || (policy == ConflictPolicy::Overwrite && has_changed))
        return Fail(Ending(question(run, replaced, has_changed)));
    if (policy == ConflictPolicy::OverwriteIfNewer && !is_newer)
        return Fail(Ending());
    if (replaced.kind == Kind::special)
        return Fail(not_a_regular_file(path));
    if (policy == ConflictPolicy::OverwriteIfNewer)
        run.expected = replaced.stamp();
    return Found(replaced);
}

} // namespace

Result<Found, Ending> conflict_preflight(JobRun& run) {
    if (!TRY(is_file_to_copy(run)))
        return Found(Fail(NoStatus{}));

    const auto found = status_of(run, destination_of(run.job), Links::keep);
    if (!found) {
        if (!found.error().unanswered) // what an earlier run has written into is gone
            set_owns_destination(run, false);
        if (!run.is_save) // whoever has agreed to lose the file loses nothing more
            run.expected.reset();
        return found;
    }
    const auto policy =
        run.job.conflictPolicy.value_or(run.is_save ? ConflictPolicy::Overwrite : ConflictPolicy::Ask);
    if (policy == ConflictPolicy::Overwrite || !TRY(take_up_half(run, *found, policy)))
        return apply(policy, run, *found);
    run.expected = found->stamp(); // and nothing that somebody saves there meanwhile
    return apply(ConflictPolicy::Overwrite, run, *found);
}

} // namespace velith::sftp
