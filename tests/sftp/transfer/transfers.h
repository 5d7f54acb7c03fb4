/*
 * Sets up a small program with SFTP sessions between two temporary folders, and lets tests run
 * transfer jobs and watch them. start subscribes to a job's events before it queues the job; the
 * events are collected as texts in heard_, while outcome polls the stored job until it has come to
 * rest. A test acts at a known point either through hold_midway, which blocks the job inside its
 * own progress event until go_on_ is set, or through HoldingServer, which keeps back requests by
 * path. Stalls are measured on a clock that tests move by hand.
 */
#pragma once

#include "sftp/commands/commands.h"
#include "sftp/manager/manager.h"
#include "sftp/watcher/watcher.h"
#include "ssh/connect/update_gate.h"
#include "support/comes_true.h"
#include "support/kept_app.h"
#include "support/moved_clock.h"
#include "support/program_end.h"
#include "support/scripted_sftp_server.h"
#include "support/temporary_folder.h"
#include "utils/files.h"
#include "utils/log.h"

#include <fmt/format.h>
#include <fstream>
#include <list>
#include <random>
#include <sys/time.h>

namespace velith::sftp {

using namespace std::chrono_literals;
using enum JobStatus;
using enum SftpTransferDirection;
using Path = std::filesystem::path;
using Texts = std::vector<std::string>;

// Throws instead of returning false, so that a test ends here and doesn't go on in a state it
// never reached.
inline void until(const std::function<bool()>& condition) {
    if (!support::comes_true(condition))
        throw std::runtime_error("it did not come about");
}

// An existing file is emptied and written again, not replaced, so it keeps its permissions and its
// hard links.
inline void put(const Path& file, std::string_view content) {
    std::filesystem::create_directories(file.parent_path());
    std::ofstream(file) << content;
}

inline void put(const Path& file, std::string_view content, time_t modified) {
    put(file, content);
    // The date is set after the writing, which would itself set the present time. Both times get
    // whole seconds.
    const timeval times[] = {{modified, 0}, {modified, 0}};
    ::utimes(file.c_str(), times);
}

inline std::string content_of(const Path& file) {
    // A file that can't be read gives a text too, so that a comparison fails readably and without
    // an exception.
    return read_file(file).value_or("(missing)");
}

inline mode_t permissions_of(const Path& path) {
    return static_cast<mode_t>(status(path).permissions());
}

inline time_t date_of(const Path& file) {
    // The zeroes remain where stat fails, so a missing file has the date 0.
    struct stat status{};

    ::stat(file.c_str(), &status);
    return status.st_mtime;
}

inline std::size_t entries_in(const Path& folder) {
    // Hidden files count as well, so that forgotten temporary ones show; subfolders are not
    // entered.
    return static_cast<std::size_t>(std::ranges::distance(std::filesystem::directory_iterator(folder)));
}

// The size is also the seed: noise(900'000) can be made again for a comparison, and a shorter
// noise is not the beginning of a longer one.
inline std::string noise(std::size_t size) {
    // The spare bytes let the last number run over the end: for a size of 10 the second one covers
    // bytes 8 to 15, and resize cuts back to 10.
    std::string bytes(size + 8, '\0');
    std::mt19937_64 random(size);
    for (std::size_t at = 0; at < size; at += 8) {
        const auto number = random();
        std::memcpy(&bytes[at], &number, 8);
    }
    bytes.resize(size);
    return bytes;
}

inline std::uint64_t offset_of(const support::SftpRequest& write) {
    auto fields = write.fields();
    // The handle comes first in the packet and has to be read to get to the offset.
    fields.text();
    return fields.number<std::uint64_t>();
}

// The real server, but that it keeps back what is asked about a path that is held.
class HoldingServer : public support::ScriptedSftpServer {
  public:
    // The holds are made before the base class, whose script needs them while holds_ doesn't exist
    // yet.
    HoldingServer() : HoldingServer(std::make_shared<Holds>()) {}

    void hold(const Path& path) {
        std::lock_guard lock(holds_->mutex);
        // The empty list marks the path as held before a request has come.
        holds_->requests[path];
    }

    // Until a job stands there.
    void await_held(const Path& path) {
        until([&] {
            std::lock_guard lock(holds_->mutex);
            // Throws for a path that was never held.
            return !holds_->requests.at(path).empty();
        });
    }

    void release(const Path& path) {
        std::unique_lock lock(holds_->mutex);
        // Taking the entry out under the lock lets later requests through at once. Those kept are
        // then passed on in their order, with the lock free again for the script. The path must be
        // held.
        const auto kept = holds_->requests.extract(path);
        lock.unlock();
        for (const auto& request : kept.mapped())
            pass_on(request);
    }

  private:
    struct Holds {
        std::mutex mutex;
        std::map<std::string, std::vector<support::SftpRequest>> requests;
    };

    // The script has its own share of the holds, because the base class outlives holds_ and could
    // still call it. It keeps a request by leaving it unanswered; nullopt hands the request to the
    // real server.
    explicit HoldingServer(std::shared_ptr<Holds> holds)
        : ScriptedSftpServer([holds](support::SftpRequest& request) -> std::optional<Bytes> {
              std::lock_guard lock(holds->mutex);
              const auto held = holds->requests.find(request.subject());
              if (held == holds->requests.end())
                  return std::nullopt;
              held->second.push_back(request);
              return silence;
          }),
          holds_(holds) {}

    std::shared_ptr<Holds> holds_;
};

// The program as far as it transfers, with the session "s". Both sides are folders of this computer.
class Transfers : public testing::Test {
  protected:
    Transfers() {
        log::set_level(log::Level::error);
        register_commands(commands_);
        open_session("s", server_.client());
    }

    ~Transfers() override {
        // Comes first, because a job that stands in its progress event would otherwise never end,
        // and the wait below would run out.
        go_on_->set();
        sessions_.close_all_for_owner(1'000);
        server_.hang_up();
        until([&] { return std::ranges::count(queue_.list_all_jobs(), Running, &TransferJob::status) == 0; });
    }

    void open_session(const std::string& id, std::shared_ptr<SftpClient> client,
                      const std::string& hostname = {}) {
        const auto session = std::make_shared<StoredSftpSession>(
            SftpSessionInfo{.sessionId = id, .hostname = hostname}, std::move(client));
        // value throws if the session isn't taken, so that no test runs without it.
        sessions_.add_session_for_owner(sessions_.owner_epoch(), session).value();
    }

    // Of the file with that name on both sides.
    TransferJob job(const std::string& id, SftpTransferDirection direction, const std::string& name,
                    std::optional<ConflictPolicy> policy = {}, const std::string& session_id = "s") {
        std::error_code missing;
        // The size is that of this moment: a file changed later leaves the job with the old one,
        // and a missing file leaves it with none.
        const auto size = file_size(direction == Upload ? here_ / name : there_ / name, missing);
        return {.jobId = id,
                .sessionId = session_id,
                .direction = direction,
                .localPath = here_ / name,
                .remotePath = there_ / name,
                .totalBytes = missing ? std::nullopt : std::optional(size),
                .conflictPolicy = policy};
    }

    Path source(SftpTransferDirection direction) { return (direction == Upload ? here_ : there_).path(); }

    Path target(SftpTransferDirection direction) { return (direction == Upload ? there_ : here_).path(); }

    // Queues it, and hears its events from the first.
    void start(const TransferJob& job) {
        const auto& id = job.jobId;
        // The listeners come before enqueue, as the job may start at once. They store texts such
        // as "running", "question" or "131072/300000". Start an id only once, since a second call
        // would record each event twice; repeat a job with retry_job.
        listen<JobStatusPayload>("sftp-job-status-", id, [](auto& now) { return json::word_of(now.status); });
        listen<JobConflictPayload>("sftp-job-conflict-", id, [](auto&) { return "question"; });
        listen<JobProgressPayload>("sftp-job-progress-", id, [](auto& now) {
            return fmt::format("{}/{}", now.transferredBytes, now.totalBytes.value());
        });
        queue_.enqueue(job);
    }

    // The job will stand still after its first bytes, until go_on_ is set. Waiting for the result waits until
    // it does.
    std::shared_ptr<tasks::Event> hold_midway(const std::string& id) {
        // Must be called before the start, or the first progress may be missed. The handler holds
        // up whoever sends the event, and with it the job. Nothing here resets go_on_, so a job
        // that reports after it was set isn't held.
        const auto arrived = std::make_shared<tasks::Event>();
        subscriptions_.push_back(app_.listen("sftp-job-progress-" + id, [arrived, go_on = go_on_](auto&) {
            arrived->set();
            go_on->wait();
        }));
        return arrived;
    }

    void start_and_hold_midway(const TransferJob& job) {
        const auto arrived = hold_midway(job.jobId);
        start(job);
        // An empty file reports no progress, so this would not return for one.
        arrived->wait();
    }

    void start_and_lose_midway(const TransferJob& job) {
        start_and_hold_midway(job);
        // The server has to be gone before the job goes on, or the job might still get further.
        server_.real.kill();
        go_on_->set();
        EXPECT_EQ(outcome(job.jobId), "failed: IO error: The connection to the server was lost");
    }

    TransferJob stored(const std::string& id) {
        // The result is a copy that doesn't follow later changes, so ask again for the present
        // state.
        const auto jobs = queue_.list_all_jobs();
        const auto found = std::ranges::find(jobs, id, &TransferJob::jobId);
        return found == jobs.end() ? throw std::runtime_error("no job " + id) : *found;
    }

    // Waits until it neither runs nor waits for a slot: its status, with the message if it has one.
    std::string outcome(const std::string& id) {
        until([&] {
            // Any other status ends the wait, so "paused" and "conflict" are outcomes too.
            const auto status = stored(id).status;
            return status != Queued && status != Running;
        });
        const auto job = stored(id);
        return std::string(json::word_of(job.status)) + (job.errorMessage ? ": " + *job.errorMessage : "");
    }

    void let_requests_time_out(support::MovedClock& clients_clock, const std::string& id) {
        // The clock is moved at each look, because a request sent after one jump has its whole
        // time before it again.
        until([&] {
            clients_clock.move_by(10s);
            return stored(id).status != Running;
        });
    }

    std::string run(const TransferJob& job) {
        start(job);
        return outcome(job.jobId);
    }

    // Whoever waits for an answer looks at the clocks again and again. Here each look finds the answer
    // overdue, so that the job asks when the server was last heard.
    void set_last_heard(SftpClient& client,
                        std::function<std::chrono::steady_clock::time_point()> last_heard) {
        client.set_timeout(0ms);
        client.set_last_heard([looks = looks_, last_heard = std::move(last_heard)] {
            // Counted for each thread, so that pass_time can tell whether every running job has
            // looked.
            ++(*looks->lock())[std::this_thread::get_id()];
            return std::optional(last_heard());
        });
    }

    // Lets time pass, and waits until each running job has looked at the clocks since. One that hadn't would
    // be taken for stalled.
    void pass_time(support::MovedClock& clients_clock, std::chrono::milliseconds time) {
        // The requests' clock always jumps far, so that open requests are overdue, while only the
        // given time passes on the clock for stalls.
        clients_clock.move_by(10s);
        clock_.move_by(time);
        // Cleared after both clocks have moved, so that the looks counted from here on include one
        // begun at the new time.
        looks_->lock()->clear();
        until([&] {
            // Counted anew at each look, as a job may end meanwhile and would never look again.
            const auto running = std::ranges::count(queue_.list_all_jobs(), Running, &TransferJob::status);
            // A look is over once the next one begins.
            return std::ranges::count_if(*looks_->lock(), [](auto& of) { return of.second > 1; }) >= running;
        });
    }

    Texts heard(const std::string& id) {
        const auto all = heard_->lock();
        Texts texts;
        for (const auto& [job_id, text] : *all)
            if (job_id == id)
                texts.push_back(text);
        return texts;
    }

    Texts heard_statuses(const std::string& id) {
        auto texts = heard(id);
        // Only progress is told with a slash, as in "5/0".
        std::erase_if(texts, [](const std::string& text) { return text.contains('/'); });
        return texts;
    }

    // The ids, in the order of their starts.
    Texts started() {
        const auto all = heard_->lock();
        Texts ids;
        // A job that was retried appears once for each start, and only jobs queued through start
        // are heard at all.
        for (const auto& [job_id, text] : *all)
            if (text == "running")
                ids.push_back(job_id);
        return ids;
    }

    // The command's answer: JSON, or a text without its quotes.
    std::string call(const std::string& name, const std::map<std::string, std::string>& arguments) {
        return call(name, json::to_text(arguments));
    }

    std::string call(const std::string& name, const std::string& text) {
        auto answer = commands_.run(*commands_.find(name), name, app_, window_, text).text.reveal();
        return json::read<std::string>(answer).value_or(answer);
    }

    static support::MovedClock& kept_clock() {
        // The clocks are never freed, and a list doesn't move its elements, so the reference stays
        // valid for a run that outlives its test.
        static auto* clocks = new std::list<support::MovedClock>;
        return clocks->emplace_back();
    }

    // Members are built in this order and destroyed in reverse. app_ needs data_, sessions_ needs
    // app_ and clock_, and queue_ belongs to sessions_, so they can't change places.
    support::TemporaryFolder here_;
    support::TemporaryFolder there_;
    support::TemporaryFolder data_;
    HoldingServer server_;
    support::MovedClock& clock_ = kept_clock(); // no job stalls because the machine is busy
    shell::App app_ = support::kept_app({.data = data_.path()});
    ssh::UpdateGate& gate_ = app_.manage<ssh::UpdateGate>();
    FileWatcherManager& watchers_ = app_.manage<FileWatcherManager>();
    // A job stalls after one second on clock_, so tests that don't want this call pass_time with
    // less.
    SftpSessionManager& sessions_ = app_.manage<SftpSessionManager>(app_, StallLimit{1s, &clock_, 1min});
    TransferQueue& queue_ = sessions_.transfer_queue();
    // Shared with the handlers: a run that has stalled may outlive the test.
    const std::shared_ptr<tasks::Event> go_on_ = std::make_shared<tasks::Event>();

  private:
    // Turns each event into a text and stores it under the job's id. The handler captures a share
    // of heard_ and not the fixture, so it can still run when the fixture is gone.
    template <class Payload>
    void listen(const std::string& event, const std::string& id, auto tell) {
        subscriptions_.push_back(app_.listen(event + id, [heard = heard_, id, tell](const std::string& text) {
            const auto payload = json::read<Payload>(text).value();
            heard->lock()->emplace_back(id, tell(payload));
        }));
    }

    shell::Window window_{nullptr};
    shell::Commands commands_;
    using Heard = Guarded<std::vector<std::pair<std::string, std::string>>>; // a job's id, and what it told
    const std::shared_ptr<Heard> heard_ = std::make_shared<Heard>(Rank::outbox);
    using Looks = Guarded<std::map<std::thread::id, int>>; // how many each thread has begun
    const std::shared_ptr<Looks> looks_ = std::make_shared<Looks>(Rank::log);
    // Declared last and so destroyed first: the handlers are taken away while the app still
    // exists.
    std::vector<shell::Subscription> subscriptions_;
};

class EitherWay : public Transfers, public testing::WithParamInterface<SftpTransferDirection> {
  protected:
    // Must stay above from_ and to_, which are computed from it. For a download from_ is there_
    // and to_ is here_.
    const SftpTransferDirection way_ = GetParam();
    const Path from_ = source(way_);
    const Path to_ = target(way_);
};

} // namespace velith::sftp
