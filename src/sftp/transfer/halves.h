#pragma once

#include "error/app_error.h"
#include "sftp/transfer/job_run.h"
#include "utils/descriptor.h"

// Telling by its bytes whether what stands at a destination is the source, or the beginning of it that an
// interrupted run has left.
namespace velith::sftp {

// Whether source and destination hold the same bytes. They may be one and the same file, which opening the
// destination would empty.
Result<bool, AppError> has_equal_ends(JobRun& run);

// Whether the destination, which has that size, is the beginning of the source that an interrupted job has
// left. People take away the end of a file too, such as a key from a list of keys, and that must stay. So the
// half is one that this queue knows, or it ends with a whole block of the disk. Only its ends are compared.
Result<bool, AppError> holds_half(JobRun& run, std::uint64_t size);

// Whether the server's file begins with the half's bytes of the source. Only the last of these bytes are
// compared: that is quick, and is enough to recognise most files that this upload hasn't written.
bool has_half(JobRun& run, const Half& half);

// Nobody goes on with what an earlier run has left. If that lies beside an old file, it is removed.
void drop_half(JobRun& run);

// Opens what an earlier run has left of this download, to go on behind it. Nothing if it isn't the beginning
// of the server's file. A download isn't read back, so the first bytes are compared as well as the last:
// files that are changed in place mostly note it there.
Descriptor open_local_half(JobRun& run, const Half& half);

} // namespace velith::sftp
