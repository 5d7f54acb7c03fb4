/*
 * Runs queued jobs on one detached thread. Callers add jobs under the queue's lock and wake serve,
 * which takes them from the front and sets each job's event when it is finished. Destruction only
 * closes the queue; it doesn't wait for the thread.
 */
#include "fido2/job_thread.h"

#include "utils/log.h"

#include <pthread.h>
#include <thread>

namespace velith::fido2 {

static void tell(log::Level level, std::string_view line) {
    if (!line.empty() && log::is_on(level))
        log::write(level, line);
}

std::unique_ptr<JobThread> JobThread::start(std::string name, Lines lines) {
    std::unique_ptr<JobThread> thread(new JobThread);
    try {
        // The thread shares ownership of the queue, so it can go on after the JobThread is gone.
        // The texts in lines are only views and must live as long as the thread.
        std::thread([queue = thread->queue_, name = std::move(name), lines] {
            pthread_setname_np(pthread_self(), name.substr(0, 15).c_str()); // Linux takes no more
            serve(*queue, lines);
        }).detach();
    } catch (const std::system_error&) {
        return nullptr;
    }
    return thread;
}

JobThread::~JobThread() {
    const auto queue = queue_->lock();
    queue->is_closed = true;
    queue_->notify();
}

bool JobThread::queue(Queued job) {
    const auto queue = queue_->lock();
    if (queue->is_closed)
        return false;
    queue->jobs.push_back(std::move(job));
    queue_->notify();
    return true;
}

void JobThread::serve(Watched<Queue>& queue, const Lines& lines) {
    tell(log::Level::info, lines.started);
    for (;;) {
        auto held = queue.lock();
        queue.wait(held, {}, {}, [](const Queue& now) { return now.is_closed || !now.jobs.empty(); });
        // Empty after the wait means closed: a closed queue is still worked off first.
        if (held->jobs.empty())
            break;
        auto [job, done] = std::move(held->jobs.front());
        held->jobs.pop_front();
        // Others can queue jobs while this one runs.
        held.unlock();
        try {
            job();
        } catch (...) {
            tell(log::Level::error, lines.job_threw);
        }
        job = nullptr; // wipes a PIN that the job held, before its caller learns that it is done
        // Set after a throw too, or the caller would wait on; it then finds no value and reports
        // died.
        done->set();
    }
    tell(log::Level::info, lines.stopped);
}

} // namespace velith::fido2
