/*
 * Checks that a queue asks the server about waiting downloads and uploads ahead of their turn, and
 * that what it learns early never leads to a wrong result. Most tests hold two uploads midway,
 * wait until the early requests have been seen, change something on the server's side, and then
 * set go_on_ to let the jobs run. The outcomes and the server's record of requests show whether an
 * early answer was used, dropped or asked for again. The last test uses a slow server to end
 * transfers while many requests are under way.
 */
#include "transfers.h"

namespace velith::sftp {

namespace {

using support::ScriptedSftpServer;
using support::SftpRequest;

// Every request takes its time to the server, though many can be under way.
class DistantServer : public ScriptedSftpServer {
  public:
    // The line is made before the base class, because the request handler given to the base and
    // the carrying thread both need the same one.
    DistantServer() : DistantServer(std::make_shared<Line>(Rank::ssh_connection)) {}

  private:
    using Line = Watched<std::deque<std::pair<std::chrono::steady_clock::time_point, SftpRequest>>>;

    explicit DistantServer(const std::shared_ptr<Line>& line)
        : ScriptedSftpServer([line](SftpRequest& request) {
              // The handler stamps the request and returns at once, so delays overlap: ten
              // requests that come together are all passed on after about 10 ms, not after 100 ms.
              line->lock()->emplace_back(std::chrono::steady_clock::now() + 10ms, request);
              line->notify();
              return silence;
          }),
          carrying_([this, line](const std::stop_token& stop) {
              for (;;) {
                  auto requests = line->lock();
                  // A false result means that a stop was requested, which is how the thread ends.
                  if (!line->wait(requests, stop, {}, [](auto& now) { return !now.empty(); }))
                      return;
                  const auto [due, request] = std::move(requests->front());
                  requests->pop_front();
                  // Unlocked before the sleep, or the handler could not add requests while this
                  // one is on its way.
                  requests.unlock();
                  std::this_thread::sleep_until(due);
                  pass_on(request);
              }
          }) {}

    // As a member of the derived class it is stopped and joined before the base is destroyed, and
    // pass_on needs the base.
    std::jthread carrying_;
};

class LookAheads : public Transfers {
  protected:
    // Two uploads stand midway, so that nothing else runs, and the given jobs wait behind them.
    void queue_behind_two(std::vector<TransferJob> jobs) {
        // Each upload is given its hold before it is queued, and the waits come after. The other
        // way round an upload could run past its midpoint, or the test would wait for jobs that
        // nobody has started.
        std::vector<std::shared_ptr<tasks::Event>> arrivals;
        for (const auto id : {"second", "first"}) {
            put(here_ / id, id);
            arrivals.push_back(hold_midway(id));
            // Each upload goes to the front, so the loop names "second" before "first" to end with
            // first, second and then the given jobs.
            jobs.insert(jobs.begin(), job(id, Upload, id));
        }
        queue_.enqueue_batch({}, std::move(jobs));
        for (const auto& arrival : arrivals)
            arrival->wait();
    }

    // Counts requests of every type that name the path, not just lstat, so looking at a file and
    // then opening it counts as two.
    std::size_t questions_about(const Path& path) {
        return std::ranges::count(server_.requests(), path.native(), &SftpRequest::subject);
    }
};

// What stands in the file's place once the early look is out of date.
enum class Change { replaced, gone, link, folder, pipe };
// Who makes the change: someone working on the disk directly, this program's own client on the
// file itself, or the same client on the folder above it.
enum class By { another_before_long, velith, velith_above };

class ChangesAhead : public LookAheads,
                     public testing::WithParamInterface<std::tuple<SftpTransferDirection, Change, By>> {
  protected:
    void make(Change change, const Path& path) {
        // The folder is made even when the file is to be gone, because bring_about renames it as a
        // whole in two of its three ways.
        create_directory(path.parent_path());
        switch (change) {
        case Change::replaced: return put(path, "new");
        case Change::gone: return;
        // The link leads to a regular file with the new text, so a download that follows it gets
        // "new", while an upload has to refuse it.
        case Change::link: put(there_ / "linked", "new"); return create_symlink(there_ / "linked", path);
        case Change::folder: return (void)create_directory(path);
        case Change::pipe: return (void)::mkfifo(path.c_str(), 0600);
        }
    }

    void bring_about(By by) {
        const auto client = sessions_.get_active_sftp("s").value();
        if (by == By::velith) {
            // The result of the rename is dropped on purpose: for Change::gone there is no new/a,
            // and removing the old file is already the whole change.
            client->remove(there_ / "d/a").value();
            (void)client->rename(there_ / "new/a", there_ / "d/a");
        } else if (by == By::velith_above) {
            // The file's own path is never named here, so an early answer about d/a has to be
            // given up because of a rename of its parent.
            client->rename(there_ / "d", there_ / "before").value();
            client->rename(there_ / "new", there_ / "d").value();
        } else {
            rename(there_ / "d", there_ / "before");
            rename(there_ / "new", there_ / "d");
            // No request of the client tells of this change, so age alone can make the early
            // answer invalid, and the clock is moved by 2 s.
            clock_.move_by(2s);
        }
    }
};

} // namespace

// Gives 2 x 5 x 3 = 30 cases.
INSTANTIATE_TEST_SUITE_P(Transfers, ChangesAhead,
                         testing::Combine(testing::Values(Upload, Download),
                                          testing::Values(Change::replaced, Change::gone, Change::link,
                                                          Change::folder, Change::pipe),
                                          testing::Values(By::another_before_long, By::velith,
                                                          By::velith_above)));

TEST_P(ChangesAhead, AreSeenByTheJob) {
    const auto [way, change, by] = GetParam();
    put(here_ / "d/a", "mine");
    put(there_ / "d/a", "old");
    make(change, there_ / "new/a");
    queue_behind_two({job("1", way, "d/a", ConflictPolicy::Overwrite)});
    if (way == Download)
        server_.await(PacketType::read, 2); // its bytes, and the end
    // The early look must have happened before the change. Otherwise the job would meet the new
    // state anyway and the test would prove nothing. An upload asks about the path once, a
    // download twice.
    until([&] { return questions_about(there_ / "d/a") == (way == Upload ? 1 : 2); });
    support::settle(*sessions_.get_active_sftp("s").value());

    bring_about(by);
    go_on_->set();
    const auto path = (there_ / "d/a").native();
    // The first map is for uploads and the second for downloads, chosen below by a bool used as
    // index. They differ where a file is gone, which an upload simply creates, and where a link
    // stands, which a download follows.
    const std::map<Change, std::string> outcomes[] = {
        {{Change::replaced, "completed"},
         {Change::gone, "completed"},
         {Change::link, "failed: Invalid input: Refusing to upload through a symbolic link: " + path},
         {Change::folder, "failed: IO error: Failed to create remote file: it is a folder"},
         {Change::pipe, "failed: Invalid input: Not a regular file: " + path}},
        {{Change::replaced, "completed"},
         {Change::gone, "failed: IO error: Failed to open remote file: No such file"},
         {Change::link, "completed"},
         {Change::folder, "failed: Directory transfer not supported yet."},
         {Change::pipe, "failed: Invalid input: Not a regular file: " + path}}};
    EXPECT_EQ(outcome("1"), outcomes[way == Download].at(change));
    if (outcome("1") == "completed")
        EXPECT_EQ(content_of(target(way) / "d/a"), way == Upload ? "mine" : "new");
}

TEST_F(LookAheads, AFileThatHasJustAppearedThereIsAskedAbout) {
    put(here_ / "a", "new");
    queue_behind_two({job("1", Upload, "a")});
    until([&] { return questions_about(there_ / "a") == 1; });
    support::settle(*sessions_.get_active_sftp("s").value());
    // The early answer said that nothing was there. Had the job relied on it, it would have
    // written over this file without asking. The clock is not moved, so the answer is still fresh
    // when it turns wrong.
    put(there_ / "a", "old");
    go_on_->set();
    EXPECT_EQ(outcome("1"), "conflict");
    EXPECT_EQ(content_of(there_ / "a"), "old");
}

TEST_F(LookAheads, AnOverwritingUploadTakesTheEarlyAnswerToo) {
    put(here_ / "a", "new");
    put(there_ / "a", "old one");
    queue_behind_two({job("1", Upload, "a", ConflictPolicy::Overwrite)});
    until([&] { return questions_about(there_ / "a") == 1; });
    support::settle(*sessions_.get_active_sftp("s").value());
    go_on_->set();
    EXPECT_EQ(outcome("1"), "completed");
    const auto looks = server_.requests(PacketType::lstat);
    // One lstat for the path in the whole run means that the job used the early answer instead of
    // asking again.
    EXPECT_EQ(std::ranges::count(looks, (there_ / "a").native(), &SftpRequest::subject), 1);
}

TEST_F(LookAheads, ThirtyTwoFilesAreOpenAheadForTwoSeconds) {
    std::vector<TransferJob> jobs;
    for (int i = 0; i < 100; ++i) {
        const auto name = std::to_string(i);
        put(there_ / name, name);
        jobs.push_back(job(name, Download, name));
    }
    queue_behind_two(std::move(jobs));
    server_.await(PacketType::open, 32 + 2); // with the two that are written
    // The files opened ahead are closed again although none of their jobs has had its turn, which
    // leaves the handles of the two held uploads.
    until([&] { return server_.real.open_below(there_.path()) == 2; });
    // Counted again after the closing: still 34 of the 102 files, so giving up those handles did
    // not set off another round of opening.
    EXPECT_EQ(server_.requests(PacketType::open).size(), 32 + 2);
    go_on_->set();
    for (int i = 0; i < 100; ++i)
        EXPECT_EQ(outcome(std::to_string(i)), "completed");
}

TEST_F(LookAheads, BehindLargeFilesNothingIsAsked) {
    put(there_ / "large", noise(100'000));
    put(there_ / "small", "text");
    queue_behind_two({job("1", Download, "large"), job("2", Download, "large"), job("3", Download, "small")});
    // Two jobs for the same large file with two requests each make four. The small one behind them
    // must stay unasked.
    until([&] { return questions_about(there_ / "large") == 4; });
    support::settle(*sessions_.get_active_sftp("s").value());
    EXPECT_EQ(questions_about(there_ / "small"), 0);
    EXPECT_TRUE(server_.requests(PacketType::read).empty());
}

TEST_F(LookAheads, AServerWithFewHandlesStillGivesAllFiles) {
    // The limit of 12 descriptors includes those the server process needs for itself, so 32 files
    // cannot be open at once. An early open that fails must not fail its job.
    const support::SftpServer few("ulimit -n 12; exec");
    open_session("few", few.client);
    std::vector<TransferJob> jobs;
    for (int i = 0; i < 100; ++i) {
        const auto name = std::to_string(i);
        put(there_ / name, name);
        jobs.push_back(job(name, Download, name, {}, "few"));
    }
    queue_.enqueue_batch({}, std::move(jobs));
    for (int i = 0; i < 100; ++i)
        EXPECT_EQ(outcome(std::to_string(i)), "completed");
}

TEST_P(EitherWay, AnEndInTheMiddleLeavesNoHandleAndNoHalf) {
    const auto all_jobs = [&](auto action) {
        // The completed jobs are addressed too, and the call has to return true for them as well.
        // In the second round this also reaches the jobs left from the first.
        for (const auto& job : queue_.list_all_jobs())
            ASSERT_TRUE((queue_.*action)(job.jobId));
    };
    const std::pair<const char*, std::function<void()>> endings[] = {
        {"paused", [&] { all_jobs(&TransferQueue::pause_job); }},
        {"cancelled", [&] { all_jobs(&TransferQueue::cancel_job); }},
        {"quit", [&] { queue_.shut_down(); }},
    };
    // All three rounds use the same queue, so shutting it down comes last.
    for (const auto& [name, end] : endings) {
        SCOPED_TRACE(name);
        DistantServer distant;
        open_session(name, distant.client());
        std::vector<TransferJob> jobs;
        for (int i = 0; i < 200; ++i) {
            const auto file = fmt::format("{}/{}", name, i);
            put(from_ / file, noise(2'000));
            create_directory(to_ / name);
            jobs.push_back(job(file, way_, file, {}, name));
        }
        queue_.enqueue_batch({}, std::move(jobs));
        // By the time the eleventh of 200 files is done, others are being read, written or asked
        // about, so the end comes in the middle.
        until([&] { return stored(fmt::format("{}/10", name)).status == Completed; });
        end();
        until([&] { return distant.real.open_below(there_.path()) == 0; });
        std::ptrdiff_t arrived = 0;
        until([&] { // a paused job's half is removed a little later
            const std::filesystem::directory_iterator files(to_ / name);
            arrived = std::distance(files, {});
            return std::ranges::all_of(std::filesystem::directory_iterator(to_ / name),
                                       [](const auto& file) { return content_of(file) == noise(2'000); });
        });
        // If all 200 had arrived, the end would have come too late to interrupt anything.
        EXPECT_LT(arrived, 200);
    }
}

} // namespace velith::sftp
