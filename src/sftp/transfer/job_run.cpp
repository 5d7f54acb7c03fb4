#include "sftp/transfer/job_run.h"

#include <algorithm>

namespace velith::sftp {

JobRun::~JobRun() {
    if (asked_ahead)
        asked_ahead->drop();
}

Found JobRun::remote_status(const std::string& path, Links links) {
    const auto known = asked_ahead ? asked_ahead->status(session_client, path, links, stalled) : std::nullopt;
    has_old_status = known.has_value();
    return known ? *known : velith::sftp::remote_status(*session_client, path, links, stalled);
}

Answer<RemoteFile> JobRun::open_source() {
    if (auto file = asked_ahead ? asked_ahead->source(session_client, stalled) : std::nullopt)
        return *std::move(file);
    // The status is asked again if the last one was an early answer: a pipe may have taken the file's place
    // since, and opening that would block the server's process for ever.
    if (std::exchange(has_old_status, false)) {
        const auto found = velith::sftp::remote_status(*sftp, job.remotePath, Links::follow, stalled);
        if (found && found->kind != FileStatus::Kind::regular)
            return Fail(SftpError{SftpError::Kind::status, "Not a regular file", StatusCode::failure});
    }
    auto file = open_to_read(job.remotePath);
    if (file)
        file->expect_size(source.size);
    return file;
}

Answer<RemoteFile> JobRun::open_to_read(const std::string& path) {
    return with_free_handles([&] { return sftp->open(path, OpenMode::read, {}, stalled); });
}

void JobRun::close_what_is_open_ahead() {
    const auto line = queue->lock()->look_ahead.make_room(job.sessionId);
    auto record = line->lock();
    if (record->held > 0)
        record->most_files = std::min(record->most_files, record->held / 2);
    line->wait(record, stalled, std::chrono::steady_clock::now() + best_before,
               [](const LineRecord& now) { return now.held == 0; });
}

void JobRun::report_progress(std::uint64_t transferred, std::optional<std::uint64_t> checked) {
    {
        const auto state = queue->lock();
        if (stalled.stop_requested())
            return;
        if (auto* stored = state->find(job.jobId)) {
            stored->record.transferredBytes = transferred;
            stored->record.keptBytes = job.keptBytes;
            stored->record.checkedBytes = checked;
        }
    }
    app.emit("sftp-job-progress-" + job.jobId,
             JobProgressPayload{transferred, job.totalBytes.value_or(0), checked, job.keptBytes});
}

void JobRun::report_kept(std::uint64_t size) {
    job.keptBytes.reset();
    if (size == 0)
        return;
    job.keptBytes = size;
    report_progress(size, read_back ? std::optional(read_back->size) : std::nullopt);
}

void JobRun::forbid_stopping() {
    cancel = {};
    const auto state = queue->lock();
    if (!stalled.stop_requested())
        state->cancel_tokens.at(job.jobId) = std::stop_source(std::nostopstate);
}

bool JobRun::claim_destination(const std::string& path) {
    const auto path_of =
        job.direction == SftpTransferDirection::Upload ? &TransferJob::remotePath : &TransferJob::localPath;
    auto renamed = job;
    renamed.*path_of = path;
    const auto wanted = destination_of(renamed);

    const auto state = queue->lock();
    auto& slots = state->transfer_slots;
    if (std::ranges::find(slots, wanted, destination_of) != slots.end())
        return false;
    if (const auto given = state->given_names.find(wanted); given != state->given_names.end()) {
        const auto* holder = state->find(given->second);
        if (holder && holder->record.status != JobStatus::Completed)
            return false;
    }
    job = std::move(renamed);
    if (stalled.stop_requested())
        return true;
    state->given_names[wanted] = job.jobId;
    *std::ranges::find(slots, job.jobId, &TransferJob::jobId) = job;
    if (auto* stored = state->find(job.jobId))
        stored->record.*path_of = path;
    queue->notify(); // another job may wait for the old name
    return true;
}

} // namespace velith::sftp
