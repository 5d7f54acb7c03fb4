/*
 * Checks small parts of the transfer code one at a time, without a queue or a server: path rules
 * for downloads, buffer reuse, telling cancels from failures, hashing, and the stall watchdog. The
 * tests share no state, so their order does not matter.
 */
#include "sftp/transfer/buffer_pool.h"
#include "sftp/transfer/download_safety.h"
#include "sftp/transfer/failures.h"
#include "sftp/transfer/stall_watchdog.h"
#include "transfers.h"
#include "utils/sha256.h"

namespace velith::sftp {

TEST(DownloadSafety, OnlyAWholeSegmentOfTwoDotsIsTraversal) {
    for (const auto path : {"/home/u/Downloads/..", "../x", "/a/../b"})
        EXPECT_FALSE(reject_traversal_in_local_path(path)) << path;
    for (const auto path : {"/home/u/..hidden", "/home/u/a..b", "/..."})
        EXPECT_TRUE(reject_traversal_in_local_path(path)) << path;
}

TEST(DownloadSafety, RemoteNamesStayUnderTheRoot) {
    // One column holds both outcomes: the joined path where joining succeeds, the error text where
    // it fails. A backslash is an ordinary character here, so "a\..\b" is one segment and passes.
    for (const auto [relative, expected] : {
             std::pair{"a/./b//c", "/root/a/b/c"},
             {"a\\..\\b", "/root/a\\..\\b"},
             {"a/../b", "Rejected unsafe remote path segment outside download directory: a/../b"},
             {"/etc/passwd", "Rejected unsafe remote path segment outside download directory: /etc/passwd"},
             {"", "Rejected empty remote path segment: "},
             {"./", "Rejected empty remote path segment: ./"},
         }) {
        const auto joined = join_under_download_root("/root", relative);
        EXPECT_EQ(joined ? joined->native() : joined.error().detail(), expected);
    }
    // "/srv/ab" begins with the characters of "/srv/a" but is not below it, so a bare prefix
    // comparison would wrongly let it through.
    EXPECT_EQ(DownloadLinkCheck("/srv/a").refuse_links("/srv/ab").error().detail(),
              "Rejected remote path outside download directory: /srv/ab");
}

TEST(BufferPool, GivesCleanBuffersAndKeepsOnlySoMany) {
    BufferPool pool(4, 1);
    Bytes kept(100, 7);
    // Taken before the move, so that the same address later proves the allocation was reused.
    const auto* place = kept.data();
    pool.return_buffer(std::move(kept));
    pool.return_buffer(Bytes(100, 7));
    const auto first = pool.get_buffer();
    EXPECT_EQ(first, Bytes(4));
    EXPECT_EQ(first.data(), place);
    // Two buffers of 100 bytes went back but one may be kept, so this second one has to be new and
    // smaller.
    EXPECT_LT(pool.get_buffer().capacity(), 100);
}

TEST(Failures, OnlyAnInterruptionIsACancel) {
    EXPECT_TRUE(is_cancelled_error(cancellation("Transfer cancelled")));
    EXPECT_TRUE(is_cancelled_error(SshError::Cancelled()));
    // The kind of error decides. The word "cancelled" in its text does not.
    EXPECT_FALSE(is_cancelled_error(IoError{ETIMEDOUT, "cancelled"}));
    EXPECT_FALSE(is_cancelled_error(AppError::InvalidInput("cancelled")));
}

TEST(Sha256, KnowsTheStandardsExample) {
    Sha256 digest;
    digest.add(as_bytes("a"));
    digest.add(as_bytes("bc"));
    EXPECT_EQ(digest.finish(), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
}

TEST(StallWatchdog, LeavesSlowWorkAloneForAsLongAsItMoves) {
    support::MovedClock clock;
    TransferActivity activity(clock);
    EXPECT_TRUE(with_stall_watchdog(1'010ms, activity, [&](const std::stop_token&) {
        // Longer than the limit by both clocks, so the watchdog looks.
        for (int step = 0; step < 12; ++step) {
            // Twelve steps make 12 s on this clock and 1.2 s of real time, both beyond 1.01 s,
            // while each gap between touches stays at 1 s.
            clock.move_by(1s);
            activity.touch();
            std::this_thread::sleep_for(100ms);
        }
    }));
}

} // namespace velith::sftp
