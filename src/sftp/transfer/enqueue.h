#pragma once

#include "sftp/transfer/folder_jobs.h"
#include "sftp/transfer/queue.h"

// Turns what the user chose into jobs in the queue. A failure queues nothing; folders that were made stay.
namespace velith::sftp {

// These return the job's id. If the source can't be read, the job fails later. It may be a folder only for a
// job that belongs to a folder's transfer, and was made for something unread in it.
Result<std::string, AppError> enqueue_upload(TransferQueue& queue, const TransferRequest& request);
Result<std::string, AppError> enqueue_download(TransferQueue& queue, const TransferRequest& request);

// What is in the source folder lands directly in the destination folder. These return when the whole source
// folder has been read and its files are in the queue.
Result<TransferBatch, AppError> enqueue_directory_upload(TransferQueue& queue, const TransferRequest& request,
                                                         const FolderReport& report = {});
Result<TransferBatch, AppError> enqueue_directory_download(TransferQueue& queue,
                                                           const TransferRequest& request,
                                                           const FolderReport& report = {});

} // namespace velith::sftp
