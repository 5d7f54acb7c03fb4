#include "sftp/transfer/download.h"

#include "local_fs/paths.h"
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

// The file of this computer that a download writes. It takes the old one's place by the rule of Target.
class LocalTarget {
  public:
    // What an earlier run has left, to go on behind it.
    LocalTarget(JobRun& run, Descriptor file, const Half& half)
        : run_(&run), path_(half.written_path), file_(std::move(file)), size_(half.size) {
        if (!lies_beside())
            run.set_owns_destination(true);
    }

    static Result<LocalTarget, AppError> open(JobRun& run, const Found& found);

    std::uint64_t size() const { return size_; }

    Result<void, IoError> write(ByteView bytes);
    Result<void, IoError> finish();
    // Leaves what has arrived to the next try, or removes it.
    void give_up(bool is_wanted);

    AppError told(const AppError& failure) const {
        return is_old_itself_ ? half_written(failure, whole_) : failure;
    }

  private:
    LocalTarget(JobRun& run, Descriptor file, std::string path)
        : run_(&run), path_(std::move(path)), file_(std::move(file)) {}

    const std::string& destination() const { return run_->job.localPath; }

    bool lies_beside() const { return path_ != destination(); }

    Result<void, IoError> replace_old();
    Result<void, IoError> write_old();
    Result<void, IoError> close(Descriptor file) const;

    JobRun* run_;
    std::string path_;
    Descriptor file_;
    std::uint64_t size_ = 0;
    std::string whole_; // the new file, while the old one itself is written
    bool is_old_itself_ = false;
    bool is_disk_at_fault_ = false;
};

Result<LocalTarget, AppError> LocalTarget::open(JobRun& run, const Found& found) {
    constexpr std::string_view failure = "Failed to create local file";
    const auto& path = run.job.localPath;
    const auto old = local_status(path, Links::keep);
    if (old && old->kind == FileStatus::Kind::link)
        return Fail(download_through_link(path));
    // An odd server may serve as much as it likes to say, and would fill the disk.
    const auto room = free_space(std::filesystem::path(path).parent_path());
    const auto size = run.job.totalBytes.value_or(0);
    if (room && size > *room + (old ? old->size : 0))
        return Fail(IoError{ENOSPC, "The file is larger than the free space on the disk"});
    TRY(go_on(run)); // after this files are made
    if (!old || !found || run.owns_destination) {
        // Somebody may have made a file while the server opened the source, and nobody was asked about it.
        const int flags =
            O_WRONLY | O_CREAT | O_NOFOLLOW | (found || run.owns_destination ? O_TRUNC : O_EXCL);
        // A server's file doesn't become a program here: a file manager would start it at a double click,
        // whatever its name promises.
        auto file = open_local(path, flags, run.source.of_copy() & 0666);
        LocalTarget target(run, TRY(logged(std::move(file), in_download, failure)), path);
        run.set_owns_destination(true);
        return target;
    }
    auto itself = TRY(logged(open_local(path, O_WRONLY | O_NOFOLLOW), in_download, failure));
    if (!room || size <= *room) {
        const auto beside = remote_temp_path(path);
        if (auto file = open_local(beside, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW, S_IRUSR | S_IWUSR))
            return LocalTarget(run, std::move(*file), beside);
    }
    TRY(logged(make_room(itself.get(), old->size, size), in_download, failure));
    run.begin_old_file();
    LocalTarget target(run, std::move(itself), path);
    target.is_old_itself_ = true;
    return target;
}

Result<void, IoError> LocalTarget::write(ByteView bytes) {
    const auto written = write_all(file_.get(), as_text(bytes));
    is_disk_at_fault_ = !written;
    TRY(logged(written, in_download, "Write failed"));
    size_ += bytes.size();
    return {};
}

// A copy keeps its source's date, by which people and "Overwrite if newer" tell which of the two is newer. It
// is the date from before the first byte was read: if the source changes meanwhile, it is the newer one.
// Where the date can't be set, the copy is as good without.
Result<void, IoError> LocalTarget::close(Descriptor file) const {
    if (run_->source.modified)
        if (const auto dated = set_modified(file.get(), *run_->source.modified); !dated)
            log::warn("[SFTP] {}: could not keep the date: {}", in_download, dated.error().text);
    return logged(close_written(std::move(file)), in_download, "Failed to flush");
}

Result<void, IoError> LocalTarget::finish() {
    if (lies_beside())
        return replace_old();
    if (is_old_itself_)
        TRY(set_length(file_.get(), size_));
    return close(std::move(file_));
}

Result<void, IoError> LocalTarget::replace_old() {
    TRY(go_on(*run_));
    const auto old = local_fs::own_status(destination());
    if (old && run_->expected && !status_from(*old).has_text_of(*run_->expected))
        return Fail(changed_by_somebody());
    const bool may_have_its_place =
        !old || (old->st_nlink == 1 && ::fchown(file_.get(), old->st_uid, old->st_gid) == 0 &&
                 ::fchmod(file_.get(), old->st_mode & ACCESSPERMS) == 0);
    TRY(close(std::move(file_)));
    if (may_have_its_place && ::rename(path_.c_str(), destination().c_str()) == 0)
        return {};
    if (may_have_its_place && errno != EBUSY) // it is busy where it is mounted
        return logged(Result<void, IoError>(Fail(IoError::last())), in_download,
                      "Failed to replace the old file");
    return logged(write_old(), in_download, "Failed to replace the old file");
}

Result<void, IoError> LocalTarget::write_old() {
    const auto whole = TRY(open_local(path_, O_RDONLY | O_NOFOLLOW));
    auto old = TRY(open_local(destination(), O_WRONLY | O_NOFOLLOW));
    struct stat status;
    if (::fstat(old.get(), &status) < 0)
        return Fail(IoError::last());
    TRY(make_room(old.get(), static_cast<std::uint64_t>(status.st_size), size_));
    is_old_itself_ = true;
    whole_ = path_;
    for (Bytes buffer(buffer_size);;) {
        const auto size = TRY(read_local(whole, buffer));
        if (size == 0)
            break;
        TRY(write_all(old.get(), as_text(ByteView(buffer).first(size))));
        run_->activity.touch();
    }
    TRY(set_length(old.get(), size_));
    TRY(close(std::move(old)));
    ::unlink(path_.c_str());
    return {};
}

void LocalTarget::give_up(bool is_wanted) {
    // Beside an old file nobody would see the half, and it may be what has filled the disk.
    const bool is_hidden = lies_beside() && (is_disk_at_fault_ || run_->stalled.stop_requested());
    if (!is_old_itself_ && (!is_wanted || is_hidden)) {
        if (::unlink(path_.c_str()) == 0 && !lies_beside())
            run_->set_owns_destination(false);
        return;
    }
    // What stays must not pass for a newer file than its source.
    if (file_ && is_old_itself_)
        (void)set_length(file_.get(), size_);
    if (file_ && run_->source.modified)
        (void)set_modified(file_.get(), *run_->source.modified - 1);
    run_->note_half(path_, size_);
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

Result<void, AppError> execute_job_download(JobRun& run, const Found& found) {
    BufferPool pool(buffer_size, kept_buffers);
    const auto half = run.half();
    auto kept = half ? open_local_half(run, *half) : Descriptor();
    if (kept && run.asked_ahead) // this may have the file's first bytes, which are there already
        std::exchange(run.asked_ahead, nullptr)->drop();
    auto source = TRY(open_source(run, in_download));
    source.require_whole();
    if (!kept)
        drop_half(run);
    auto target = kept ? LocalTarget(run, std::move(kept), *half) : TRY(LocalTarget::open(run, found));
    source.start_at(target.size());
    run.report_kept(target.size());
    run.forget_half();

    const auto write = [&](ByteView bytes) -> Result<void, IoError> {
        TRY(target.write(bytes));
        run.report_progress(target.size());
        return leave_room(run, target.size());
    };
    if (const auto copied = copy(run, pool, reader_of(source, run, in_download), write); !copied) {
        const bool is_cancelled = wants_removal(run);
        const bool is_endless = copied.error() == endless && !run.stalled.stop_requested();
        target.give_up(!is_cancelled && !is_endless);
        return Fail(is_cancelled ? cancellation("Transfer cancelled") : target.told(copied.error()));
    }
    if (const auto finished = target.finish(); !finished) {
        target.give_up(false);
        return Fail(target.told(finished.error()));
    }
    run.set_owns_destination(false);
    log::info("[SFTP Queue] Download job {} completed ({} bytes)", run.job.jobId, target.size());
    return {};
}

} // namespace velith::sftp
