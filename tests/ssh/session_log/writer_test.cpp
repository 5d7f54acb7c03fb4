/*
 * Checks how the name of a host becomes a file name, and how a log is written to files by a thread
 * of its own. The clock stands still, so file names are known beforehand and two logs of one host
 * always clash. write only hands a piece over, and true doesn't mean that it is on the disk; tests
 * therefore end the log and wait until it is closed before they read a file. What the log reports
 * is collected in heard_, and OnASlowDisk holds the thread inside such a report to let pieces pile
 * up.
 */
#include "ssh/session_log/file_name.h"
#include "ssh/session_log/writer.h"
#include "support/program_end.h"
#include "support/temporary_folder.h"
#include "utils/files.h"
#include "utils/guarded.h"

#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/stat.h>

namespace velith::ssh::session_log {
namespace {

using namespace std::chrono_literals;
using Kind = WriterEvent::Kind;

// Windows reserves names such as con and COM1 even with an ending, so the dot after them becomes
// an underscore, while COM10 is not reserved and keeps its dot. A bare nul may stay, because the
// date follows it in the file name.
TEST(LogName, IsSafeOnAnySystem) {
    // The limit is 80 bytes, not characters. 79 letters and an é make 81, and the é is dropped
    // whole rather than cut in two. With ".b" the cut would leave a dot at the end, which goes
    // too.
    const struct {
        std::string host;
        std::string name;
    } rows[] = {
        {"web01", "web01"},
        {"../../etc", "etc"},
        {"", "session"},
        {"/ - _", "session"},
        {"my host!!", "my_host"},
        {"a_!_b", "a_b"},
        {"-x-", "x-"},
        {"con.example.com", "con_example.com"},
        {"COM1.lan", "COM1_lan"},
        {"COM10.lan", "COM10.lan"},
        {"lpt\u00b2.a.b", "lpt2_a.b"},
        {"nul", "nul"},
        {"\uff37\uff25\uff22", "WEB"},
        {"caf\u00e9 \u6771\u4eac", "caf\u00e9_\u6771\u4eac"},
        {std::string(100, 'a'), std::string(80, 'a')},
        {std::string(79, 'a') + "\u00e9", std::string(79, 'a')},
        {std::string(79, 'a') + ".b", std::string(79, 'a')},
    };

    for (const auto& [host, name] : rows)
        EXPECT_EQ(safe_name(host), name) << host;
}

struct FixedClock : Clock {
    std::int64_t utc_ms() const override {
        // 14:07:09 on 5 March 2024: months count from 0 and years from 1900.
        std::tm time{.tm_sec = 9, .tm_min = 7, .tm_hour = 14, .tm_mday = 5, .tm_mon = 2, .tm_year = 124};
        // Lets mktime find out whether summer time applies. The fields are local time, as in the
        // file names, so the tests don't depend on the time zone.
        time.tm_isdst = -1;
        return std::mktime(&time) * 1000;
    }
};

class Writing : public testing::Test {
  protected:
    OpenLog open_log(WriterSetting setting = {}) {
        return open(folder_.path(), "web01", events(), Strictness::owner_only,
                    {setting.limits, setting.timeout, clock_})
            .value();
    }

    WriterEvents events() {
        return [this](const WriterEvent& event) {
            // The lock ends with this statement. on_event_ may block, and heard() would then block
            // with it if the lock were still held.
            heard_.lock()->emplace_back(event.kind, event.text);
            if (on_event_)
                on_event_();
        };
    }

    // Ends the log and waits until it is written.
    static void finish(OpenLog opened) {
        // The control is taken first because it must outlive the log, whose destruction in the
        // inner block is what ends it.
        const auto control = opened.log.control();
        {
            const auto gone = std::move(opened.log);
        }
        EXPECT_TRUE(control.wait_closed(std::chrono::steady_clock::now() + support::patience));
    }

    std::string content(const std::string& name) const { return read_file(folder_ / name).value(); }

    using Heard = std::vector<std::pair<Kind, std::string>>;

    Heard heard() { return *heard_.lock(); }

    support::TemporaryFolder folder_;
    FixedClock clock_;
    Guarded<Heard> heard_{Rank::log};
    std::function<void()> on_event_;
};

TEST_F(Writing, KeepsEveryByteForItsOwner) {
    auto first = open_log();
    auto second = open_log();
    EXPECT_EQ(first.path, folder_ / "web01_2024-03-05_140709.log");
    EXPECT_EQ(second.path, folder_ / "web01_2024-03-05_140709-2.log");
    struct stat status;
    ASSERT_EQ(stat(first.path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);

    std::string all;
    for (int i = 0; i < 2000; ++i) {
        // Sizes run from 0 to just under 20000 and wrap, as at 541, where 20017 becomes 17. The
        // filling goes through every byte value, so zeros and bytes that are no text are covered.
        const std::string chunk(static_cast<std::size_t>(i * 37 % 20000), static_cast<char>(i));
        all += chunk;
        ASSERT_TRUE(first.log.write(as_bytes(chunk), true));
    }
    const auto path = first.path;
    finish(std::move(first));
    finish(std::move(second));
    EXPECT_TRUE(read_file(path).value() == all);
    EXPECT_EQ(heard(), Heard());
}

TEST_F(Writing, GoesOnInParts) {
    // Takes the first name and also that of the second part, so both must move on to a free number
    // and leave the other files alone.
    std::ofstream(folder_ / "web01_2024-03-05_140709.log") << "other";
    std::ofstream(folder_ / "web01_2024-03-05_140709-2_part2.log") << "other";
    // A piece is never split: the 16 bytes of the first one go whole into the first part. The next
    // two fill 10 bytes exactly and share a part, "a" opens the third, and the empty piece adds
    // nothing.
    auto opened = open_log({.limits = {.part_size = 10}});
    for (const char* chunk : {"more than a part", "12345", "67890", "a", ""})
        ASSERT_TRUE(opened.log.write(as_bytes(chunk), true));
    finish(std::move(opened));
    EXPECT_EQ(content("web01_2024-03-05_140709.log"), "other");
    EXPECT_EQ(content("web01_2024-03-05_140709-2.log"), "more than a part");
    EXPECT_EQ(content("web01_2024-03-05_140709-2_part2-2.log"), "1234567890");
    EXPECT_EQ(content("web01_2024-03-05_140709-2_part3.log"), "a");
    EXPECT_EQ(heard(), (Heard{{Kind::new_part, folder_ / "web01_2024-03-05_140709-2_part2-2.log"},
                              {Kind::new_part, folder_ / "web01_2024-03-05_140709-2_part3.log"}}));
}

TEST_F(Writing, TellsWhyItCantBegin) {
    const auto failure = [&](const std::filesystem::path& folder, const LogLimits& limits = {}) {
        return open(folder, "web01", events(), Strictness::owner_only, {.limits = limits, .clock = clock_})
            .error();
    };
    EXPECT_EQ(failure(folder_ / "none"), "The folder for session logs is gone.");
    // -1 becomes the largest 64-bit number, so no disk has enough free space. No empty file may be
    // left behind.
    EXPECT_EQ(failure(folder_.path(), {.least_free = static_cast<std::uint64_t>(-1)}),
              "Less than 1 GB is free on the disk of the folder for session logs, so its log ends here.");
    EXPECT_TRUE(std::filesystem::is_empty(folder_.path()));

    // Takes the plain name and those from -2 to -1000, after which the search must give up.
    for (int i = 1; i <= 1000; ++i)
        std::ofstream(folder_ /
                      ("web01_2024-03-05_140709" + (i == 1 ? "" : "-" + std::to_string(i)) + ".log"));
    EXPECT_EQ(failure(folder_.path()),
              "Writing the session log failed: every name for this session's log is taken");
}

TEST_F(Writing, EndsWhenItsFolderIsGone) {
    auto opened = open_log({.limits = {.part_size = 10}});
    // Fills the part to its last byte. The next piece needs a new file, and only there does the
    // missing folder show, since writing to the open file would still work.
    ASSERT_TRUE(opened.log.write(as_bytes("1234567890"), true));
    std::filesystem::remove_all(folder_.path());
    ASSERT_TRUE(opened.log.write(as_bytes("x"), true));
    EXPECT_TRUE(opened.log.control().wait_closed(std::chrono::steady_clock::now() + support::patience));
    EXPECT_FALSE(opened.log.write(as_bytes("x"), true));
    EXPECT_EQ(heard(), (Heard{{Kind::failed, "The folder for session logs is gone."}}));
}

TEST_F(Writing, EndsWhenItsDiskIsFull) {
    auto opened = open_log();
    const Descriptor full(::open("/dev/full", O_WRONLY | O_CLOEXEC));
    // Finds the log's own descriptor among those of this process and puts /dev/full in its place,
    // where each write fails for lack of space. The writer keeps its number and notices nothing
    // until it writes.
    for (const auto& open_file : std::filesystem::directory_iterator("/proc/self/fd"))
        if (std::error_code gone; std::filesystem::equivalent(open_file, opened.path, gone))
            dup2(full.get(), std::stoi(open_file.path().filename()));
    ASSERT_TRUE(opened.log.write(as_bytes("x"), true));
    EXPECT_TRUE(opened.log.control().wait_closed(std::chrono::steady_clock::now() + support::patience));
    EXPECT_FALSE(opened.log.write(as_bytes("x"), true));
    EXPECT_EQ(heard(), (Heard{{Kind::failed, "The disk is full."}}));
}

// The thread stands still while somebody hears of its second part.
class OnASlowDisk : public Writing {
  protected:
    OnASlowDisk() {
        // "first" fills the part of 5 bytes, so "second" needs a new one. The thread reports that
        // part before it writes the piece and stops here. Only the first event blocks; later ones
        // pass.
        on_event_ = [this] {
            if (!std::exchange(has_stood_still_, true)) {
                stands_still_.set();
                goes_on_.wait();
            }
        };
        EXPECT_TRUE(opened_.log.write(as_bytes("first"), true));
        EXPECT_TRUE(opened_.log.write(as_bytes("second"), true));
        // From here on both pieces have left the queue, so fill starts with an empty one.
        stands_still_.wait();
    }

    void fill() {
        // The queue holds 64 pieces. None of these may wait, so each has to find a free place.
        for (int i = 0; i < 64; ++i)
            ASSERT_TRUE(opened_.log.write(as_bytes("x"), false));
    }

    void end() {
        goes_on_.set();
        finish(std::move(opened_));
    }

    std::string second_part() const { return content("web01_2024-03-05_140709_part2.log"); }

    tasks::Event stands_still_, goes_on_;
    bool has_stood_still_ = false;
    // Declared last, so that it is destroyed before the events its thread uses.
    OpenLog opened_ = open_log({.limits = {.part_size = 5}, .timeout = 1ms});
};

TEST_F(OnASlowDisk, GivesUp) {
    fill();
    // The first piece too many may wait, but only for the 1 ms of the timeout; the second may not
    // wait at all. Each refusal is reported with a reason of its own.
    EXPECT_FALSE(opened_.log.write(as_bytes("y"), true));
    EXPECT_FALSE(opened_.log.write(as_bytes("y"), false));
    const auto events = heard();
    ASSERT_EQ(events.size(), 3u);
    EXPECT_EQ(events[1].second, "The disk did not keep up with the session, so its log ends here.");
    EXPECT_EQ(events[2].second,
              "The disk did not keep up with the end of the session, so its log ends early.");
    // Giving up does not close the file while the thread still stands in its report.
    EXPECT_FALSE(opened_.log.control().wait_closed(std::chrono::steady_clock::now()));
    end();
    // The 64 waiting pieces are dropped, but the one the thread had in hand is written.
    EXPECT_EQ(second_part(), "second");
}

TEST_F(OnASlowDisk, WritesWhatItHasWhenItIsClosed) {
    ASSERT_TRUE(opened_.log.write(as_bytes("third"), true));
    // Closing takes nothing new but keeps what waits: "third" is still written, in a part of its
    // own because the second is over its limit.
    opened_.log.control().close();
    EXPECT_FALSE(opened_.log.write(as_bytes("late"), true));
    end();
    EXPECT_EQ(content("web01_2024-03-05_140709_part3.log"), "third");
    EXPECT_EQ(heard().size(), 2u);
}

TEST_F(OnASlowDisk, DropsWhatItHasWhenItIsStopped) {
    fill();
    // Unlike close, stop discards the 64 waiting pieces and is reported as an event.
    opened_.log.control().stop();
    EXPECT_FALSE(opened_.log.write(as_bytes("late"), true));
    end();
    EXPECT_EQ(second_part(), "second");
    ASSERT_EQ(heard().size(), 2u);
    EXPECT_EQ(heard().back().first, Kind::stopped);
}

} // namespace
} // namespace velith::ssh::session_log
