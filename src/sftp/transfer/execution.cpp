#include "sftp/transfer/execution.h"

#include "local_fs/paths.h"
#include "sftp/files/failure.h"
#include "sftp/files/overwrite.h"
#include "sftp/paths/paths.h"
#include "sftp/transfer/buffer_pool.h"
#include "sftp/transfer/download_safety.h"
#include "sftp/transfer/failures.h"
#include "sftp/transfer/sha256.h"
#include "utils/descriptor.h"
#include "utils/files.h"
#include "utils/free_space.h"
#include "utils/log.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <sys/stat.h>

namespace velith::sftp {

namespace {

constexpr std::size_t buffer_size = 131'072;
constexpr std::size_t kept_buffers = 24;
// Of each piece by which a half is recognised.
constexpr std::uint64_t longest_compared = 32 * 1024;
// Reading a copy back is reported each time that this much more was read, or a hundredth of the file.
constexpr std::uint64_t least_check_reported = 1'048'576;

constexpr std::string_view in_upload = "execute_job_upload";
constexpr std::string_view in_download = "execute_job_download";
constexpr std::string_view in_comparison = "has_equal_ends";
constexpr std::string_view in_hash = "compute_remote_hash";

const IoError endless =
    IoError::other("The file goes on far beyond its size on the server, and would fill the disk");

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
Result<void, IoError> go_on(const JobRun& run) {
    if (run.cancel.stop_requested() || run.stalled.stop_requested())
        return Fail(cancellation("Transfer cancelled"));
    return {};
}

bool wants_removal(const JobRun& run) {
    return run.cancel.stop_requested() && !run.stalled.stop_requested();
}

Result<void, IoError> copy(JobRun& run, BufferPool& pool, const Reader& read, const Writer& write) {
    for (;;) {
        TRY(go_on(run));
        auto buffer = pool.get_buffer();
        const auto size = TRY(read(buffer));
        if (size > 0)
            TRY(write(ByteView(buffer).first(size)));
        pool.return_buffer(std::move(buffer));
        if (size == 0)
            return {};
        run.activity.touch();
    }
}

// Like open(). Nothing may have taken the place of what was looked at before: a plain open would wait for
// ever for a pipe. And on the way to the file, another account that can change a folder could put a link, to
// have a private key uploaded or a file written into the user's home. The links on the way to a folder's file
// were followed when the folder was read.
Result<Descriptor, IoError> open_local(const TransferJob& job, int flags, std::uint32_t permissions = 0) {
    std::filesystem::path path = job.localPath;
    TRY(local_fs::check_path(path));
    if (!job.parentBatchId)
        path = flags & O_NOFOLLOW ? TRY(local_fs::follow_trusted_links(path.parent_path())) / path.filename()
                                  : TRY(local_fs::follow_trusted_links(path));
    flags |= O_CLOEXEC | O_NONBLOCK;
    for (;;) {
        Descriptor file = local_fs::open_through_no_link(path, flags, permissions);
        if (file)
            return file;
        if (errno == ELOOP)
            return Fail(
                IoError{ELOOP, "A link has taken the place of the file, or of a folder on the way to it"});
        if (errno != EINTR)
            return Fail(IoError::last());
    }
}

Result<std::size_t, IoError> read_local(const Descriptor& file, Bytes& buffer) {
    for (;;) {
        if (const auto size = ::read(file.get(), buffer.data(), buffer.size()); size >= 0)
            return static_cast<std::size_t>(size);
        if (errno != EINTR) // an error with EINTR would be taken for a cancel
            return Fail(IoError::last());
    }
}

// Whether a file that ended before its size was changed while it was read. What came of it is then neither
// its old content nor its new one. Files of the system may name any size.
bool was_cut(const Descriptor& file, std::uint64_t end) {
    struct stat now;
    char next;
    return ::fstat(file.get(), &now) == 0 &&
           (static_cast<std::uint64_t>(now.st_size) < end || ::read(file.get(), &next, 1) > 0);
}

Reader reader_of(RemoteFile& file, const JobRun& run, std::string_view where) {
    return [&file, &run, where](Bytes& buffer) {
        return logged(file.read(buffer, run.stalled), where, "Failed to read remote file");
    };
}

Result<RemoteFile, AppError> open_source(JobRun& run, std::string_view where) {
    return step(run.open_source(), where, "Failed to open remote file");
}

bool has_equal_piece(JobRun& run, const Descriptor& here, const std::string& remote_path, std::uint64_t start,
                     std::size_t length) {
    auto there = run.open_remote(remote_path, OpenMode::read);
    if (!there || ::lseek(here.get(), static_cast<off_t>(start), SEEK_SET) < 0)
        return false;
    there->expect_size(start + length);
    there->start_at(start);
    Bytes ours(length), theirs(length);
    return read_local(here, ours) == length && there->read(theirs, run.stalled) == length && ours == theirs;
}

// Whether the server's file begins with the half's bytes of the source. Only the last of these bytes are
// compared: that is quick, and is enough to recognise most files that this upload hasn't written.
bool has_half(JobRun& run, const Half& half) {
    const auto size = half.size;
    if (size == 0)
        return false;
    const auto found = remote_status(*run.sftp, half.written_path, Links::keep, run.stalled);
    if (!found || found->kind != FileStatus::Kind::regular || found->size < size)
        return false;
    const auto source = open_local(run.job, O_RDONLY);
    const auto length = std::min(size, longest_compared);
    return source && has_equal_piece(run, *source, half.written_path, size - length, length);
}

// Opens what an earlier run has left of this download, to go on behind it. Nothing if it isn't the beginning
// of the server's file. A download isn't read back, so the first bytes are compared as well as the last:
// files that are changed in place mostly note it there.
Descriptor open_local_half(JobRun& run, const Half& half) {
    const auto size = half.size;
    const auto found = remote_status(*run.sftp, run.job.remotePath, Links::follow, run.stalled);
    if (size == 0 || !found || found->kind != FileStatus::Kind::regular || found->size < size)
        return {};
    auto written = run.job;
    written.localPath = half.written_path;
    auto file = open_local(written, O_RDWR | O_NOFOLLOW);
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
        return Fail(AppError::InvalidInput("Refusing to upload through a symbolic link: " + path));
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
    const auto mode = half > 0 ? OpenMode::create_or_keep : OpenMode::create_or_truncate_soon;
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

// Removes the file that the download has written. By its path alone that could be one of the user's own, if
// another account has put a link in the place of a folder on the way.
bool remove_written(const JobRun& run) {
    const auto place = local_fs::locate(run.written_path);
    const auto entry = place ? local_fs::hold(*place) : Fail(place.error());
    return entry && ::unlinkat(entry->folder.get(), entry->name.c_str(), 0) == 0;
}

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

// A copy keeps its source's date, by which people and "Overwrite if newer" tell which of the two is newer. It
// is the date from before the first byte was read: if the source changes meanwhile, it is the newer one.
// Where the date can't be set, the copy is as good without.
void warn_of_lost_date(std::string_view where, std::string_view why) {
    log::warn("[SFTP] {}: could not keep the date: {}", where, why);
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

// A large file takes its time, in which somebody can save the one that it is to replace.
Result<void, IoError> check_old(JobRun& run) {
    TRY(go_on(run));
    if (!run.replaces)
        return {};
    const auto now = run.job.direction == SftpTransferDirection::Upload
                         ? remote_status(*run.sftp, run.job.remotePath, Links::keep, run.stalled)
                         : local_status(run.job.localPath, Links::keep);
    run.has_old_changed = now && (now->size != run.replaces->size || now->modified != run.replaces->modified);
    if (run.has_old_changed)
        return Fail(changed_by_somebody());
    return {};
}

Result<void, AppError> replace_old(JobRun& run) {
    TRY(check_old(run));
    return put_in_place(*run.sftp, run.written_path, run.job.remotePath);
}

// The stamp is taken before the file is read and found to be equal, so it can't be that of a later change by
// somebody else.
void note_read_back(JobRun& run, RemoteFile& file) {
    if (!run.is_save)
        return;
    const auto now = file.stat(run.stalled);
    run.read_back = now ? std::optional(status_from(*now)) : std::nullopt;
}

Result<std::string, AppError> compute_remote_hash(JobRun& run, Answer<RemoteFile> opened, std::uint64_t size,
                                                  BufferPool& pool) {
    log::debug("[SFTP] compute_remote_hash: Computing hash for {}", run.job.remotePath);
    auto file = TRY(step(std::move(opened), in_hash, "Failed to open remote file"));
    file.expect_size(size);
    Sha256 digest;
    std::uint64_t hashed = 0;
    const auto next = reader_of(file, run, in_hash);
    // A file that is longer than the source differs already, and an odd server's may have no end.
    const auto read_up_to_size = [&](Bytes& buffer) { return hashed > size ? 0 : next(buffer); };
    const auto step_size = std::max(least_check_reported, size / 100);
    const auto read = copy(run, pool, read_up_to_size, [&](ByteView bytes) {
        digest.add(bytes);
        const auto steps = hashed / step_size;
        hashed += bytes.size();
        if (hashed / step_size > steps)
            run.report_check(hashed, size);
        return Result<void, IoError>();
    });
    if (!read && run.cancel.stop_requested()) {
        log::warn("[SFTP] compute_remote_hash: Cancelled while hashing (partial hash discarded)");
        return Fail(cancellation("Hash computation cancelled"));
    }
    if (!read)
        return Fail(read.error());
    auto hash = digest.finish();
    log::debug("[SFTP] compute_remote_hash: Hash for {} is {}", run.job.remotePath, hash);
    return hash;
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

Result<bool, AppError> has_equal_ends(JobRun& run) {
    const auto local = TRY(logged(open_local(run.job, O_RDONLY), in_comparison, "Failed to open local file"));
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

std::optional<std::string> digest_of_remote(JobRun& run, std::uint64_t size) {
    BufferPool pool(buffer_size, 1);
    auto digest = compute_remote_hash(run, run.open_remote(run.job.remotePath, OpenMode::read), size, pool);
    return digest ? std::optional(*std::move(digest)) : std::nullopt;
}

Result<bool, AppError> holds_half(JobRun& run, std::uint64_t size) {
    constexpr std::uint64_t block = 4096;
    const auto& path = run.job.remotePath;
    if (!run.has_left_half() && (size == 0 || size % block != 0))
        return false;
    const auto local = open_local(run.job, O_RDONLY);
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
        if (remove_written(run) && !run.writes_beside())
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
            remove_written(run);
    }
    TRY(finished);
    run.set_owns_destination(false);
    log::info("[SFTP Queue] Download job {} completed ({} bytes)", run.job.jobId, transferred);
    return {};
}

} // namespace velith::sftp
