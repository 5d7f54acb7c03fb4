#pragma once

#include "sftp/transfer/folder_walk.h"
#include "sftp/transfer/job_run.h"

// Turns what is in a folder into jobs. What can't be transferred is left out and named. The rest arrives.
//
// Only a folder that can't be read or made itself is refused as a whole, and one of a server that makes up
// names which lead out of it, or entries without end.
namespace velith::sftp {

// Reads the folder and makes its folders at the destination. One that can't be made counts as unread from
// then on, with all that is in it. Fails without the top folder, if a name leads out of it, and as soon as
// `is_wanted` does.
Result<FolderTree, AppError> copy_folders(SftpClient& sftp, const TransferJob& folder, bool leaves_out,
                                          const std::function<Result<void, AppError>()>& is_wanted,
                                          const FolderReport& report);

// One for each file. What is unread gets a job too, which has failed already. Trying that again reads it
// anew.
std::vector<TransferJob> jobs_for(const TransferJob& folder, const FolderTree& tree);

// Runs a job that was made for something unread and is a folder: adds the jobs for what is in it.
Result<void, AppError> queue_folder(JobRun& run);

} // namespace velith::sftp
