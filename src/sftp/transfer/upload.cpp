#include "sftp/transfer/upload.h"

#include "sftp/files/overwrite.h"
#include "sftp/paths/paths.h"
#include "sftp/transfer/copying.h"
#include "sftp/transfer/halves.h"
#include "sftp/transfer/sha256.h"

#include <algorithm>
#include <ctime>
#include <fcntl.h>

namespace velith::sftp {

namespace {

constexpr std::string_view in_upload = "execute_job_upload";

// Whether a file that ended before its size was changed while it was read. What came of it is then neither
// its old content nor its new one. Files of the system may name any size.
bool was_cut(const Descriptor& file, std::uint64_t end) {
    struct stat now;
    char next;
    return ::fstat(file.get(), &now) == 0 &&
           (static_cast<std::uint64_t>(now.st_size) < end || ::read(file.get(), &next, 1) > 0);
}

// Makes a new file beside the old one, with the same owner and for the same accounts. Nothing where that
// can't be: then the old file itself is written.
std::optional<RemoteFile> create_beside(JobRun& run) {
    const auto old = run.sftp->stat(run.job.remotePath, run.stalled);
    if (!old || !old->permissions || !(*old->permissions & S_IWUSR))
        return std::nullopt;
    const auto path = remote_temp_path(run.job.remotePath);
    auto file = run.open_remote(path, OpenMode::create_new, {.permissions = *old->permissions & ACCESSPERMS});
    if (file && (!old->owner || file->set_stat({.owner = old->owner}))) {
        run.written_path = path;
        return std::move(*file);
    }
    if (file) // some servers don't remove an open file, and others make it only now
        (void)file->close(run.stalled);
    if (file || !file.error().is_refusal()) // a server that is only slow still makes the file
        (void)run.sftp->remove(path, run.stalled);
    return std::nullopt;
}

// Opens the file that the upload writes, to go on behind its first `half` bytes. If `half` is 0, the file is
// emptied.
Result<RemoteFile, AppError> create_upload_target(JobRun& run, std::optional<NoStatus> found_nothing,
                                                  std::uint64_t half) {
    const auto& path = run.job.remotePath;
    const auto found = found_nothing ? Found(Fail(*found_nothing)) : run.remote_status(path, Links::keep);
    if (found && found->kind == FileStatus::Kind::link)
        return Fail(upload_through_link(path));
    if (found && found->kind == FileStatus::Kind::special)
        return Fail(not_a_regular_file(path));
    TRY(go_on(run)); // after this the old file is changed
    if (found && half == 0 && !run.writes_beside() && !run.owns_destination && !run.must_write_old) {
        // A full disk has room for the new file only where the old one isn't shorter.
        const bool is_small = run.source.size <= buffer_size;
        if (!is_small || run.source.size > found->size)
            if (auto beside = create_beside(run))
                return std::move(*beside);
        // A small file is whole by the time that one beside it would have been made. So it is finished even
        // when somebody cancels: otherwise neither the old nor the new one would be there.
        if (is_small)
            run.cancel = {};
    }
    const auto mode = half > 0 ? OpenMode::create_or_keep : OpenMode::create_or_truncate;
    auto file = found || run.writes_beside()
                    ? run.open_remote(run.written_path, mode)
                    : run.open_remote(path, OpenMode::create_new, {.permissions = run.new_permissions});
    if (!found && !file && file.error().is_refusal() && !run.found_nothing_before)
        run.found_nothing_before = remote_status(*run.sftp, path, Links::keep, run.stalled).has_value();
    // A server whose answer comes too late has made or emptied the file all the same, so what is there is
    // this job's. If it is unknown what was there before, the file may be somebody else's.
    const bool was_answered = found || !found.error().unanswered;
    if (!run.writes_beside() && (file || (was_answered && !file.error().is_refusal()))) {
        run.set_owns_destination(true);
        if (!file) // the connection may be lost, and the next session's job is another one
            run.note_half(half);
    }
    if (file)
        file->start_at(half);
    return step(std::move(file), in_upload, "Failed to create remote file");
}

// Nothing for a save of another program: that gets the server's present time, whatever this computer's clock
// says.
std::optional<Attributes> date_of_upload(const JobRun& run) {
    if (!run.source.modified || run.is_save)
        return std::nullopt;
    const auto seconds = [](std::int64_t time) {
        return static_cast<std::uint32_t>(std::clamp<std::int64_t>(time, 0, UINT32_MAX));
    };
    return Attributes{.times = {{seconds(std::time(nullptr)), seconds(*run.source.modified)}}};
}

void remove_uploaded(JobRun& run) {
    if (!run.sftp->remove(run.written_path, run.stalled))
        return;
    run.forget_half();
    if (!run.writes_beside())
        run.set_owns_destination(false);
}

// Leaves what has arrived to the next try. Beside an old file nobody would see it, and it may be what has
// filled the disk, so there it stays only where the server doesn't answer any more.
void leave_half(JobRun& run, std::uint64_t size) {
    run.note_half(size);
    if (run.writes_beside())
        remove_uploaded(run);
}

// The server may have made the new file for fewer accounts. This changes the open file, not the one that has
// its name by now: whoever may write to the folder could have led the change to another file with a link.
void take_permissions_of_old(const JobRun& run, RemoteFile& file) {
    const auto old = run.sftp->stat(run.job.remotePath, run.stalled);
    if (old && old->permissions)
        (void)file.set_stat({.permissions = *old->permissions & ACCESSPERMS}, run.stalled);
}

Result<void, AppError> replace_old(JobRun& run) {
    TRY(check_old(run));
    return put_in_place(*run.sftp, run.written_path, run.job.remotePath);
}

// There was a file before, and somebody can have saved it just after this upload. That isn't to be lost.
AppError changed_meanwhile(JobRun& run) {
    run.set_owns_destination(false);
    return failed_step(in_upload, "Failed to check the copy",
                       "the server's file is not what was sent. Somebody may have changed it meanwhile");
}

Result<bool, AppError> write_old(JobRun& run, std::uint64_t size);

// Sends the source without its first `half` bytes, which the server's file has already. True when the
// server's file then equals the source.
Result<bool, AppError> upload(JobRun& run, std::optional<NoStatus> found_nothing, std::uint64_t half) {
    BufferPool pool(buffer_size, kept_buffers);
    const auto source = TRY(logged(open_local(run.job, O_RDONLY), in_upload, "Failed to open local file"));
    Sha256 digest;
    std::uint64_t transferred = 0;
    const auto read_next = [&](Bytes& buffer) {
        auto size = read_local(source, buffer);
        if (size == 0 && transferred < run.source.size && was_cut(source, transferred))
            size = Fail(IoError::other("The file was changed while it was sent. Try again"));
        return logged(std::move(size), in_upload, "Failed to read local file");
    };
    // The beginning is read first: the server may have this very file, as where its folder is mounted here,
    // and opening the target would empty it.
    auto beginning = pool.get_buffer();
    std::optional beginning_size = TRY(read_next(beginning));
    auto target = TRY(create_upload_target(run, found_nothing, half));
    if (run.writes_beside())
        run.note_half(0); // so that the next run can remove the file if this one can't
    else if (!run.must_write_old)
        run.forget_half();
    run.report_kept(half);

    const auto read = [&](Bytes& buffer) -> Result<std::size_t, IoError> {
        if (!beginning_size)
            return read_next(buffer);
        buffer.swap(beginning);
        return *std::exchange(beginning_size, std::nullopt);
    };
    const auto write = [&](ByteView bytes) -> Result<void, IoError> {
        const auto is_there = std::min<std::uint64_t>(bytes.size(), half - std::min(half, transferred));
        TRY(logged(target.write_all(bytes.subspan(is_there), run.stalled), in_upload, "Write failed"));
        digest.add(bytes);
        transferred += bytes.size();
        if (transferred > half)
            run.report_progress(transferred);
        return {};
    };
    if (const auto copied = copy(run, pool, read, write); !copied) {
        if (wants_removal(run)) {
            remove_uploaded(run);
            return Fail(cancellation("Transfer cancelled"));
        }
        leave_half(run, target.confirmed());
        return Fail(copied.error());
    }
    // Opening the file to read it back and closing it are requested before the answers to earlier requests
    // have come: so a small file takes three round trips, not five.
    auto opened = run.sftp->begin_open_to_read(run.written_path);
    if (const auto flushed = logged(target.flush(run.stalled), in_upload, "Failed to flush"); !flushed) {
        leave_half(run, target.confirmed());
        return Fail(flushed.error());
    }
    if (run.writes_beside())
        take_permissions_of_old(run, target);
    const auto date = date_of_upload(run);
    auto dating = date ? target.begin_set_stat(*date) : Pending<void>();
    auto closing = target.begin_close();

    auto early = opened(run.stalled);
    // Some servers let nobody read a file that is still being written, or don't even show it before its end.
    const bool is_too_early = !early && early.error().is_refusal() && closing(run.stalled);
    auto written = is_too_early ? run.open_remote(run.written_path, OpenMode::read) : std::move(early);
    if (written)
        note_read_back(run, *written);
    const auto hash = compute_remote_hash(run, std::move(written), transferred, pool);
    if (!hash) {
        leave_half(run, transferred);
        return Fail(hash.error());
    }
    if (*hash != digest.finish())
        return false;
    run.digest = *hash;
    if (const auto dated = dating ? dating(run.stalled) : Answer<void>(); !dated)
        warn_of_lost_date(in_upload, dated.error().text);
    // A server that writes to a network drive reads back from its own memory, and may learn only now that the
    // drive is full. If it doesn't answer at all, the copy still counts, since it was checked.
    if (const auto closed = closing(run.stalled); !closed && closed.error().is_refusal()) {
        if (run.writes_beside())
            remove_uploaded(run);
        TRY(logged(closed, in_upload, "Failed to flush"));
    }
    if (run.writes_beside())
        if (const auto replaced = replace_old(run); !replaced) {
            if (stays_in_place(replaced.error()) && TRY(write_old(run, transferred)))
                return true;
            leave_half(run, transferred);
            return Fail(replaced.error());
        }
    run.forget_half();
    run.set_owns_destination(false);
    log::info("[SFTP Queue] Upload job {} completed ({} bytes)", run.job.jobId, transferred);
    return true;
}

// Sends all again, into the old file itself. The new one of `size` bytes stays beside it until that is done,
// and the next run can go on with it. False if the server doesn't let the user write the old file.
Result<bool, AppError> write_old(JobRun& run, std::uint64_t size) {
    run.note_half(size); // now, since a run that stalls can't note it any more
    const auto whole = std::exchange(run.written_path, run.job.remotePath);
    run.must_write_old = true;
    run.cancel = {}; // otherwise neither the old file nor the new one would be there
    auto written = upload(run, {}, 0);
    const bool is_untouched = !written && !run.owns_destination;
    if (written == false)
        written = Fail(changed_meanwhile(run));
    run.written_path = whole;
    run.must_write_old = false;
    if (written) {
        remove_uploaded(run);
        return true;
    }
    run.note_half(size);
    if (is_untouched)
        return false;
    return Fail(half_written(written.error(), whole));
}

} // namespace

Result<void, AppError> execute_job_upload(JobRun& run, std::optional<NoStatus> found_nothing) {
    run.written_path = run.job.remotePath;
    const auto half = run.half();
    const bool goes_on = half && has_half(run, *half);
    if (goes_on)
        run.written_path = half->written_path;
    else if (half && half->written_path != run.job.remotePath)
        (void)run.sftp->remove(half->written_path, run.stalled);
    if (TRY(upload(run, found_nothing, goes_on ? half->size : 0)))
        return {};
    // If the upload went on behind a part that an earlier run had sent, that part may have been changed since
    // or be another file's, so all is sent again.
    if (goes_on && TRY(upload(run, {}, 0)))
        return {};
    if (found_nothing || run.writes_beside()) {
        remove_uploaded(run);
        return Fail(IoError::other("Hash mismatch after upload"));
    }
    return Fail(changed_meanwhile(run));
}

} // namespace velith::sftp
