/*
 * Checks the queue that carries answers, events and messages to a page as scripts. Posting wakes
 * the owner, who takes scripts until none is left, and the page confirms the size it has read so
 * that more may follow. What is posted belongs to one load of a page and is dropped once another
 * load has begun. The last test runs this cycle with many threads posting at once.
 */
#include "shell/outbox.h"
#include "utils/bytes.h"

#include <charconv>
#include <gtest/gtest.h>
#include <semaphore>
#include <thread>

namespace velith::shell {
namespace {

constexpr LoadId load = 7;
// Appears in the script of an event as [3,4,].
constexpr Listener listener[] = {{3, 4}};

// What the page reads from the start of a script: how many bytes to confirm.
std::size_t size_of(std::string_view script) {
    const std::string_view start = "window.__VELITH_RECEIVE__?.(7,";
    std::size_t size = 0;
    EXPECT_TRUE(script.starts_with(start)) << script.substr(0, 50);
    // Stops at the comma behind the number.
    std::from_chars(script.data() + start.size(), script.data() + script.size(), size);
    return size;
}

class OutboxTest : public testing::Test {
  protected:
    OutboxTest() { outbox_.begin_load(load); }

    std::string next() {
        const auto script = outbox_.next_script();
        return script ? script->reveal() : "";
    }

    void post_event(std::string_view name, std::string_view json) {
        outbox_.post_event(load, name, listener, json_payload(json));
    }

    int wakes_ = 0;
    Outbox outbox_{[this] { ++wakes_; }};
};

// An answer closes its script, so the five posts come out as three scripts. An entry counts for
// two characters less than its length: [0,13,0,'"no"'] has 15 and counts 13.
TEST_F(OutboxTest, EndsAScriptBehindAnAnswer) {
    post_event("a", "1");
    outbox_.post_answer(load, 12, true, "2");
    outbox_.post_answer(load, 13, false, R"("no")");
    outbox_.post_event(load, "b", listener, byte_payload(as_bytes("x")));
    outbox_.post_message(load, 5, "3");
    // Only the first post wakes the owner; the others join a queue that is already going to be
    // read.
    EXPECT_EQ(wakes_, 1);
    EXPECT_EQ(next(), "window.__VELITH_RECEIVE__?.(7,26,[1,'a',[3,4,],'1'],[0,12,1,'2']);");
    EXPECT_EQ(next(), "window.__VELITH_RECEIVE__?.(7,13,[0,13,0,'\"no\"']);");
    EXPECT_EQ(next(), "window.__VELITH_RECEIVE__?.(7,26,[2,'b',[3,4,],'eA=='],[3,5,'3']);");
    EXPECT_EQ(wakes_, 1);
    // The empty result tells the outbox that its reader has stopped, so the next post wakes it
    // again. A reader that stops earlier would wait in vain.
    EXPECT_EQ(next(), "");
    post_event("c", "4");
    EXPECT_EQ(wakes_, 2);
}

TEST_F(OutboxTest, LetsNoTextOutOfItsQuotes) {
    using namespace std::string_view_literals;
    outbox_.post_answer(load, 1, true, R"("it's \"\\ ")");
    EXPECT_TRUE(next().ends_with(R"(,[0,1,1,'"it\'s \\"\\\\ "']);)"));
    // The sv suffix keeps the zero byte, at which a plain literal would end.
    post_event("'\\\n\r\0x"sv, "0");
    EXPECT_TRUE(next().ends_with(R"(,[1,'\'\\\n\r\x00x',[3,4,],'0']);)"));
}

TEST_F(OutboxTest, ForgetsAPageThatHasGone) {
    post_event("a", "1");
    // Taken while the page is still there, so it must change when the next load begins; asking for
    // the old load afterwards gives one that is already stopped.
    const auto end = outbox_.page_end(load);
    EXPECT_FALSE(end.stop_requested());
    outbox_.begin_load(8);
    EXPECT_TRUE(end.stop_requested() && outbox_.page_end(load).stop_requested());
    EXPECT_FALSE(outbox_.page_end(8).stop_requested());
    outbox_.post_answer(load, 1, true, "2");
    outbox_.confirm(load, 100);
    EXPECT_EQ(next(), "");
    outbox_.post_answer(8, 1, true, "3");
    EXPECT_EQ(next(), "window.__VELITH_RECEIVE__?.(8,9,[0,1,1,'3']);");
    // Load 0 stands for no page, so posts to it go nowhere.
    outbox_.begin_load(0);
    outbox_.post_answer(0, 1, true, "4");
    EXPECT_EQ(next(), "");
}

TEST_F(OutboxTest, WaitsForAPageThatFallsBehind) {
    const std::string large(2 * Outbox::most_under_way, '1');
    post_event("a", large);
    post_event("b", "2");
    const auto script = next();
    EXPECT_GT(script.size(), large.size()); // alone it may be of any size
    EXPECT_EQ(next(), "");
    // Confirming a part leaves too much under way, so there is neither a script nor a wake. The
    // rest, confirmed below, brings both.
    outbox_.confirm(load, 1000);
    EXPECT_EQ(next(), "");
    EXPECT_EQ(wakes_, 1);
    outbox_.confirm(load, size_of(script) - 1000);
    EXPECT_EQ(wakes_, 2);
    EXPECT_TRUE(next().contains("'b'"));
}

// Every post is "<thread number>", its number counting up in each thread.
TEST_F(OutboxTest, SendsALargeTextThoughAPageHasNotConfirmedASmallOne) {
    post_event("a", "1");
    EXPECT_NE(next(), "");
    // The limit doesn't hold back a text that could never fit below it: waiting for the small
    // script would otherwise be needed here.
    outbox_.post_answer(load, 1, true, std::string(2 * Outbox::most_under_way, '1'));
    EXPECT_GT(next().size(), 2 * Outbox::most_under_way);
}

TEST(Outbox, KeepsTheOrderOfEachOfManyThreads) {
    constexpr int threads = 8;
    constexpr int posts = 3000;
    std::counting_semaphore<> woken(0);
    Outbox outbox([&] { woken.release(); });
    outbox.begin_load(load);

    // Declared behind the outbox, so the threads are joined before it goes, even if an assertion
    // leaves the test early.
    std::vector<std::jthread> posters;
    for (int thread = 0; thread < threads; ++thread) {
        posters.emplace_back([&, thread] {
            const std::string filling(500, '.');
            for (int i = 0; i < posts; ++i) {
                const auto text = "<" + std::to_string(thread) + " " + std::to_string(i) + ">" + filling;
                switch (i % 8) {
                case 0: outbox.post_answer(load, 1, true, text); break;
                case 1: outbox.post_message(load, 2, text); break;
                default: outbox.post_event(load, "event", listener, json_payload(text));
                }
            }
        });
    }

    int next[threads] = {};
    int wrong = 0;
    std::size_t under_way = 0;
    for (int delivered = 0; delivered < threads * posts;) {
        ASSERT_TRUE(woken.try_acquire_for(std::chrono::minutes(2))) << delivered;
        // Takes scripts until none is left, since a wake is not repeated for what stays behind.
        while (const auto script = outbox.next_script()) {
            const auto text = script->view();
            const auto size = size_of(text);
            under_way += size;
            wrong += size > Outbox::most_in_a_script || under_way > Outbox::most_under_way;
            const auto answer = text.find("[0,1,1,");
            for (auto at = text.find('<'); at != text.npos; at = text.find('<', at + 1)) {
                int number = 0;
                // Skips "<", one digit and a space, so "<3 41>" gives 41. This works for up to ten
                // threads.
                std::from_chars(text.data() + at + 3, text.data() + text.size(), number);
                wrong += next[text[at + 1] - '0']++ != number;
                // "[0,1,1,'" has eight characters, so the answer's own text starts exactly eight
                // behind it and a later one further on. Without an answer the position is npos,
                // which is never smaller.
                wrong += answer < at - 8; // something follows the answer
                ++delivered;
            }
        }
        // Confirms what was read and starts counting from zero; without this the outbox would stop
        // sending at its limit.
        outbox.confirm(load, std::exchange(under_way, 0));
    }
    EXPECT_EQ(wrong, 0);
}

} // namespace
} // namespace velith::shell
