#pragma once

#include "error/app_error.h"
#include "sftp/files/file_status.h"
#include "sftp/transfer/job_run.h"

namespace velith::sftp {

// How a run ends.
struct Ending {
    Ending(JobStatus status = JobStatus::Completed) : status(status) {}

    Ending(std::string message) : status(JobStatus::Failed), message(std::move(message)) {}

    Ending(const AppError& error) : Ending(error.display()) {}

    Ending(JobConflictPayload question) : status(JobStatus::Conflict), question(std::move(question)) {}

    JobStatus status;
    std::optional<std::string> message;
    std::optional<JobConflictPayload> question; // for the user
};

// Looks at the job's source and destination, and applies its conflict policy. Gives what is at the
// destination, or an ending if nothing is to be copied. With the policy "rename", this finds a free name and
// makes it the job's destination.
Result<Found, Ending> conflict_preflight(JobRun& run);

} // namespace velith::sftp
