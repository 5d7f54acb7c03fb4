#include "sftp/transfer/download.h"

#include "local_fs/replacing.h"
#include "sftp/transfer/copying.h"
#include "sftp/transfer/earlier_half.h"
#include "utils/files.h"
#include "utils/free_space.h"

#include <fcntl.h>

namespace velith::sftp {

namespace {

constexpr std::string_view in_download = "execute_job_download";

const IoError endless =
    IoError::other("The file goes on far beyond its size on the server, and would fill the disk");

// What a download writes: its destination if that is free, else a new file that replaces the old one.
struct LocalTarget {
    std::string path;
    Descriptor file;
    std::uint64_t size = 0;
};

// Opens what an earlier run has left, to go on behind it.
std::optional<LocalTarget> open_half(JobRun& run) {
    const auto half = half_of(run);
    const auto found = half ? local_status(half->written_path, Links::keep) : Fail(NoStatus{});
    if (!found || found->kind != FileStatus::Kind::regular || found->size != half->size ||
        !source_begins_with(run, *half))
        return std::nullopt;
    // Not to append: another program may be fetching the same file, and make it longer meanwhile.
    auto file = open_local(half->written_path, O_WRONLY | O_NOFOLLOW);
    if (!file || ::lseek(file->get(), static_cast<off_t>(half->size), SEEK_SET) < 0)
        return std::nullopt;
    return LocalTarget{half->written_path, std::move(*file), half->size};
}

Result<LocalTarget, AppError> open_target(JobRun& run, const Found& found) {
    constexpr std::string_view failure = "Failed to create local file";
    std::string path = run.job.localPath;
    const auto old = local_status(path, Links::keep);
    const bool replaces = old && found && !run.owns_destination;
    if (replaces) {
        TRY(logged(local_fs::check_may_write(path), in_download, failure));
        path = remote_temp_path((local_fs::folder_of_new_file(path) / remote_name(path)).native());
    }
    // An odd server may serve as much as it likes to say, and would fill the disk.
    const auto folder = std::filesystem::path(path).parent_path();
    const auto room = free_space(folder);
    const auto size = run.job.totalBytes.value_or(0);
    if (room && size > *room) {
        const bool lies_beside = folder == std::filesystem::path(run.job.localPath).parent_path();
        const bool fits_without_old = old && lies_beside && size - *room <= old->size;
        if (!fits_without_old)
            return Fail(IoError{ENOSPC, "The file is larger than the free space on the disk"});
        if (replaces)
            return Fail(IoError{
                ENOSPC, "There is no room for the new file beside the old one. Delete the old one first."});
    }
    TRY(go_on(run)); // after this files are made
    if (!replaces)
        run.new_files_note.write();
    // Somebody may have made a file while the server opened the source, and nobody was asked about it.
    const int flags = O_WRONLY | O_CREAT | O_NOFOLLOW | (run.owns_destination ? O_TRUNC : O_EXCL);
    // A server's file doesn't become a program here: a file manager would start it at a double click,
    // whatever its name promises.
    const auto permissions = replaces ? S_IRUSR | S_IWUSR : run.source.of_copy() & 0666;
    return LocalTarget{path, TRY(logged(open_local(path, flags, permissions), in_download, failure))};
}

// Leaves what has arrived to the next try, or removes it.
void give_up(JobRun& run, const LocalTarget& target, bool is_wanted) {
    if (!is_wanted && may_remove(run, target.path)) {
        if (::unlink(target.path.c_str()) == 0)
            set_owns_destination(run, false);
        return;
    }
    // It must not pass for a newer file than its source.
    if (run.source.modified)
        (void)set_modified(target.file.get(), *run.source.modified - 1);
    note_half(run, target.path, target.size);
}

// A copy keeps its source's date, by which people and "Overwrite if newer" tell which of the two is newer. It
// is the date from before the first byte was read: if the source changes meanwhile, it is the newer one.
// Where the date can't be set, the copy is as good without.
Result<void, IoError> close(const JobRun& run, LocalTarget& target) {
    if (run.source.modified)
        if (const auto dated = set_modified(target.file.get(), *run.source.modified); !dated)
            log::warn("[SFTP] {}: could not keep the date: {}", in_download, dated.error().text);
    return logged(close_written(std::move(target.file)), in_download, "Failed to flush");
}

Result<void, IoError> check_old(const JobRun& run) {
    TRY(go_on(run));
    const auto old = local_status(run.job.localPath, Links::keep);
    if (old && run.expected && !run.expected->may_be_of(old->stamp()))
        return Fail(changed_by_somebody());
    return {};
}

// The file is whole, and gets the old one's place if there is one.
Result<void, IoError> finish(JobRun& run, LocalTarget& target) {
    const auto& path = run.job.localPath;
    auto finished = close(run, target);
    if (finished && target.path != path)
        finished = check_old(run);
    if (!finished)
        give_up(run, target, false);
    if (!finished || target.path == path)
        return finished;
    return logged(local_fs::put_in_place(target.path, path, [&] { run.activity.touch(); }), in_download,
                  "Failed to replace the old file");
}

// A file may grow while it is copied, and those of /proc name no size at all. But an odd server can serve one
// that never ends: what lies beyond the size takes at most half of the room on the disk.
Result<void, IoError> leave_room(const JobRun& run, const LocalTarget& target) {
    const auto size = run.job.totalBytes.value_or(0);
    if (target.size <= size)
        return {};
    const auto free = free_space(target.path);
    return free && target.size - size > *free ? Fail(endless) : Result<void, IoError>();
}

} // namespace

Result<void, AppError> execute_job_download(JobRun& run, const Found& found) {
    auto half = open_half(run);
    if (half && run.asked_ahead) // this may have the file's first bytes, which are there already
        std::exchange(run.asked_ahead, nullptr)->drop();
    auto source = TRY(step(run.open_source(), in_download, "Failed to open remote file"));
    source.require_whole();
    if (!half)
        drop_half(run);
    auto target = half ? *std::move(half) : TRY(open_target(run, found));
    const bool replaces = target.path != run.job.localPath;
    if (!replaces)
        set_owns_destination(run, true);
    source.start_at(target.size);
    run.report_kept(target.size);
    forget_half(run);

    bool is_disk_at_fault = false;
    const auto write = [&](ByteView bytes) -> Result<void, IoError> {
        const auto written = write_all(target.file.get(), as_text(bytes));
        is_disk_at_fault = !written;
        TRY(logged(written, in_download, "Write failed"));
        run.report_progress(target.size += bytes.size());
        return leave_room(run, target);
    };
    BufferPool pool(buffer_size, kept_buffers);
    if (const auto copied = copy(run, pool, reader_of(source, run, in_download), write); !copied) {
        const bool is_stalled = run.stalled.stop_requested();
        // Beside an old file nobody would see the half, and it may be what has filled the disk.
        const bool is_hidden = replaces && (is_disk_at_fault || is_stalled);
        // An empty file would pass for a complete one, but after a stall the next run may be writing it
        // already.
        const bool is_empty = target.size == 0 && !is_stalled;
        give_up(run, target, !wants_removal(run) && copied.error() != endless && !is_hidden && !is_empty);
        return Fail(wants_removal(run) ? cancellation("Transfer cancelled") : copied.error());
    }
    TRY(finish(run, target));
    set_owns_destination(run, false);
    log::info("[SFTP Queue] Download job {} completed ({} bytes)", run.job.jobId, target.size);
    return {};
}

} // namespace velith::sftp
