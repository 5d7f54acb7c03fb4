#include "sftp/transfer/halves.h"

#include "sftp/transfer/copying.h"

#include <algorithm>
#include <fcntl.h>

namespace velith::sftp {

namespace {

bool has_equal_piece(JobRun& run, const std::string& local_path, const std::string& remote_path,
                     std::uint64_t start, std::uint64_t length) {
    const auto here = open_local(local_path, O_RDONLY);
    auto there = run.open_to_read(remote_path);
    if (!here || !there || ::lseek(here->get(), static_cast<off_t>(start), SEEK_SET) < 0)
        return false;
    there->expect_size(start + length);
    there->start_at(start);
    for (Bytes ours, theirs;;) {
        ours.resize(std::min<std::uint64_t>(length, buffer_size));
        theirs.resize(ours.size());
        if (read_local(*here, ours) != ours.size() || there->read(theirs, run.stalled) != theirs.size() ||
            ours != theirs)
            return false;
        run.activity.touch();
        length -= ours.size();
        if (length == 0 || !go_on(run))
            return length == 0;
    }
}

} // namespace

bool has_half(JobRun& run, const Half& half, Compare compare) {
    const auto length = std::min<std::uint64_t>(half.size, 32 * 1024);
    const bool is_upload = run.job.direction == SftpTransferDirection::Upload;
    const auto& here = is_upload ? run.job.localPath : half.written_path;
    const auto& there = is_upload ? half.written_path : run.job.remotePath;
    return length > 0 && has_equal_piece(run, here, there, 0, length) &&
           has_equal_piece(run, here, there, half.size - length, length) &&
           (compare == Compare::ends || has_equal_piece(run, here, there, 0, half.size));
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
