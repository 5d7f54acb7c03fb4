#pragma once

#include "utils/json_text.h"

#include <boost/describe/class.hpp>
#include <cstdint>
#include <string>
#include <vector>

// In the names of events, {} stands for the job's id.
namespace velith::sftp {

enum class JobStatus : std::uint8_t { Queued, Running, Paused, Completed, Failed, Cancelled, Conflict };
enum class ConflictPolicy : std::uint8_t { Overwrite, OverwriteIfNewer, Skip, Rename, Ask };
enum class SftpTransferDirection : std::uint8_t { Upload, Download };

struct TransferJob {
    std::string jobId;
    std::string sessionId;
    SftpTransferDirection direction{};
    std::string localPath;
    std::string remotePath;
    JobStatus status{};
    json::Omitted<std::uint64_t> totalBytes; // the source's size when the job was queued
    std::uint64_t transferredBytes = 0;
    json::Omitted<std::uint64_t> keptBytes;    // those of them that an earlier run had transferred
    json::Omitted<std::uint64_t> checkedBytes; // of an upload that is being read back
    json::Omitted<std::string> errorMessage;
    json::Omitted<ConflictPolicy> conflictPolicy;
    json::Omitted<std::string> parentBatchId;
    json::Omitted<std::string> currentFile;
};
BOOST_DESCRIBE_STRUCT(TransferJob, (),
                      (jobId, sessionId, direction, localPath, remotePath, status, totalBytes,
                       transferredBytes, keptBytes, checkedBytes, errorMessage, conflictPolicy, parentBatchId,
                       currentFile))

// What a folder's transfer leaves out: links, and what is neither a file nor a folder.
struct LeftOut {
    std::uint64_t links = 0;
    std::uint64_t others = 0;       // pipes, sockets and devices
    std::vector<std::string> names; // a few of them, as paths below the folder
};
BOOST_DESCRIBE_STRUCT(LeftOut, (), (links, others, names))

// The jobs of one folder.
struct TransferBatch {
    std::string batchId;
    std::string sessionId;
    SftpTransferDirection direction{};
    std::string displayName;
    std::string localRootPath;
    std::string remoteRootPath;
    std::uint64_t totalFiles = 0;
    std::uint64_t totalDirectories = 0;
    std::uint64_t totalBytes = 0;
    std::int64_t createdAt = 0; // in milliseconds
    json::Omitted<LeftOut> leftOut;
};
BOOST_DESCRIBE_STRUCT(TransferBatch, (),
                      (batchId, sessionId, direction, displayName, localRootPath, remoteRootPath, totalFiles,
                       totalDirectories, totalBytes, createdAt, leftOut))

// "sftp-folder-read": how many files of a folder were found so far, before it is in the queue.
struct FolderReadPayload {
    std::string sessionId;
    std::string localPath;
    std::string remotePath;
    std::uint64_t files = 0;
};
BOOST_DESCRIBE_STRUCT(FolderReadPayload, (), (sessionId, localPath, remotePath, files))

// "sftp-job-progress-{}"
struct JobProgressPayload {
    std::uint64_t transferredBytes = 0;
    json::Omitted<std::uint64_t> totalBytes;
    json::Omitted<std::uint64_t> checkedBytes; // this and the next as in TransferJob
    json::Omitted<std::uint64_t> keptBytes;
};
BOOST_DESCRIBE_STRUCT(JobProgressPayload, (), (transferredBytes, totalBytes, checkedBytes, keptBytes))

// "sftp-job-status-{}"
struct JobStatusPayload {
    JobStatus status{};
    json::Omitted<std::string> errorMessage;
};
BOOST_DESCRIBE_STRUCT(JobStatusPayload, (), (status, errorMessage))

struct ConflictFileInfo {
    std::string name;
    std::string path;
    std::uint64_t size = 0;
    json::Omitted<std::int64_t> modified; // in seconds
};
BOOST_DESCRIBE_STRUCT(ConflictFileInfo, (), (name, path, size, modified))

// "sftp-job-conflict-{}"
struct JobConflictPayload {
    std::string jobId;
    ConflictFileInfo source;
    ConflictFileInfo target;
    json::Omitted<std::string> parentBatchId;
    json::Omitted<bool> hasChangedAgain; // since somebody has agreed to overwrite it
};
BOOST_DESCRIBE_STRUCT(JobConflictPayload, (), (jobId, source, target, parentBatchId, hasChangedAgain))

} // namespace velith::sftp

template <>
inline constexpr auto velith::json::words<velith::sftp::JobStatus> = [] {
    using enum velith::sftp::JobStatus;
    return std::to_array<velith::json::Word<velith::sftp::JobStatus>>({{Queued, "queued"},
                                                                       {Running, "running"},
                                                                       {Paused, "paused"},
                                                                       {Completed, "completed"},
                                                                       {Failed, "failed"},
                                                                       {Cancelled, "cancelled"},
                                                                       {Conflict, "conflict"}});
}();

template <>
inline constexpr auto velith::json::words<velith::sftp::ConflictPolicy> = [] {
    using enum velith::sftp::ConflictPolicy;
    return std::to_array<velith::json::Word<velith::sftp::ConflictPolicy>>(
        {{Overwrite, "overwrite"},
         {OverwriteIfNewer, "overwriteIfNewer"},
         {Skip, "skip"},
         {Rename, "rename"},
         {Ask, "ask"}});
}();

template <>
inline constexpr auto velith::json::words<velith::sftp::SftpTransferDirection> =
    std::to_array<velith::json::Word<velith::sftp::SftpTransferDirection>>(
        {{velith::sftp::SftpTransferDirection::Upload, "upload"},
         {velith::sftp::SftpTransferDirection::Download, "download"}});
