#pragma once

#include "sftp/transfer/job_run.h"

// What one run of a job does with that which an earlier one has left at its destination.
namespace velith::sftp {

enum class Compare { ends, all };

// Whether these are still the first bytes of the source. To compare only the ends of the half is quick, and
// files that are changed in place mostly note it at their beginning.
bool has_half(JobRun& run, const Half& half, Compare compare = Compare::ends);

// Nobody goes on with what an earlier run has left. If that lies beside an old file, it is removed.
void drop_half(JobRun& run);

// Whether the destination is the beginning of the source that an interrupted run has left. Since disk images
// can differ in their middle alone, all of it is compared, unless it is just as this queue has left it.
//
// An empty file can also be a new log that a program holds open. So the text goes into that file, not into
// another in its place, and one that the user may not write is left alone.
Result<bool, Ending> is_half(JobRun& run, const FileStatus& there, ConflictPolicy policy);

} // namespace velith::sftp
