#include "sftp/transfer/look_ahead.h"

#include "utils/tasks.h"

#include <algorithm>

namespace velith::sftp {

namespace {

// How many uploads are asked about ahead. An upload takes several round trips once the status of its target
// is known, so the next few answers are always there in time.
constexpr std::size_t most_targets = 8;
// Larger files are opened but not fetched ahead: the line is busy with their bytes anyway.
constexpr std::uint64_t most_fetched = Pace::least;
// Two large files can run at once. Answers for a job behind them would be too old when its turn comes.
constexpr std::size_t most_large_files = 2;

bool is_download(const TransferJob& job) {
    return job.direction == SftpTransferDirection::Download;
}

bool is_large(const TransferJob& job) {
    return !job.totalBytes || *job.totalBytes > most_fetched;
}

} // namespace

AskedAhead::AskedAhead(const TransferJob& job, const std::shared_ptr<SftpClient>& sftp, const Clock& clock,
                       SharedLineRecord line)
    : path_(job.remotePath), is_download_(is_download(job)), sftp_(sftp), clock_(clock),
      asked_at_(clock.monotonic()), watch_(job.remotePath), line_(std::move(line)),
      size_(is_download_ && !is_large(job) ? *job.totalBytes : 0) {
    const auto record = line_->lock();
    record->held += is_download_;
    under_way_ = record->under_way += size_;
}

void AskedAhead::ask(std::shared_ptr<SftpClient> sftp) {
    put_questions(*sftp);
    line_->lock()->under_way -= size_;
    sftp.reset(); // else a file server of root's would run on until the answers are taken
    auto answers = answers_.lock();
    answers->are_complete = true;
    answers_.notify();
    answers_.wait(answers, dropped_.get_token(), std::chrono::steady_clock::now() + best_before,
                  [](const Answers& now) { return !now.source; });
    auto unclaimed = std::exchange(answers->source, std::nullopt);
    answers.unlock();
    unclaimed.reset();
    line_->lock()->held -= is_download_;
    line_->notify();
}

void AskedAhead::put_questions(SftpClient& sftp) {
    const auto found =
        remote_status(sftp, path_, is_download_ ? Links::follow : Links::keep, dropped_.get_token());
    if (!found && found.error().unanswered)
        return;
    {
        const auto line = line_->lock();
        line->quickest = std::min(line->quickest, clock_.monotonic() - asked_at_);
    }
    answers_.lock()->status = found;
    answers_.notify();
    // Opening a pipe would hold the server's process for ever.
    if (!is_download_ || !found || found->kind != FileStatus::Kind::regular)
        return;
    if (auto source = open_source(sftp, found->size))
        answers_.lock()->source.emplace(*std::move(source));
}

std::optional<RemoteFile> AskedAhead::open_source(SftpClient& sftp, std::uint64_t size) {
    const auto stop = dropped_.get_token();
    auto source = sftp.open(path_, OpenMode::read, {}, stop);
    if (!source)
        return std::nullopt;
    source->expect_size(size);
    if (size > most_fetched)
        return *std::move(source);

    const auto start = clock_.monotonic();
    (void)source->fetch_start(stop); // if this fails, so will the job's own read
    const auto line = line_->lock();
    line->pace.note(under_way_, clock_.monotonic() - start, line->quickest);
    return *std::move(source);
}

std::optional<Found> AskedAhead::status(const std::shared_ptr<SftpClient>& sftp, const std::string& path,
                                        Links links, const std::stop_token& stop) {
    if (path != path_ || (links == Links::follow) != is_download_)
        return std::nullopt;
    auto answers = answers_.lock();
    answers_.wait(answers, stop, std::chrono::steady_clock::now() + best_before,
                  [](const Answers& now) { return now.status || now.are_complete; });
    auto status = std::exchange(answers->status, std::nullopt);
    return is_current(sftp) ? status : std::nullopt;
}

std::optional<RemoteFile> AskedAhead::source(const std::shared_ptr<SftpClient>& sftp,
                                             const std::stop_token& stop) {
    auto answers = answers_.lock();
    answers_.wait(answers, stop, std::chrono::steady_clock::now() + best_before,
                  [](const Answers& now) { return now.are_complete; });
    auto source = std::move(answers->source);
    answers->source.reset();
    answers_.notify();
    answers.unlock();
    if (!is_current(sftp))
        return std::nullopt;
    return source;
}

bool AskedAhead::is_current(const std::shared_ptr<SftpClient>& sftp) const {
    const bool is_same_client = !sftp_.owner_before(sftp) && !sftp.owner_before(sftp_);
    return is_same_client && !watch_.has_changed() && clock_.monotonic() - asked_at_ < best_before;
}

void LookAhead::ask_for_next(const std::string& session_id, const std::shared_ptr<SftpClient>& sftp,
                             const Scheduler::Waiting& waiting, std::span<const TransferJob> running) {
    auto& [asked, line] = sessions_[session_id];
    std::erase_if(asked, [&](const auto& entry) {
        const bool is_stale = !entry.second->is_current(sftp);
        if (is_stale)
            entry.second->drop();
        return is_stale;
    });

    auto large_files = static_cast<std::size_t>(std::ranges::count_if(running, is_large));
    for (std::size_t behind = 0; const auto& [place, job] : waiting) {
        const auto record = *line->lock();
        const auto most = is_download(*job) ? record.most_files : most_targets;
        if (behind >= most || large_files >= most_large_files || record.under_way >= record.pace.amount())
            return;
        if (!asked.contains(job->jobId)) {
            const auto next = std::make_shared<AskedAhead>(*job, sftp, clock_, line);
            asked.emplace(job->jobId, next);
            tasks::spawn([next, sftp] { next->ask(sftp); });
        }
        ++behind;
        large_files += is_large(*job);
    }
}

std::shared_ptr<AskedAhead> LookAhead::take(const TransferJob& job) {
    const auto session = sessions_.find(job.sessionId);
    if (session == sessions_.end())
        return nullptr;
    const auto taken = session->second.asked.extract(job.jobId);
    return taken ? taken.mapped() : nullptr;
}

void LookAhead::drop(const TransferJob& job) {
    if (const auto dropped = take(job))
        dropped->drop();
}

SharedLineRecord LookAhead::make_room(const std::string& session_id) {
    auto& [all_asked, line] = sessions_[session_id];
    for (const auto& [job_id, asked] : std::exchange(all_asked, {}))
        asked->drop();
    return line;
}

void LookAhead::drop_session(const std::string& session_id) {
    make_room(session_id);
    sessions_.erase(session_id);
}

void LookAhead::drop_all() {
    while (!sessions_.empty())
        drop_session(std::string(sessions_.begin()->first));
}

} // namespace velith::sftp
