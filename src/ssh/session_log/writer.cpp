/*
 * Writes a session's output to disk in a task of its own, so that a slow disk holds up the session
 * only when the queue between them is full. SessionLog::write adds chunks to LogQueue, and run
 * takes them out in order and passes them to LogFile. Closing lets the writer finish what is
 * queued, while stopping drops it; neither waits for the writer, which wait_closed does. Events
 * are sent without holding the queue's lock.
 */
#include "ssh/session_log/writer.h"

#include "ssh/session_log/file_name.h"
#include "utils/guarded.h"
#include "utils/log.h"
#include "utils/tasks.h"

#include <deque>

namespace velith::ssh::session_log {

using Kind = WriterEvent::Kind;

// What a session shares with the thread that writes its log.
struct LogQueue {
    static constexpr std::size_t most_chunks = 64;

    struct State {
        std::deque<Bytes> chunks;
        bool is_closed = false; // takes no more
        bool is_stopped = false;
    };

    LogQueue(WriterEvents events, std::chrono::steady_clock::duration timeout)
        : events(std::move(events)), timeout(timeout) {}

    void end(bool at_once) {
        auto now = state.lock();
        now->is_closed = true;
        // An earlier stop survives the close that follows when the SessionLog is destroyed.
        // is_stopped implies is_closed, so waiting for is_closed covers both.
        now->is_stopped |= at_once;
        state.notify();
    }

    Watched<State> state{Rank::session_logs};
    tasks::Event done;
    const WriterEvents events;
    const std::chrono::steady_clock::duration timeout;
};

namespace {

Result<void, IoError> write_chunk(LogFile& file, const LogQueue& queue, ByteView chunk) {
    // A chunk is not split: with 49,999,000 bytes written, one of 2,000 goes whole into the next
    // part.
    if (!file.has_room_for(chunk.size())) {
        TRY(file.start_part());
        queue.events({Kind::new_part, file.path().string()});
    }
    return file.write(chunk);
}

Result<void, IoError> write_until_end(LogFile& file, LogQueue& queue) {
    for (;;) {
        auto state = queue.state.lock();
        // Nothing is queued, so the time is used to bring the file up to date. The lock is
        // released meanwhile, since the session's write needs it, and the wait below looks at the
        // queue again.
        if (state->chunks.empty() && !state->is_stopped) {
            state.unlock();
            TRY(file.flush());
            state = queue.state.lock();
        }
        queue.state.wait(state, {}, {}, [](const auto& now) { return now.is_closed || !now.chunks.empty(); });
        if (state->is_stopped) {
            state.unlock();
            if (const auto flushed = file.flush(); !flushed)
                log::warn("[SessionLog] Last flush before the stop failed: {}", flushed.error().text);
            queue.events({Kind::stopped, {}});
            return {};
        }
        // Closed and drained. The file's buffer is empty too, as the queue was already empty at
        // the flush above.
        if (state->chunks.empty())
            return {};
        const Bytes chunk = std::move(state->chunks.front());
        state->chunks.pop_front();
        queue.state.notify();
        state.unlock();
        TRY(write_chunk(file, queue, chunk));
    }
}

void run(LogFile file, LogQueue& queue) {
    const auto written = write_until_end(file, queue);
    if (written)
        return;
    // Closed before the event is sent, so that a session waiting for room in the queue is released
    // at once.
    queue.end(true);
    log::warn("[SessionLog] Writing the log failed: {}", written.error().text);
    queue.events({Kind::failed, describe(written.error())});
}

} // namespace

void Control::close() const {
    queue_->end(false);
}

void Control::stop() const {
    queue_->end(true);
}

bool Control::wait_closed(std::chrono::steady_clock::time_point deadline) const {
    return queue_->done.wait({}, deadline);
}

SessionLog::~SessionLog() {
    if (queue_)
        queue_->end(false);
}

bool SessionLog::write(ByteView bytes, bool may_wait) {
    auto state = queue_->state.lock();
    const auto deadline =
        std::chrono::steady_clock::now() + (may_wait ? queue_->timeout : std::chrono::seconds(0));
    const bool is_ready = queue_->state.wait(state, {}, deadline, [](const auto& now) {
        return now.is_closed || now.chunks.size() < LogQueue::most_chunks;
    });
    // The wait also succeeds when the queue is closed, so this comes before is_ready.
    if (state->is_closed)
        return false;
    if (is_ready) {
        state->chunks.emplace_back(bytes.begin(), bytes.end());
        queue_->state.notify();
        return true;
    }
    // Chunks already queued are still written. The queue stays open here: the caller must drop the
    // log on false, as RegisteredLog does, and that closes it.
    state.unlock();
    if (may_wait) {
        log::warn("[SessionLog] The disk did not keep up; the log ends here");
        queue_->events({Kind::failed, "The disk did not keep up with the session, so its log ends here."});
    } else {
        log::warn("[SessionLog] The disk did not keep up at the end; the log ends here");
        queue_->events(
            {Kind::failed, "The disk did not keep up with the end of the session, so its log ends early."});
    }
    return false;
}

Result<OpenLog, std::string> open(const std::filesystem::path& folder, std::string_view host_name,
                                  WriterEvents events, Strictness strictness, const WriterSetting& setting) {
    auto file = LogFile::create(folder, file_stem(host_name, setting.clock), strictness, setting.limits);
    if (!file)
        return Fail(describe(file.error()));
    const auto queue = std::make_shared<LogQueue>(std::move(events), setting.timeout);
    OpenLog opened{SessionLog(queue), file->path()};
    tasks::spawn([queue, file = std::move(*file)] mutable {
        run(std::move(file), *queue); // closes the file
        queue->done.set();
    });
    return opened;
}

} // namespace velith::ssh::session_log
