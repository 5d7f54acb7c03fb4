#pragma once

#include "sftp/transfer/job_run.h"

namespace velith::sftp {

// Looks at the job's source and destination, and applies its conflict policy. Gives what is at the
// destination, or an ending if nothing is to be copied. With the policy "rename", this finds a free name and
// makes it the job's destination.
Result<Found, Ending> conflict_preflight(JobRun& run);

} // namespace velith::sftp
