#pragma once

#include "error/app_error.h"
#include "sftp/transfer/file_status.h"
#include "sftp/transfer/job_run.h"

// Moving the bytes of a job whose conflict check has let it go on. A run that is cancelled removes its
// partial file; one that fails leaves it. The next run of a failed upload goes on from there, since the whole
// file is read back and checked in the end. A failed download begins anew: whether its source is still the
// same could only be told by reading all of it again.
namespace velith::sftp {

// Whether source and destination hold the same bytes. They may be one and the same file, which opening the
// destination would empty.
Result<bool, AppError> has_equal_ends(JobRun& run);

// Verifies the upload by reading it back and comparing digests. If the conflict check found no file, it
// creates one exclusively.
Result<void, AppError> execute_job_upload(JobRun& run, std::optional<NoStatus> found_nothing);
Result<void, AppError> execute_job_download(JobRun& run);

} // namespace velith::sftp
