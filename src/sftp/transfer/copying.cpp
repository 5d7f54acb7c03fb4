#include "sftp/transfer/copying.h"

#include "utils/files.h"
#include "utils/sha256.h"

#include <algorithm>
#include <fcntl.h>
#include <utility>

namespace velith::sftp {

namespace {

// Reading a copy back is reported each time that this much more was read, or a hundredth of the file.
constexpr std::uint64_t least_check_reported = 1'048'576;

constexpr std::string_view in_hash = "compute_remote_hash";

} // namespace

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

Result<Descriptor, IoError> open_local(const std::string& path, int flags, std::uint32_t permissions) {
    TRY(check_path(path));
    for (;;) {
        Descriptor file(::open(path.c_str(), flags | O_CLOEXEC | O_NONBLOCK, permissions));
        if (file)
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

Result<std::string, AppError> compute_remote_hash(JobRun& run, Answer<RemoteFile> opened, std::uint64_t size,
                                                  BufferPool& pool) {
    log::debug("[SFTP] compute_remote_hash: Computing hash for {}", run.job.remotePath);
    auto file = TRY(step(std::move(opened), in_hash, "Failed to open remote file"));
    file.expect_size(size);
    Pending<Attributes> looking; // so that the next run can tell whether the copy has changed meanwhile
    if (size > least_check_reported)
        looking = file.begin_stat();
    auto done = std::exchange(run.read_back, std::nullopt).value_or(ReadBack());
    file.start_at(done.size);
    const auto next = reader_of(file, run, in_hash);
    // A file that is longer than the source differs already, and an odd server's may have no end.
    const auto read_up_to_size = [&](Bytes& buffer) { return done.size > size ? 0 : next(buffer); };
    const auto step_size = std::max(least_check_reported, size / 100);
    const auto read = copy(run, pool, read_up_to_size, [&](ByteView bytes) {
        done.digest.add(bytes);
        const auto steps = done.size / step_size;
        done.size += bytes.size();
        if (done.size / step_size > steps)
            run.report_progress(size, done.size);
        return Result<void, IoError>();
    });
    if (!read && run.cancel.stop_requested()) {
        log::warn("[SFTP] compute_remote_hash: Cancelled while hashing (partial hash discarded)");
        return Fail(cancellation("Hash computation cancelled"));
    }
    if (!read) {
        // The next run reads the end in any case: some servers empty a file that is opened to be written.
        if (looking && done.size < size)
            if (const auto there = looking(run.stalled)) {
                done.copy = status_from(*there).stamp();
                run.read_back = std::move(done);
            }
        return Fail(read.error());
    }
    auto hash = done.digest.finish();
    log::debug("[SFTP] compute_remote_hash: Hash for {} is {}", run.job.remotePath, hash);
    return hash;
}

} // namespace velith::sftp
