#pragma once

#include "error/app_error.h"
#include "sftp/transfer/job_run.h"

namespace velith::sftp {

// Fetches the bytes of a download that the conflict check has let go on. If `found` is no file, the
// download creates one exclusively. A run that is cancelled removes its partial file; one that fails leaves
// it, and the next run compares both ends of what is there and goes on behind it.
Result<void, AppError> execute_job_download(JobRun& run, const Found& found);

} // namespace velith::sftp
