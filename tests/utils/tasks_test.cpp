/*
 * Checks tasks and their stopping, parallel calls, ranked locks, values that can be waited for,
 * and moves of secrets. Much of it truly blocks, so a fault may show as a test that hangs instead
 * of a failed expectation. Work captures locals by reference, so each test waits for its work
 * before those go out of scope.
 */
#include "utils/guarded.h"
#include "utils/secret.h"
#include "utils/tasks.h"

#include <atomic>
#include <gtest/gtest.h>
#include <pthread.h>
#include <system_error>
#include <thread>
#include <vector>

using namespace velith;
using namespace std::chrono_literals;

TEST(Tasks, WaitingWorkHoldsUpNobody) {
    tasks::Event go;
    std::atomic<int> done = 0;
    std::vector<tasks::Task> waiting;
    for (int i = 0; i < 50; ++i)
        waiting.emplace_back([&](std::stop_token stop) {
            go.wait(stop);
            ++done;
        });
    // This comes after 50 pieces of work that all block. With a fixed number of threads below 51
    // it would never run, and nobody would wake.
    tasks::spawn([&] { go.set(); });
    for (auto& task : waiting)
        task.wait();
    EXPECT_EQ(done, 50);
}

TEST(Tasks, DroppingATaskStopsAndEndsIt) {
    bool slept_through = true;
    {
        // Leaving the block destroys the task, which requests the stop and waits for the end. The
        // wait then returns false long before the hour is over, and the plain bool can be read
        // without a race.
        tasks::Task task([&](std::stop_token stop) { slept_through = tasks::wait_for(stop, 1h); });
    }
    EXPECT_FALSE(slept_through);
}

TEST(Tasks, ParallelCallsEachOnceAlsoWhenNested) {
    std::vector<std::atomic<int>> calls(100);
    tasks::parallel(10, [&](std::size_t outer) {
        // The outer calls block while their inner ones run, so these must get done even if all
        // threads are busy. The index outer * 10 + inner meets each of 0 to 99 once.
        tasks::parallel(10, [&](std::size_t inner) { ++calls[outer * 10 + inner]; });
    });
    for (auto& count : calls)
        EXPECT_EQ(count, 1);
}

TEST(Tasks, WorkWaitsForAThreadWhenTheSystemGivesNoMore) {
    constexpr int count = 200; // more than the threads that earlier tests have left
    tasks::Event go;
    std::atomic<int> done = 0;
    tasks::Event all_done;
    const auto work = [&] {
        go.wait();
        if (++done == count)
            all_done.set();
    };
    // Started while threads can still be had, so at least one exists to take up the rest later.
    tasks::spawn(work);

    pthread_attr_t usual, impossible;
    pthread_getattr_default_np(&usual);
    pthread_attr_init(&impossible);
    // No stack of 128 TiB can be mapped, so starting a thread fails from here on, as the
    // EXPECT_THROW confirms.
    pthread_attr_setstacksize(&impossible, std::size_t{1} << 47);
    ASSERT_EQ(pthread_setattr_default_np(&impossible), 0);
    EXPECT_THROW(std::thread([] {}), std::system_error);
    for (int i = 1; i < count; ++i)
        EXPECT_NO_THROW(tasks::spawn(work));
    // The default applies to the whole process, so it is put back before anything else runs.
    pthread_setattr_default_np(&usual);

    go.set();
    all_done.wait();
}

TEST(Guarded, WaitsWithDeadlineAndStop) {
    Guarded<int> value(Rank::key_manager, 1);
    auto held = value.lock();
    // The attempts come from another thread, as this one holds the lock. Each gives up for its own
    // reason: a deadline, a stop requested beforehand, or no waiting at all.
    tasks::Task([&](std::stop_token) {
        EXPECT_FALSE(value.lock({}, std::chrono::steady_clock::now() + 5ms));
        std::stop_source stopped;
        stopped.request_stop();
        EXPECT_FALSE(value.lock(stopped.get_token()));
        EXPECT_FALSE(value.try_lock());
    }).wait();
    held.unlock();
    // The lock is free now, so the hour is never waited out.
    EXPECT_TRUE(value.lock({}, std::chrono::steady_clock::now() + 1h));
}

TEST(Watched, WakesWhoeverWaitsForTheValue) {
    Watched<int> value(Rank::ssh_connection, 0);
    tasks::Task counter([&](std::stop_token) {
        for (int i = 0; i < 3; ++i) {
            ++*value.lock();
            value.notify();
        }
    });
    auto held = value.lock();
    // The wait has to release the lock meanwhile, or the counter could not go on. It also must
    // look at the value first, as the counter may have finished before the lock was taken.
    EXPECT_TRUE(value.wait(held, {}, {}, [](int now) { return now == 3; }));
    auto never = [](int) { return false; };
    EXPECT_FALSE(value.wait(held, {}, std::chrono::steady_clock::now() + 5ms, never));
    std::stop_source stopped;
    stopped.request_stop();
    EXPECT_FALSE(value.wait(held, stopped.get_token(), {}, never));
}

#ifndef NDEBUG
// A rank fixes the order of locks. Taking the vault lock while the connection lock is held ends a
// debug build with both names, even though no other thread is there to cause a deadlock.
TEST(GuardedDeathTest, NamesBothLocksTakenInTheWrongOrder) {
    Guarded<int> outer(Rank::vault, 0);
    Guarded<int> inner(Rank::connection, 0);
    EXPECT_DEATH(
        {
            auto a = inner.lock();
            auto b = outer.lock();
        },
        "vault taken while connection is held");
}
#endif

TEST(Secret, MovesLeaveNothingAndGrowthKeepsText) {
    SecureString text("correct");
    for (int i = 0; i < 100; ++i)
        text.append(" horse");
    SecureString moved = std::move(text);
    EXPECT_TRUE(text.empty());
    // "correct" has 7 letters and each of the 100 appended words 6 with its space.
    EXPECT_EQ(moved.size(), 7 + 600u);
    EXPECT_TRUE(moved.view().starts_with("correct horse horse"));
    EXPECT_EQ(moved, SecureString(moved.view()));
}
