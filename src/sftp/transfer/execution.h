#pragma once

#include "error/app_error.h"
#include "sftp/transfer/file_status.h"
#include "sftp/transfer/job_run.h"

// Moving the bytes of a job whose conflict check has let it go on. A run that is cancelled removes what it
// has written; one that fails leaves it.
namespace velith::sftp {

// Reads the file back and compares the digests. Where the check has found nothing, it replaces nothing.
Result<void, AppError> execute_job_upload(JobRun& run, std::optional<NoStatus> found_nothing);
Result<void, AppError> execute_job_download(JobRun& run);

} // namespace velith::sftp
