#include "sftp/transfer/execution.h"

#include "local_fs/paths.h"
#include "sftp/files/failure.h"
#include "sftp/transfer/buffer_pool.h"
#include "sftp/transfer/download_safety.h"
#include "sftp/transfer/failures.h"
#include "sftp/transfer/sha256.h"
#include "utils/descriptor.h"
#include "utils/files.h"
#include "utils/free_space.h"
#include "utils/log.h"

#include <cstring>
#include <fcntl.h>

namespace velith::sftp {

namespace {

constexpr std::size_t buffer_size = 131'072;
constexpr std::size_t kept_buffers = 24;

constexpr std::string_view in_upload = "execute_job_upload";
constexpr std::string_view in_download = "execute_job_download";
constexpr std::string_view in_comparison = "has_equal_ends";
constexpr std::string_view in_hash = "compute_remote_hash";

const IoError endless =
    IoError::other("The file goes on far beyond its size on the server, and would fill the disk");

using Reader = std::function<Result<std::size_t, IoError>(Bytes&)>;
using Writer = std::function<Result<void, IoError>(ByteView)>;

// Like step(), but the error reaches the user as it is.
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

// A run that was given up as stalled may wake much later, and must leave the file to the next one.
Result<void, IoError> go_on(const JobRun& run) {
    if (run.cancel.stop_requested() || run.stalled.stop_requested())
        return Fail(cancellation("Transfer cancelled"));
    return {};
}

bool was_cancelled(const JobRun& run) {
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

// A pipe that has taken the file's place since the check would make a plain open wait for ever.
Result<Descriptor, IoError> open_local(const std::string& path, int flags, std::uint32_t permissions = 0) {
    TRY(local_fs::check_path(path));
    for (;;) {
        if (Descriptor file(::open(path.c_str(), flags | O_CLOEXEC | O_NONBLOCK, permissions)); file)
            return file;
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

Reader reader_of(RemoteFile& file, const JobRun& run, std::string_view where) {
    return [&file, &run, where](Bytes& buffer) {
        return logged(file.read(buffer, run.stalled), where, "Failed to read remote file");
    };
}

Result<RemoteFile, AppError> open_source(JobRun& run, std::string_view where) {
    return step(run.open_source(), where, "Failed to open remote file");
}

// Opens the server's file to write on behind the `size` bytes that an earlier run has sent. Without any, the
// file is emptied.
Result<RemoteFile, AppError> create_upload_target(JobRun& run, std::optional<NoStatus> found_nothing,
                                                  std::uint64_t size) {
    const auto& path = run.job.remotePath;
    const auto found = found_nothing ? Found(Fail(*found_nothing)) : run.remote_status(path, Links::keep);
    if (found && found->kind == FileStatus::Kind::link)
        return Fail(AppError::InvalidInput("Refusing to upload through a symbolic link: " + path));
    if (found && found->kind == FileStatus::Kind::special)
        return Fail(not_a_regular_file(path));
    TRY(go_on(run)); // after this the old file is changed
    const auto mode = size > 0 ? OpenMode::create_or_keep : OpenMode::create_or_truncate;
    auto file = found ? run.open_remote(mode)
                      : run.open_remote(OpenMode::create_new, {.permissions = run.new_permissions});
    // A server whose answer comes too late has made or emptied the file all the same, so what is there is
    // this job's. If it is unknown what was there before, the file may be somebody else's.
    const bool was_answered = found || !found.error().unanswered;
    if (file || (was_answered && !file.error().is_refusal()))
        run.set_owns_destination(true);
    if (file)
        file->start_at(size);
    return step(std::move(file), in_upload, "Failed to create remote file");
}

// Opens the source to read on behind the `size` bytes that an earlier run has brought. Nothing when the last
// of these bytes aren't the source's: another server can have a file of the same path, size and time.
std::optional<RemoteFile> source_behind(JobRun& run, std::uint64_t size) {
    Bytes ours(std::min<std::uint64_t>(size, buffer_size)), theirs(ours.size());
    const auto half = open_local(run.job.localPath, O_RDONLY | O_NOFOLLOW);
    if (!half || ::lseek(half->get(), static_cast<off_t>(size - ours.size()), SEEK_SET) < 0)
        return {};
    auto source = run.open_remote(OpenMode::read);
    if (!source)
        return {};
    source->expect_size(run.source.size);
    source->start_at(size - ours.size());
    const bool are_read =
        read_local(*half, ours) == ours.size() && source->read(theirs, run.stalled) == theirs.size();
    return are_read && ours == theirs ? std::optional(*std::move(source)) : std::nullopt;
}

Result<Descriptor, AppError> create_download_target(JobRun& run, std::uint64_t size) {
    const auto& path = run.job.localPath;
    const auto found = local_status(path, Links::keep);
    if (found && found->kind == FileStatus::Kind::link)
        return Fail(download_through_link(path));
    TRY(go_on(run)); // after this the old file is changed
    auto file = TRY(logged(
        open_local(path, O_WRONLY | O_CREAT | O_NOFOLLOW | (size == 0 ? O_TRUNC : 0), run.new_permissions),
        in_download, "Failed to create local file"));
    run.set_owns_destination(true);
    if (size > 0 &&
        (::ftruncate(file.get(), static_cast<off_t>(size)) < 0 || ::lseek(file.get(), 0, SEEK_END) < 0))
        return Fail(IoError::last());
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

void remove_uploaded(JobRun& run) {
    if (run.sftp->remove(run.job.remotePath, run.stalled))
        run.set_owns_destination(false);
}

// What an earlier run has sent is part of the digest too.
Result<void, IoError> add_start(Sha256& digest, std::uint64_t size, JobRun& run, const Reader& read) {
    while (size > 0) {
        TRY(go_on(run));
        Bytes buffer(std::min<std::uint64_t>(size, buffer_size));
        const auto added = TRY(read(buffer));
        if (added == 0)
            return Fail(IoError::other("The file is shorter than it was"));
        digest.add(ByteView(buffer).first(added));
        size -= added;
        run.activity.touch();
    }
    return {};
}

Result<std::string, AppError> compute_remote_hash(JobRun& run, Pending<RemoteFile> opened, std::uint64_t size,
                                                  BufferPool& pool) {
    log::debug("[SFTP] compute_remote_hash: Computing hash for {}", run.job.remotePath);
    auto file = TRY(step(opened(run.stalled), in_hash, "Failed to open remote file"));
    file.expect_size(size);
    Sha256 digest;
    const auto read = copy(run, pool, reader_of(file, run, in_hash), [&](ByteView bytes) {
        digest.add(bytes);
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

} // namespace

Result<bool, AppError> has_equal_ends(JobRun& run) {
    const auto local =
        TRY(logged(open_local(run.job.localPath, O_RDONLY), in_comparison, "Failed to open local file"));
    auto remote = TRY(open_source(run, in_comparison));
    const auto read_remote = reader_of(remote, run, in_comparison);
    Bytes theirs(buffer_size), ours;
    for (;;) {
        TRY(go_on(run));
        const auto size = TRY(read_remote(theirs));
        ours.resize(std::max(size, 1uz));
        // A regular file gives less than it is asked for only at its end.
        if (TRY(logged(read_local(local, ours), in_comparison, "Failed to read local file")) != size ||
            std::memcmp(ours.data(), theirs.data(), size) != 0)
            return false;
        if (size == 0)
            return true;
        run.activity.touch();
    }
}

Result<void, AppError> execute_job_upload(JobRun& run, std::optional<NoStatus> found_nothing) {
    BufferPool pool(buffer_size, kept_buffers);
    const auto source =
        TRY(logged(open_local(run.job.localPath, O_RDONLY), in_upload, "Failed to open local file"));
    const auto read = [&](Bytes& buffer) {
        return logged(read_local(source, buffer), in_upload, "Failed to read local file");
    };
    auto transferred = run.take_half();
    const auto leave_half = [&] {
        if (!run.keep_half(transferred))
            remove_uploaded(run);
    };
    Sha256 digest;
    auto created = [&]() -> Result<RemoteFile, AppError> {
        TRY(add_start(digest, transferred, run, read));
        return create_upload_target(run, found_nothing, transferred);
    }();
    if (!created && transferred > 0)
        leave_half();
    auto target = TRY(std::move(created));

    const auto write = [&](ByteView bytes) -> Result<void, IoError> {
        TRY(logged(target.write_all(bytes, run.stalled), in_upload, "Write failed"));
        digest.add(bytes);
        run.report_progress(transferred += bytes.size());
        return {};
    };
    if (const auto copied = copy(run, pool, read, write); !copied) {
        leave_half();
        return Fail(was_cancelled(run) ? cancellation("Transfer cancelled") : copied.error());
    }
    // Opening the file to read it back and closing it are requested before the answers to earlier requests
    // have come: so a small file takes three round trips, not five.
    auto opened = run.sftp->begin_open_to_read(run.job.remotePath);
    TRY(logged(target.flush(run.stalled), in_upload, "Failed to flush"));
    auto closing = target.begin_close();

    if (TRY(compute_remote_hash(run, std::move(opened), transferred, pool)) != digest.finish()) {
        remove_uploaded(run);
        return Fail(IoError::other("Hash mismatch after upload"));
    }
    // A server that writes to a network drive reads back from its own memory, and may learn only now that the
    // drive is full. If it doesn't answer at all, the copy still counts, since it was checked.
    if (const auto closed = closing(run.stalled); !closed && closed.error().is_refusal())
        TRY(logged(closed, in_upload, "Failed to flush"));
    run.set_owns_destination(false);
    log::info("[SFTP Queue] Upload job {} completed ({} bytes)", run.job.jobId, transferred);
    return {};
}

Result<void, AppError> execute_job_download(JobRun& run) {
    BufferPool pool(buffer_size, kept_buffers);
    auto transferred = run.take_half();
    const auto remove_half = [&] {
        if (::unlink(run.job.localPath.c_str()) == 0)
            run.set_owns_destination(false);
    };
    const auto leave_half = [&] {
        if (!run.keep_half(transferred))
            remove_half();
    };
    auto source = transferred > 0 ? source_behind(run, transferred) : std::nullopt;
    if (!source) {
        auto opened = open_source(run, in_download);
        if (!opened && transferred > 0)
            leave_half();
        source.emplace(TRY(std::move(opened)));
        transferred = 0;
    }
    auto created = create_download_target(run, transferred);
    if (!created && transferred > 0)
        leave_half();
    auto target = TRY(std::move(created));

    const auto write = [&](ByteView bytes) -> Result<void, IoError> {
        TRY(logged(write_all(target.get(), as_text(bytes)), in_download, "Write failed"));
        run.report_progress(transferred += bytes.size());
        return leave_room(run, transferred);
    };
    if (const auto copied = copy(run, pool, reader_of(*source, run, in_download), write); !copied) {
        if (copied.error() == endless && !run.stalled.stop_requested())
            remove_half();
        else
            leave_half();
        return Fail(was_cancelled(run) ? cancellation("Transfer cancelled") : copied.error());
    }
    TRY(logged(close_written(std::move(target)), in_download, "Failed to flush"));
    run.set_owns_destination(false);
    log::info("[SFTP Queue] Download job {} completed ({} bytes)", run.job.jobId, transferred);
    return {};
}

} // namespace velith::sftp
