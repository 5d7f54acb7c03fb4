#pragma once

#include "sftp/transfer/job_run.h"

// What velith itself has left half or empty never passes for a complete file. velith fills an empty file only
// where one of its own transfers can have left it.
//
// So a new file of which nothing has arrived is removed, and the next run goes on behind any other half. Once
// velith has ended, nobody knows its halves any more: then is_half() of the conflict check finds them, and
// the NewFilesNote tells whether an empty file can be one.
namespace velith::sftp {

enum class Compare { ends, all };

// Whether these are still the first bytes of the source. To compare only the ends of the half is quick, and
// files that are changed in place mostly note it at their beginning.
bool has_half(JobRun& run, const Half& half, Compare compare = Compare::ends);

// Nobody goes on with what an earlier run has left. If that lies beside an old file, it is removed.
void drop_half(JobRun& run);

} // namespace velith::sftp
