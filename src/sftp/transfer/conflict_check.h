#pragma once

#include "error/app_error.h"
#include "sftp/files/file_status.h"
#include "sftp/transfer/job_run.h"

#include <variant>

namespace velith::sftp {

namespace preflight {

struct Proceed {
    Found found; // at the destination
};

struct Skip {};

struct Folder {}; // that couldn't be read when the transfer of the folder above it began

struct Failed {
    explicit Failed(std::string message) : message(std::move(message)) {}

    Failed(const AppError& error) : message(error.display()) {}

    std::string message;
};

// The payload is the question for the user.
using Outcome = std::variant<Proceed, Skip, Folder, JobConflictPayload>;

} // namespace preflight

// Looks at the job's source and destination, and applies its conflict policy. With the policy "rename", this
// finds a free name and makes it the job's destination.
Result<preflight::Outcome, preflight::Failed> conflict_preflight(JobRun& run);

} // namespace velith::sftp
