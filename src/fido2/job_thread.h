#pragma once

#include "utils/guarded.h"
#include "utils/result.h"
#include "utils/tasks.h"

#include <deque>
#include <string>

namespace velith::fido2 {

// A thread that runs jobs one at a time, in the order in which they were queued. When this object goes, the
// thread does what is still queued and ends.
class JobThread {
  public:
    enum class Failure : std::uint8_t {
        not_running,
        died,     // the job threw
        given_up, // by the caller; the job runs all the same
    };

    // What the thread logs about itself. Empty texts aren't logged.
    struct Lines {
        std::string_view started = {};
        std::string_view stopped = {};
        std::string_view job_threw = {};
    };

    // Nothing when the system has no thread to give.
    static std::unique_ptr<JobThread> start(std::string name, Lines lines);
    ~JobThread();

    // Waits for the result. The job must own all that it uses, since it may outlive the wait.
    template <class Job, class Value = std::invoke_result_t<Job>>
    Result<Value, Failure> run(Job job, const std::stop_token& stop = {}) {
        struct Reply {
            std::optional<Value> value;
            tasks::Event done;
        };

        const auto reply = std::make_shared<Reply>();
        if (!queue({[reply, job = std::move(job)]() mutable { reply->value.emplace(job()); },
                    {reply, &reply->done}}))
            return Fail(Failure::not_running);
        if (!reply->done.wait(stop))
            return Fail(Failure::given_up);
        if (!reply->value)
            return Fail(Failure::died);
        return std::move(*reply->value);
    }

  private:
    struct Queued {
        std::move_only_function<void()> job;
        std::shared_ptr<tasks::Event> done;
    };

    struct Queue {
        std::deque<Queued> jobs;
        bool is_closed = false;
    };

    JobThread() = default;

    static void serve(Watched<Queue>& queue, const Lines& lines);
    bool queue(Queued job);

    std::shared_ptr<Watched<Queue>> queue_ = std::make_shared<Watched<Queue>>(Rank::hid_worker);
};

} // namespace velith::fido2
