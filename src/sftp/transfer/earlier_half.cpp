#include "sftp/transfer/earlier_half.h"

#include "sftp/transfer/copying.h"

#include <algorithm>
#include <fcntl.h>

namespace velith::sftp {

namespace {

HalfPlace half_place(const JobRun& run) {
    const auto destination = destination_of(run.job);
    return {destination.is_remote ? run.session_client->server() : "", destination};
}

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

// Whether an earlier run has left its half at the destination itself. Somebody can have replaced it since.
bool lies_at_destination(const JobRun& run) {
    const auto left = half_of(run);
    return run.owns_destination || (left && left->written_path == destination_of(run.job).path);
}

// Whether what lies there has the size with which an earlier run can have left it.
bool is_as_left(const JobRun& run, const FileStatus& there) {
    const auto left = half_of(run);
    if (!left || there.size < left->size || there.size > left->most)
        return false;
    // A whole file that somebody has changed since has another date.
    return there.size < run.source.size || there.modified == run.source.modified;
}

// Whether an interrupted run that this queue doesn't know any more can have left this half. With the two
// policies named here, it would pass for a complete file.
//
// What is older than its source can be a complete copy of what that was before, such as a log that has grown,
// and must stay. Only a failed download is dated a second before its source, which some disks round to two.
// And people take away the end of a file too, such as a key from a list of keys. So any other half ends with
// a whole block of the disk.
//
// An empty file that is newer than its source can also be a program's, which writes it later. So it must have
// been made while an ended velith made files. Whoever empties a file gives it a new date too, but leaves that
// of its last reading. And a copy that had not reached the disk when the power failed is empty, but has its
// source's date.
bool may_be_left(const JobRun& run, const FileStatus& there, ConflictPolicy policy) {
    constexpr std::uint64_t block = 4096;
    if (there.size >= run.source.size)
        return false;
    const bool are_dated = run.source.modified && there.modified;
    const auto age = are_dated ? *run.source.modified - *there.modified : 0;
    if (age > 0)
        return policy == ConflictPolicy::Skip && age <= 2 &&
               run.job.direction == SftpTransferDirection::Download;
    const bool is_somebodys =
        there.size == 0 && age < 0 &&
        (there.accessed != there.modified || !run.new_files_note.covers(*there.modified));
    return (policy == ConflictPolicy::Skip || policy == ConflictPolicy::OverwriteIfNewer) &&
           there.size % block == 0 && !is_somebodys;
}

bool may_write(JobRun& run, const End& file) {
    return file.is_remote ? run.sftp->open(file.path, OpenMode::write, {}, run.stalled).has_value()
                          : open_local(file.path, O_WRONLY).has_value();
}

} // namespace

std::optional<Half> half_of(const JobRun& run) {
    const auto state = run.queue->lock();
    const auto* found = state->halves.find(half_place(run));
    if (!found)
        return std::nullopt;
    auto half = *found;
    if (half.source_path != source_of(run.job).path || half.source.size != run.source.size ||
        half.source.modified != run.source.modified)
        half.size = half.most = 0;
    return half;
}

void note_half(JobRun& run, const std::string& path, std::uint64_t size, std::uint64_t most) {
    const auto state = run.queue->lock();
    if (!run.stalled.stop_requested())
        state->halves.note(half_place(run), {source_of(run.job).path, run.source, size, path,
                                             std::max(size, most), run.read_back});
}

void forget_half(JobRun& run) {
    const auto state = run.queue->lock();
    if (!run.stalled.stop_requested())
        state->halves.forget(half_place(run));
}

void set_owns_destination(JobRun& run, bool owns, bool was_there) {
    run.owns_destination = owns;
    const auto state = run.queue->lock();
    if (auto* stored = state->find(run.job.jobId))
        stored->owns_destination = owns;
    if (was_there || !owns)
        state->halves.note_found(half_place(run), was_there);
}

bool may_remove(const JobRun& run, const std::string& path) {
    return path != destination_of(run.job).path || !run.queue->lock()->halves.was_found(half_place(run));
}

void begin_old_file(JobRun& run) {
    set_owns_destination(run, true, true);
    const auto state = run.queue->lock();
    if (auto* stored = state->find(run.job.jobId))
        stored->record.conflictPolicy = ConflictPolicy::Overwrite;
}

bool source_begins_with(JobRun& run, const Half& half, Compare compare) {
    const auto length = std::min<std::uint64_t>(half.size, 32 * 1024);
    const bool is_upload = run.job.direction == SftpTransferDirection::Upload;
    const auto& here = is_upload ? run.job.localPath : half.written_path;
    const auto& there = is_upload ? half.written_path : run.job.remotePath;
    return length > 0 && has_equal_piece(run, here, there, 0, length) &&
           has_equal_piece(run, here, there, half.size - length, length) &&
           (compare == Compare::ends || has_equal_piece(run, here, there, 0, half.size));
}

void drop_half(JobRun& run) {
    const auto half = half_of(run);
    const auto destination = destination_of(run.job);
    if (half && half->written_path != destination.path)
        destination.is_remote ? (void)run.sftp->remove(half->written_path, run.stalled)
                              : (void)::unlink(half->written_path.c_str());
    forget_half(run);
}

Result<bool, Ending> take_up_half(JobRun& run, const FileStatus& there, ConflictPolicy policy) {
    const auto size = there.size;
    const bool is_known = lies_at_destination(run);
    if (!is_known && !may_be_left(run, there, policy))
        return false;
    if (there.kind == FileStatus::Kind::regular && size <= run.source.size) {
        const auto compare = is_known && is_as_left(run, there) ? Compare::ends : Compare::all;
        const auto target = destination_of(run.job);
        if (size == 0 && (is_known || may_write(run, target))) {
            set_owns_destination(run, true, !is_known);
            return true;
        }
        if (size > 0 && source_begins_with(run, {.size = size, .written_path = target.path}, compare)) {
            if (compare == Compare::all)
                note_half(run, target.path, size); // the run that has left it couldn't, or is long forgotten
            return true;
        }
        if (run.cancel.stop_requested())
            return Fail(JobStatus::Cancelled);
        // If the connection is lost, nothing tells what is there.
        TRY(require_answer(remote_status(*run.sftp, run.job.remotePath, Links::keep, run.stalled)));
    }
    // What lies there isn't this job's half any more. From here on it is a file that is in the way, like any
    // other.
    if (is_known)
        set_owns_destination(run, false);
    return false;
}

} // namespace velith::sftp
