#include "sftp/transfer/download.h"

#include "local_fs/paths.h"
#include "sftp/paths/paths.h"
#include "sftp/transfer/copying.h"
#include "sftp/transfer/download_safety.h"
#include "sftp/transfer/halves.h"
#include "utils/files.h"
#include "utils/free_space.h"

#include <fcntl.h>

namespace velith::sftp {

namespace {

constexpr std::string_view in_download = "execute_job_download";

const IoError endless =
    IoError::other("The file goes on far beyond its size on the server, and would fill the disk");

// The same as create_beside, on this computer.
Descriptor create_local_beside(JobRun& run) {
    const auto old = local_fs::own_status(run.job.localPath);
    if (!old || !(old->st_mode & S_IWUSR) || old->st_nlink > 1)
        return {};
    auto beside = run.job;
    beside.localPath = remote_temp_path(run.job.localPath);
    auto file = open_local(beside, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW, S_IRUSR | S_IWUSR);
    if (!file)
        return {};
    if (::fchown(file->get(), old->st_uid, old->st_gid) < 0 ||
        ::fchmod(file->get(), old->st_mode & ACCESSPERMS) < 0) {
        ::unlink(beside.localPath.c_str());
        return {};
    }
    run.written_path = beside.localPath;
    return std::move(*file);
}

Result<Descriptor, AppError> create_download_target(JobRun& run, bool found_nothing) {
    const auto& path = run.job.localPath;
    // Somebody may have made a file while the server opened the source, and nobody was asked about that one.
    const bool must_be_new = found_nothing && !run.owns_destination;
    const auto found = local_status(path, Links::keep);
    if (found && found->kind == FileStatus::Kind::link)
        return Fail(download_through_link(path));
    // An odd server may serve as much as it likes to say, and would fill the disk.
    const auto room = free_space(std::filesystem::path(path).parent_path());
    const auto size = run.job.totalBytes.value_or(0);
    if (room && size > *room + (found ? found->size : 0))
        return Fail(IoError{ENOSPC, "The file is larger than the free space on the disk"});
    TRY(go_on(run)); // after this the old file is changed
    if (found && !must_be_new && !run.owns_destination && (!room || size <= *room))
        if (auto beside = create_local_beside(run))
            return beside;
    const int flags = O_WRONLY | O_CREAT | O_NOFOLLOW | (must_be_new ? O_EXCL : O_TRUNC);
    auto opened = open_local(run.job, flags, run.new_permissions);
    run.found_nothing_before = must_be_new && !opened && opened.error().code == EEXIST;
    auto file = TRY(logged(std::move(opened), in_download, "Failed to create local file"));
    run.set_owns_destination(true);
    return file;
}

// A file may grow while it is copied, and those of /proc name no size at all. But an odd server can serve one
// that never ends: what lies beyond the size takes at most half of the room on the disk.
Result<void, IoError> leave_room(const JobRun& run, std::uint64_t transferred) {
    const auto size = run.job.totalBytes.value_or(0);
    if (transferred <= size)
        return {};
    const auto free = free_space(run.job.localPath);
    return free && transferred - size > *free ? Fail(endless) : Result<void, IoError>();
}

} // namespace

Result<void, AppError> execute_job_download(JobRun& run, bool found_nothing) {
    BufferPool pool(buffer_size, kept_buffers);
    run.written_path = run.job.localPath;
    const auto half = run.half();
    auto target = half ? open_local_half(run, *half) : Descriptor();
    if (target && run.asked_ahead) // this may have the file's first bytes, which are there already
        std::exchange(run.asked_ahead, nullptr)->drop();
    auto source = TRY(open_source(run, in_download));
    source.require_whole();
    std::uint64_t transferred = 0;
    if (target) {
        run.written_path = half->written_path;
        transferred = half->size;
        source.start_at(transferred);
        if (!run.writes_beside())
            run.set_owns_destination(true);
    } else {
        if (half && half->written_path != run.job.localPath)
            ::unlink(half->written_path.c_str());
        // As for an upload, the file may be its own target.
        if (!found_nothing)
            TRY(logged(source.fetch_start(run.stalled), in_download, "Failed to read remote file"));
        target = TRY(create_download_target(run, found_nothing));
    }
    run.report_kept(transferred);
    run.forget_half();

    bool is_disk_at_fault = false;
    const auto write = [&](ByteView bytes) -> Result<void, IoError> {
        const auto written = write_all(target.get(), as_text(bytes));
        is_disk_at_fault = !written;
        TRY(logged(written, in_download, "Write failed"));
        run.report_progress(transferred += bytes.size());
        return leave_room(run, transferred);
    };
    if (const auto copied = copy(run, pool, reader_of(source, run, in_download), write); !copied) {
        const bool is_cancelled = wants_removal(run);
        const bool is_endless = copied.error() == endless && !run.stalled.stop_requested();
        // Beside an old file nobody would see the half, and it may be what has filled the disk.
        const bool is_hidden = run.writes_beside() && (is_disk_at_fault || run.stalled.stop_requested());
        if (!is_cancelled && !is_endless && !is_hidden) {
            // What stays must not pass for a newer file than its source.
            if (run.source.modified)
                (void)set_modified(target.get(), *run.source.modified - 1);
            run.note_half(transferred);
            return Fail(copied.error());
        }
        if (::unlink(run.written_path.c_str()) == 0 && !run.writes_beside())
            run.set_owns_destination(false);
        return Fail(is_cancelled ? cancellation("Transfer cancelled") : copied.error());
    }
    if (run.source.modified)
        if (const auto dated = set_modified(target.get(), *run.source.modified); !dated)
            warn_of_lost_date(in_download, dated.error().text);
    auto finished = logged(close_written(std::move(target)), in_download, "Failed to flush");
    if (run.writes_beside()) {
        if (finished)
            finished = check_old(run);
        if (finished && ::rename(run.written_path.c_str(), run.job.localPath.c_str()) < 0)
            finished = logged(Result<void, IoError>(Fail(IoError::last())), in_download,
                              "Failed to replace the old file");
        if (!finished)
            ::unlink(run.written_path.c_str());
    }
    TRY(finished);
    run.set_owns_destination(false);
    log::info("[SFTP Queue] Download job {} completed ({} bytes)", run.job.jobId, transferred);
    return {};
}

} // namespace velith::sftp
