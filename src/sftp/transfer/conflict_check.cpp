#include "sftp/transfer/conflict_check.h"

#include "error/app_error.h"
#include "sftp/paths/paths.h"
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
    auto status =
        end.is_local ? local_status(end.path, links) : remote_status(*run.sftp, end.path, links, run.stalled);
    run.activity.touch();
    return status;
}

bool target_exists(JobRun& run, const End& target) {
    return status_of(run, target, target.is_local ? Links::keep : Links::follow).has_value();
}

// Takes the first free one of "name (1).ending", "name (2).ending", …
void generate_rename_path(JobRun& run, const End& target) {
    const auto [parent, name, separator] = split_parent_and_name(target.path);
    const auto dot = name.rfind('.');
    const auto stem = name.substr(0, dot == 0 ? name.npos : dot);
    const auto path_with = [&](const auto& mark) {
        return join_parent_and_name(parent, separator,
                                    fmt::format("{} ({}){}", stem, mark, name.substr(stem.size())));
    };
    for (int number = 1; number <= most_rename_tries; ++number) {
        const auto path = path_with(number);
        if (!target_exists(run, {path, target.is_local}) && run.claim_destination(path))
            return;
    }
    run.claim_destination(path_with(id::generate()));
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

// Opening a pipe stops a server for all later requests, and a device never ends.
preflight::Failed not_a_regular_file(const End& end) {
    return {AppError::InvalidInput("Not a regular file: " + end.path).display()};
}

} // namespace

preflight::Outcome conflict_preflight(JobRun& run) {
    const bool is_upload = run.job.direction == SftpTransferDirection::Upload;
    const End local{run.job.localPath, true};
    const End remote{run.job.remotePath, false};
    const End& source = is_upload ? local : remote;
    const End& target = is_upload ? remote : local;

    // A source that is missing is told by the attempt to open it.
    const auto own = status_of(run, source, Links::follow).value_or(FileStatus());
    if (own.kind == Kind::folder)
        return preflight::Failed{"Directory transfer not supported yet."};
    if (own.kind == Kind::special)
        return not_a_regular_file(source);

    const auto found = status_of(run, target, Links::keep);
    if (!found)
        return preflight::Proceed{.found_nothing = found.error()};

    // Its own half would pass for the newer file, or for one that needs no transfer.
    const auto policy = run.owns_destination ? ConflictPolicy::Overwrite
                                             : run.job.conflictPolicy.value_or(ConflictPolicy::Ask);
    switch (policy) {
    case ConflictPolicy::Ask: return question(run.job, source, own.modified, target, *found);
    case ConflictPolicy::Skip: return preflight::Skip{};
    case ConflictPolicy::Rename: generate_rename_path(run, target); return preflight::Proceed{};
    case ConflictPolicy::OverwriteIfNewer:
        if (!own.modified || !found->modified || *own.modified <= *found->modified)
            return preflight::Skip{};
        break;
    case ConflictPolicy::Overwrite: break;
    }
    if (found->kind == Kind::special)
        return not_a_regular_file(target);
    return preflight::Proceed{};
}

} // namespace velith::sftp
