#pragma once

#include "error/app_error.h"
#include "sftp/transfer/job_run.h"

namespace velith::sftp {

// Sends the bytes of an upload that the conflict check has let go on, reads the copy back and compares
// digests. If `found` is no file, the upload creates one exclusively. A run that is cancelled removes
// its partial file; one that fails leaves it, and the next run goes on from there.
Result<void, AppError> execute_job_upload(JobRun& run, const Found& found);

} // namespace velith::sftp
