#pragma once

#include "sftp/transfer/job_run.h"

// How a run goes on with what an earlier one has left at its destination, and what it leaves to the next. The
// rule for it stands in halves.h.
namespace velith::sftp {

// What an earlier run has copied of this file. Only a guess: both files can have been changed since, or a
// download's source can be another server's.
std::optional<Half> half_of(const JobRun& run);
// Remembers for the next run how many bytes this one has copied, and where to. There may be more, up to
// `most`.
void note_half(JobRun& run, const std::string& path, std::uint64_t size, std::uint64_t most = 0);
void forget_half(JobRun& run);

// What was there before a transfer isn't removed by it.
void set_owns_destination(JobRun& run, bool owns, bool was_there = false);
bool may_remove(const JobRun& run, const std::string& path);
// The new text is going to be written into the old file itself. If that fails, a retry makes it whole,
// however new it is by then.
void begin_old_file(JobRun& run);

enum class Compare { ends, all };

// Whether these are still the first bytes of the source. To compare only the ends of the half is quick, and
// files that are changed in place mostly note it at their beginning.
bool source_begins_with(JobRun& run, const Half& half, Compare compare = Compare::ends);

// Nobody goes on with what an earlier run has left. If that lies beside an old file, it is removed.
void drop_half(JobRun& run);

// Takes over what is at the destination if it is the beginning of the source that an interrupted run has
// left, and tells whether it is. Since disk images can differ in their middle alone, all of it is compared,
// unless it is just as this queue has left it.
//
// An empty file can also be a new log that a program holds open. So the text goes into that file, not into
// another in its place, and one that the user may not write is left alone.
Result<bool, Ending> take_up_half(JobRun& run, const FileStatus& there, ConflictPolicy policy);

} // namespace velith::sftp
