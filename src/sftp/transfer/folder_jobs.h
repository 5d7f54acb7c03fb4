#pragma once

#include "sftp/transfer/folder_walk.h"
#include "sftp/transfer/job_run.h"

// Turns what is in a folder into jobs. What can't be transferred is left out and named. The rest arrives.
//
// Only a folder that can't be read or made itself is refused as a whole, and one of a server that makes up
// names which lead out of it, or entries without end.
namespace velith::sftp {

struct TransferRequest {
    std::string session_id;
    std::string local_path;
    std::string remote_path;
    std::optional<std::string> parent_batch_id;
    std::optional<ConflictPolicy> conflict_policy;
    Unsendable unsendable = Unsendable::refuse_folder; // for the upload of a folder
};

TransferJob new_job(SftpTransferDirection direction, TransferRequest request,
                    std::optional<std::uint64_t> size);

// Makes the tree's folders at the destination. One that can't be made counts as unread from then on, with all
// that is in it. Fails without the top folder, and if a name leads out of it.
Result<void, AppError> make_folders(SftpClient& sftp, SftpTransferDirection direction,
                                    const TransferRequest& request, FolderTree& tree);

// One for each file. What is unread gets a job too, which has failed already. Trying that again reads it
// anew.
std::vector<TransferJob> jobs_for(SftpTransferDirection direction, const TransferRequest& request,
                                  FolderTree tree);

// Runs a job that was made for something unread and is a folder: adds the jobs for what is in it.
Result<void, AppError> queue_folder(JobRun& run);

} // namespace velith::sftp
