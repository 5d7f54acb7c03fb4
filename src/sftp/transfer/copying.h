#pragma once

#include "sftp/files/failure.h"
#include "sftp/transfer/buffer_pool.h"
#include "sftp/transfer/failures.h"
#include "sftp/transfer/job_run.h"
#include "utils/descriptor.h"

// What uploads and downloads share: how a run opens, reads and writes files, and when it stops.
namespace velith::sftp {

inline constexpr std::size_t buffer_size = 131'072;
inline constexpr std::size_t kept_buffers = 24;

using Reader = std::function<Result<std::size_t, IoError>(Bytes&)>;
using Writer = std::function<Result<void, IoError>(ByteView)>;

// Logs a failure as step() does, but returns the error unchanged.
template <class T>
Result<T, IoError> logged(Result<T, IoError> result, std::string_view where, std::string_view what) {
    if (!result)
        log::error("[SFTP] {}: {}: {}", where, what, result.error().text);
    return result;
}

template <class T>
Result<T, IoError> logged(const Answer<T>& answer, std::string_view where, std::string_view what) {
    return logged(reworded(answer, as_io_error), where, what);
}

// A run that was given up as stalled may wake much later, and must leave the file to the job's next run.
Result<void, IoError> go_on(const JobRun& run);
bool wants_removal(const JobRun& run);

Result<void, IoError> copy(JobRun& run, BufferPool& pool, const Reader& read, const Writer& write);

// Like open(). But a pipe may have taken the place of what was looked at before, and a plain open would wait
// for ever for it.
Result<Descriptor, IoError> open_local(const std::string& path, int flags, std::uint32_t permissions = 0);
Result<std::size_t, IoError> read_local(const Descriptor& file, Bytes& buffer);

Reader reader_of(RemoteFile& file, const JobRun& run, std::string_view where);

Result<std::string, AppError> compute_remote_hash(JobRun& run, Answer<RemoteFile> opened, std::uint64_t size,
                                                  BufferPool& pool);

} // namespace velith::sftp
