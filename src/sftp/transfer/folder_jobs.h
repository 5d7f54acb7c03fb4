#pragma once

#include "sftp/transfer/folder_walk.h"
#include "sftp/transfer/job_run.h"

// Turns what is in a folder into jobs.
namespace velith::sftp {

struct TransferRequest {
    std::string session_id;
    std::string local_path;
    std::string remote_path;
    std::optional<std::string> parent_batch_id;
    std::optional<ConflictPolicy> conflict_policy;
    Unsendable unsendable = Unsendable::refuse_folder; // for the upload of a folder
    std::optional<std::string> replaces = {};          // as in TransferJob
};

TransferJob new_job(SftpTransferDirection direction, TransferRequest request,
                    std::optional<std::uint64_t> size);

// These make the folders at the destination and return a job for each file. What couldn't be read gets a job
// too, which has failed already. Trying that again reads it anew.
Result<std::vector<TransferJob>, AppError> prepare_upload(SftpClient& sftp, const TransferRequest& request,
                                                          FolderTree tree);
Result<std::vector<TransferJob>, AppError> prepare_download(const TransferRequest& request, FolderTree tree);

// Runs a job that was made for something unread and is a folder: adds the jobs for what is in it.
Result<void, AppError> queue_folder(JobRun& run);

} // namespace velith::sftp
