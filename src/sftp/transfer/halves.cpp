#include "sftp/transfer/halves.h"

#include "sftp/transfer/copying.h"

#include <algorithm>
#include <fcntl.h>

namespace velith::sftp {

namespace {

bool has_equal_piece(JobRun& run, const std::string& local_path, const std::string& remote_path,
                     std::uint64_t start, std::size_t length) {
    const auto here = open_local(local_path, O_RDONLY);
    auto there = run.open_to_read(remote_path);
    if (!here || !there || ::lseek(here->get(), static_cast<off_t>(start), SEEK_SET) < 0)
        return false;
    there->expect_size(start + length);
    there->start_at(start);
    Bytes ours(length), theirs(length);
    return read_local(*here, ours) == length && there->read(theirs, run.stalled) == length && ours == theirs;
}

} // namespace

bool has_half(JobRun& run, const Half& half) {
    const auto length = std::min<std::uint64_t>(half.size, 32 * 1024);
    const bool is_upload = run.job.direction == SftpTransferDirection::Upload;
    const auto& here = is_upload ? run.job.localPath : half.written_path;
    const auto& there = is_upload ? half.written_path : run.job.remotePath;
    return length > 0 && has_equal_piece(run, here, there, 0, length) &&
           has_equal_piece(run, here, there, half.size - length, length);
}

void drop_half(JobRun& run) {
    const auto half = run.half();
    const auto destination = destination_of(run.job);
    if (half && half->written_path != destination.path)
        destination.is_remote ? (void)run.sftp->remove(half->written_path, run.stalled)
                              : (void)::unlink(half->written_path.c_str());
    run.forget_half();
}

} // namespace velith::sftp
