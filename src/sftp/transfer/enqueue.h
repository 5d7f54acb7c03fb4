#pragma once

#include "sftp/transfer/folder_jobs.h"
#include "sftp/transfer/queue.h"

// Turns what somebody has chosen into jobs in the queue. It comes as a job that has no id yet. A failure
// queues nothing; folders that were made stay.
namespace velith::sftp {

// Returns the job's id. If the source can't be read, the job fails later. It may be a folder only for a job
// that belongs to a folder's transfer, and was made for something unread in it.
Result<std::string, AppError> enqueue_file(TransferQueue& queue, TransferJob job);

// What is in the source folder lands directly in the destination folder. Returns when the whole source folder
// has been read and its files are in the queue.
Result<TransferBatch, AppError> enqueue_folder(TransferQueue& queue, TransferJob folder,
                                               bool leaves_out = true, const FolderReport& report = {});

} // namespace velith::sftp
