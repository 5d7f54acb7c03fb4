#include "sftp/transfer/halves.h"

#include "sftp/transfer/copying.h"
#include "sftp/transfer/sha256.h"

#include <algorithm>
#include <cstring>
#include <fcntl.h>

namespace velith::sftp {

namespace {

// Of each piece by which a half is recognised.
constexpr std::uint64_t longest_compared = 32 * 1024;

constexpr std::string_view in_comparison = "has_equal_ends";

bool has_equal_piece(JobRun& run, const Descriptor& here, const std::string& remote_path, std::uint64_t start,
                     std::size_t length) {
    auto there = run.open_to_read(remote_path);
    if (!there || ::lseek(here.get(), static_cast<off_t>(start), SEEK_SET) < 0)
        return false;
    there->expect_size(start + length);
    there->start_at(start);
    Bytes ours(length), theirs(length);
    return read_local(here, ours) == length && there->read(theirs, run.stalled) == length && ours == theirs;
}

} // namespace

Result<bool, AppError> has_equal_ends(JobRun& run) {
    const auto local =
        TRY(logged(open_local(run.job.localPath, O_RDONLY), in_comparison, "Failed to open local file"));
    auto remote = TRY(open_source(run, in_comparison));
    note_read_back(run, remote);
    const auto read_remote = reader_of(remote, run, in_comparison);
    Bytes theirs(buffer_size), ours;
    Sha256 digest;
    for (std::uint64_t compared = 0;;) {
        TRY(go_on(run));
        const auto size = TRY(read_remote(theirs));
        ours.resize(std::max(size, 1uz));
        // A regular file gives less than it is asked for only at its end.
        if (TRY(logged(read_local(local, ours), in_comparison, "Failed to read local file")) != size ||
            std::memcmp(ours.data(), theirs.data(), size) != 0)
            return false;
        if (size == 0) {
            run.digest = digest.finish();
            return true;
        }
        if (run.is_save)
            digest.add(ByteView(theirs).first(size));
        run.activity.touch();
        run.report_progress(compared += size);
    }
}

Result<bool, AppError> holds_half(JobRun& run, std::uint64_t size) {
    constexpr std::uint64_t block = 4096;
    const auto& path = run.job.remotePath;
    if (!run.has_left_half() && (size == 0 || size % block != 0))
        return false;
    const auto local = open_local(run.job.localPath, O_RDONLY);
    const auto length = std::min(size, longest_compared);
    if (size == 0 || (local && has_equal_piece(run, *local, path, 0, length) &&
                      has_equal_piece(run, *local, path, size - length, length)))
        return true;
    // Without an answer to this either, the connection is lost, and nothing tells what is there.
    const auto answer = run.sftp->lstat(path, run.stalled);
    if (!answer && !answer.error().is_refusal())
        TRY(step(answer, in_comparison, "Failed to open remote file"));
    return false;
}

bool has_half(JobRun& run, const Half& half) {
    const auto size = half.size;
    if (size == 0)
        return false;
    const auto found = remote_status(*run.sftp, half.written_path, Links::keep, run.stalled);
    if (!found || found->kind != FileStatus::Kind::regular || found->size < size)
        return false;
    const auto source = open_local(run.job.localPath, O_RDONLY);
    const auto length = std::min(size, longest_compared);
    return source && has_equal_piece(run, *source, half.written_path, size - length, length);
}

void drop_half(JobRun& run) {
    const auto half = run.half();
    const auto destination = destination_of(run.job);
    if (half && half->written_path != destination.path)
        destination.is_remote ? (void)run.sftp->remove(half->written_path, run.stalled)
                              : (void)::unlink(half->written_path.c_str());
    run.forget_half();
}

Descriptor open_local_half(JobRun& run, const Half& half) {
    const auto size = half.size;
    const auto found = remote_status(*run.sftp, run.job.remotePath, Links::follow, run.stalled);
    if (size == 0 || !found || found->kind != FileStatus::Kind::regular || found->size < size)
        return {};
    auto file = open_local(half.written_path, O_RDWR | O_NOFOLLOW);
    struct stat now;
    if (!file || ::fstat(file->get(), &now) < 0 || !S_ISREG(now.st_mode) ||
        static_cast<std::uint64_t>(now.st_size) != size)
        return {};
    const auto length = std::min(size, longest_compared);
    if (!has_equal_piece(run, *file, run.job.remotePath, 0, length) ||
        !has_equal_piece(run, *file, run.job.remotePath, size - length, length))
        return {};
    return std::move(*file); // it stands behind the last byte
}

} // namespace velith::sftp
