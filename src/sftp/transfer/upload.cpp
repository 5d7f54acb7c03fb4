#include "sftp/transfer/upload.h"

#include "sftp/files/target.h"
#include "sftp/transfer/copying.h"
#include "sftp/transfer/earlier_half.h"

#include <algorithm>
#include <ctime>
#include <fcntl.h>
#include <sys/stat.h>
#include <tuple>

namespace velith::sftp {

namespace {

constexpr std::string_view in_upload = "execute_job_upload";
constexpr std::string_view not_created = "Failed to create remote file";

// Nothing for a save of another program: that gets the server's present time, whatever this computer's clock
// says.
std::optional<Attributes::Times> date_of_upload(const JobRun& run) {
    if (!run.source.modified || run.is_save)
        return std::nullopt;
    const auto seconds = [](std::int64_t time) {
        return static_cast<std::uint32_t>(std::clamp<std::int64_t>(time, 0, UINT32_MAX));
    };
    return Attributes::Times{seconds(std::time(nullptr)), seconds(*run.source.modified)};
}

bool is_as_read_back(const JobRun& run, const Half& half) {
    const auto now = remote_status(*run.sftp, half.written_path, Links::keep, run.stalled);
    return now && half.read_back->copy.may_be_of(now->stamp());
}

// What an earlier run has left on the server, if it is still the beginning of the source.
std::optional<Target::Wish::Part> find_part(JobRun& run, bool has_old) {
    const auto& path = run.job.remotePath;
    auto half = half_of(run);
    if (half && source_begins_with(run, *half)) {
        if (half->read_back && is_as_read_back(run, *half))
            run.read_back = std::move(half->read_back);
        return Target::Wish::Part{half->written_path, half->size};
    }
    drop_half(run);
    if (has_old && run.owns_destination)
        return Target::Wish::Part{path};
    return std::nullopt;
}

// The system names no size for what it makes up in /proc.
std::uint64_t size_of(const JobRun& run, const Descriptor& source) {
    char first;
    return run.source.size > 0 ? run.source.size : ::pread(source.get(), &first, 1, 0) > 0;
}

Result<Target, AppError> open_target(JobRun& run, const Descriptor& source, const Found& found) {
    const auto& path = run.job.remotePath;
    if (found && found->kind == FileStatus::Kind::folder)
        return Fail(failed_step(in_upload, not_created, "it is a folder"));
    Target::Wish wish{.path = path,
                      .size = size_of(run, source),
                      .expected = run.expected,
                      .permissions = run.source.of_copy(),
                      .times = date_of_upload(run),
                      .part = find_part(run, found.has_value()),
                      .on_old_open = [&run] { run.forbid_stopping(); },
                      .on_progress = [&run] { run.activity.touch(); },
                      .stop = run.stalled};
    if (found)
        wish.old = *found;
    TRY(go_on(run)); // after this the server makes files
    const auto& written = wish.part ? wish.part->path : found ? wish.beside : path;
    if (written == path)
        run.new_files_note.write();
    const bool is_known = found || !found.error().unanswered;
    if (is_known && !half_of(run)) // so that the next run knows what this one has made and can't remove
        note_half(run, written, 0);
    auto target = run.with_free_handles([&] { return Target::open(*run.sftp, wish); });
    if (target) {
        if (!target->lies_beside())
            set_owns_destination(run, true);
        return *std::move(target);
    }
    const auto& error = target.error();
    const auto failure = failed_step(in_upload, not_created, error);
    if (!found && error.is_refusal()) {
        forget_half(run);
        if (remote_status(*run.sftp, path, Links::keep, run.stalled))
            return Fail(IoError{EEXIST, failure.detail()});
    }
    // A server whose answer comes too late has made the file all the same. If it is unknown what was there
    // before, the file may be somebody else's.
    if (!found && !error.is_refusal() && is_known)
        set_owns_destination(run, true);
    return Fail(failure);
}

void remove(JobRun& run, Target& target) {
    if (!may_remove(run, target.path()) || !target.remove())
        return;
    forget_half(run);
    if (!target.lies_beside())
        set_owns_destination(run, false);
}

// Leaves what has arrived to the next try. Beside an old file nobody would see it, and it may be what has
// filled the disk, so there it stays only where the server doesn't answer any more. An empty file would pass
// for a complete one, but after a stall the next run may be writing it already.
void leave(JobRun& run, Target& target, std::uint64_t size) {
    if (target.is_old_itself())
        return;
    note_half(run, target.path(), size, target.sent());
    const bool is_empty = size == 0 && !run.stalled.stop_requested();
    if (target.lies_beside() || is_empty)
        remove(run, target);
}

// Whether a file that ended before its size was changed while it was read. What came of it is then neither
// its old content nor its new one. Files of the system may name any size.
bool was_cut(const Descriptor& file, std::uint64_t end) {
    struct stat now;
    char next;
    return ::fstat(file.get(), &now) == 0 &&
           (static_cast<std::uint64_t>(now.st_size) < end || ::read(file.get(), &next, 1) > 0);
}

IoError changed_meanwhile() {
    return IoError::other("The file was changed while it was sent. Try again");
}

// Another one after each write to the file.
auto version_of(const Descriptor& file) {
    struct stat now{};
    ::fstat(file.get(), &now);
    return std::tuple(now.st_size, now.st_mtim.tv_sec, now.st_mtim.tv_nsec);
}

// Sends the source without what the server's file has already.
Result<void, AppError> send(JobRun& run, const Descriptor& source, Target& target) {
    BufferPool pool(buffer_size, kept_buffers);
    std::uint64_t transferred = 0;
    const auto kept = target.kept();
    run.report_kept(kept);
    const auto read = [&](Bytes& buffer) {
        auto size = read_local(source, buffer);
        if (size == 0 && transferred < run.source.size && was_cut(source, transferred))
            size = Fail(changed_meanwhile());
        return logged(std::move(size), in_upload, "Failed to read local file");
    };
    const auto write = [&](ByteView bytes) -> Result<void, IoError> {
        TRY(logged(target.write(bytes), in_upload, "Write failed"));
        transferred += bytes.size();
        if (transferred > kept) {
            run.read_back.reset();
            run.report_progress(transferred);
        }
        return {};
    };
    ::lseek(source.get(), 0, SEEK_SET); // it may be sent once more
    const auto copied = copy(run, pool, read, write);
    if (copied)
        return {};
    if (wants_removal(run)) {
        remove(run, target);
        return Fail(cancellation("Transfer cancelled"));
    }
    leave(run, target, target.confirmed());
    return Fail(copied.error());
}

// A server may bring a large file to its network drive only as it closes it, and answer nothing else
// meanwhile. That can take many minutes, is no stall, and ends with the connection at the latest.
void await_close(JobRun& run, Target& target) {
    for (auto closed = target.closed();
         !closed && closed.error().kind == SftpError::Kind::timeout && go_on(run); closed = target.closed())
        run.activity.touch();
}

// Some servers only take files, such as those for orders, and let nobody read them. What their answers and
// the size tell must do there.
bool has_arrived_unread(JobRun& run, Target& target) {
    if (!target.closed())
        return false;
    const auto there = remote_status(*run.sftp, target.path(), Links::keep, run.stalled);
    return there && there->size == target.text().size;
}

// Whether the server's file equals what was sent. Opening it to read it back and closing it are requested
// before the answers to earlier requests have come: so a small file takes three round trips, not five, and
// one that somebody fetches from its folder as soon as it is closed can be read all the same.
Result<bool, AppError> read_back(JobRun& run, Target& target) {
    auto opened = run.sftp->begin_open(target.path(), OpenMode::read);
    const auto fail = [&](const AppError& error, std::uint64_t size) {
        leave(run, target, size);
        return Fail(error);
    };
    if (const auto ended = logged(target.end(), in_upload, "Failed to flush"); !ended)
        return fail(ended.error(), target.confirmed());
    if (target.is_large())
        await_close(run, target);
    auto early = opened(run.stalled);
    // Some servers let nobody read a file that is still being written, or don't even show it before its end.
    const bool is_too_early = !early && early.error().is_refusal() && target.closed();
    auto written = is_too_early ? run.open_to_read(target.path()) : std::move(early);
    const auto& sent = target.text();
    const bool may_open = written || !written.error().is(StatusCode::permission_denied);
    BufferPool pool(buffer_size, kept_buffers);
    const auto digest = compute_remote_hash(run, std::move(written), sent.size, pool);
    const auto* refusal = digest ? nullptr : digest.error().as<IoError>();
    if (refusal && (refusal->code == EACCES || !may_open) && has_arrived_unread(run, target))
        return true;
    if (!digest)
        return fail(digest.error(), sent.size);
    if (*digest != *sent.digest)
        return false;
    // A server that writes to a network drive reads back from its own memory, and may learn only now that the
    // drive is full. If it doesn't answer at all, the copy still counts, since it was checked.
    if (const auto closed = target.closed(); !closed && closed.error().is_refusal())
        return fail(logged(closed, in_upload, "Failed to flush").error(), sent.size);
    return true;
}

Result<bool, AppError> send_and_read_back(JobRun& run, const Descriptor& source, Target& target) {
    TRY(send(run, source, target));
    return read_back(run, target);
}

AppError differs(JobRun& run, Target& target) {
    if (!target.is_old_itself() && may_remove(run, target.path())) {
        remove(run, target);
        return IoError::other("Hash mismatch after upload");
    }
    // Somebody can have saved the old file just after this upload, and that isn't to be lost.
    set_owns_destination(run, false);
    return target.told(
        failed_step(in_upload, "Failed to check the copy",
                    "the server's file is not what was sent. Somebody may have changed it meanwhile"));
}

Result<bool, AppError> finish(JobRun& run, Target& target) {
    const auto written = target.path();
    const auto is_done = [&]() -> Result<bool, AppError> {
        TRY(go_on(run));
        return target.finish();
    }();
    // If somebody has changed the old file, the person is asked, and the whole copy waits beside it.
    const bool waits = !is_done && is_changed_by_somebody(is_done.error()) && !run.is_save;
    if (!is_done && !waits)
        leave(run, target, target.text().size);
    else if (waits || !*is_done)
        note_half(run, written, target.text().size);
    if (!is_done)
        return Fail(target.told(is_done.error()));
    return is_done;
}

} // namespace

Result<void, AppError> execute_job_upload(JobRun& run, const Found& found) {
    const auto source =
        TRY(logged(open_local(run.job.localPath, O_RDONLY), in_upload, "Failed to open local file"));
    const auto version = version_of(source);
    auto target = TRY(open_target(run, source, found));
    for (bool is_done = false; !is_done;) {
        if (target.is_old_itself())
            begin_old_file(run);
        const auto is_equal = send_and_read_back(run, source, target);
        if (!is_equal && go_on(run) && target.turn_to_old())
            continue;
        if (!is_equal)
            return Fail(target.told(is_equal.error()));
        if (!*is_equal) {
            if (target.kept() == 0)
                return Fail(differs(run, target));
            // What an earlier run had sent may have been changed since, or be another file's.
            note_half(run, target.path(), 0);
            return execute_job_upload(run, found);
        }
        // What was read while a program saved once more is a mixture of both saves.
        if (run.is_save && version_of(source) != version) {
            remove(run, target);
            return Fail(target.told(changed_meanwhile()));
        }
        is_done = TRY(finish(run, target));
    }
    run.uploaded = target.text();
    forget_half(run);
    set_owns_destination(run, false);
    log::info("[SFTP Queue] Upload job {} completed ({} bytes)", run.job.jobId, run.source.size);
    return {};
}

} // namespace velith::sftp
