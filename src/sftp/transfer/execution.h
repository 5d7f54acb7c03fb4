#pragma once

#include "error/app_error.h"
#include "sftp/transfer/file_status.h"
#include "sftp/transfer/job_run.h"

// Moving the bytes of a job whose conflict check has let it go on. A run that is cancelled removes its
// partial file; one that fails leaves it. The next run goes on from there: an upload is read back and checked
// in the end, and a download first compares both ends of what is there.
namespace velith::sftp {

// Whether source and destination hold the same bytes. They may be one and the same file, which opening the
// destination would empty.
Result<bool, AppError> has_equal_ends(JobRun& run);

// The digest of the server's file, which has that size. Nothing if it can't be read.
std::optional<std::string> digest_of_remote(JobRun& run, std::uint64_t size);

// Whether the destination, which has that size, is the beginning of the source that an interrupted job has
// left. People take away the end of a file too, such as a key from a list of keys, and that must stay. So the
// half is one that this queue knows, or it ends with a whole block of the disk. Only its ends are compared.
Result<bool, AppError> holds_half(JobRun& run, std::uint64_t size);

// Verifies the upload by reading it back and comparing digests. If the conflict check found no file, both
// create one exclusively.
Result<void, AppError> execute_job_upload(JobRun& run, std::optional<NoStatus> found_nothing);
Result<void, AppError> execute_job_download(JobRun& run, bool found_nothing);

} // namespace velith::sftp
