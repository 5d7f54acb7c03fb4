/*
 * Runs short commands on a test server and checks what the session manager keeps of them and tells
 * the page, when they end, are removed, give their id to a newer session or go with their account.
 * What the page heard and what the record holds are compared separately, as the two can differ.
 * The tests of TerminalHistory and TerminalModes need no server: they cover how old output is
 * dropped without losing the terminal's modes.
 */
#include "terminals.h"

#include <atomic>

namespace velith::ssh {
namespace {

using namespace test;
using namespace std::chrono_literals;

class SessionsTest : public TerminalsTest {
  protected:
    // Gives the kept text, a bar and the end as JSON, or "none" without a record. The lock is held
    // throughout, so that text and end belong together.
    std::string history(std::string_view id) {
        const auto owner = sessions_.record(id);
        if (!owner)
            return "none";
        const auto record = owner->lock();
        std::string text;
        for (const auto& chunk : record->history.chunks())
            text += as_text(chunk);
        return text + "|" + json::to_text(record->end);
    }

    // Waits for the number, because connections close some time after the session is gone.
    void expect_connections(std::size_t count) const {
        EXPECT_TRUE(comes_true([&] { return server_.connections() == count; })) << server_.connections();
    }

    // One that continues a session with a text of this size.
    void end_one(const std::string& id, std::size_t size = 0) {
        auto shell = open("printf " + id);
        // Fills the history directly, so that long records need not come over the connection.
        shell.history.push(Bytes(size, '.'));
        ASSERT_TRUE(sessions_.add_session_for_owner(0, id, std::move(shell)));
        // find() loses the id once the session has ended, while its record can still be read.
        while (sessions_.find(id))
            std::this_thread::sleep_for(1ms);
    }
};

constexpr std::size_t mib = 1 << 20;

Bytes joined(const TerminalHistory& history) {
    Bytes all;
    for (const auto& chunk : history.chunks())
        all.insert(all.end(), chunk.begin(), chunk.end());
    return all;
}

// At most 8 MiB stay, counted in whole chunks: the ninth of 1 MiB pushes out the first. The newest
// chunk is kept even if it alone is too large, as the last row shows.
TEST(TerminalHistory, DropsTheOldest) {
    const struct {
        std::size_t size;
        std::size_t count;
        std::size_t kept;
    } rows[] = {{1, 20'000, 20'000}, {mib, 8, 8}, {mib, 9, 8}, {8 * mib + 1, 2, 1}};

    for (const auto& row : rows) {
        TerminalHistory history;
        // Every byte of a chunk is its number, so the first byte kept tells which chunk is now the
        // oldest: with 9 pushed and 8 kept it is 1.
        for (std::size_t i = 0; i < row.count; ++i)
            history.push(Bytes(row.size, static_cast<std::uint8_t>(i)));
        const auto kept = joined(history);
        ASSERT_EQ(kept.size(), row.kept * row.size);
        EXPECT_EQ(kept.front(), static_cast<std::uint8_t>(row.count - row.kept));
        EXPECT_EQ(kept.back(), static_cast<std::uint8_t>(row.count - 1));
    }
}

TEST(TerminalHistory, BeginsWithTheModesOfWhatItHasDropped) {
    TerminalHistory history;
    for (const std::string_view output : {"\033[?1049hvim", "\033["})
        history.push(Bytes(output.begin(), output.end()));
    // This fills the limit by itself, so both earlier chunks go. The mode they switched on is
    // kept, and so is the unfinished sequence, which the first "m" here completes.
    history.push(Bytes(8 * mib, 'm'));
    const auto chunks = history.chunks();
    ASSERT_EQ(chunks.size(), 2);
    EXPECT_EQ(as_text(chunks[0]), "\033[?1049h\033[");
}

TEST(TerminalHistory, TellsTheSizeForWhichEachChunkWasPrinted) {
    TerminalHistory history;
    const auto push = [&](std::string_view output) { history.push(Bytes(output.begin(), output.end())); };
    using Sizes = std::vector<TerminalSize>;
    push("first");
    // Nothing is printed between these two, so the size 80 by 24 appears nowhere.
    history.set_terminal({80, 24});
    history.set_terminal({80, 40});
    push("\033[?1049h\033[3");
    push("1m");
    history.set_terminal({60, 40});
    push("last");
    // Pushes of the same size have become one chunk, with the divided sequence whole again.
    EXPECT_EQ(as_text(history.chunks().at(1)), "\033[?1049h\033[31m");
    EXPECT_EQ(history.sizes(), (Sizes{{}, {80, 40}, {60, 40}}));
    // Together with the 4 bytes of "last" this makes exactly 8 MiB, so that one stays and
    // everything before it goes. The chunk of modes takes the size of the first one kept.
    history.push(Bytes(8 * mib - 4, '.'));
    EXPECT_EQ(history.chunks().size(), 3); // the modes of what was dropped come first
    EXPECT_EQ(history.sizes(), (Sizes{{60, 40}, {60, 40}, {60, 40}}));
    // Clearing drops the text but not the current size.
    history.clear();
    push("new");
    EXPECT_EQ(history.sizes(), (Sizes{{60, 40}}));
}

// Setting a mode again moves it to the end, as with 1000 in the third row, and switching off is
// kept as well. A full reset ("\033c") forgets all before it, a soft one ("\033[!p") is itself
// kept in its place. Sequences that set no private mode, such as "\033[4h", leave nothing.
TEST(TerminalModes, AreThoseThatAreOnWhereverTheOutputIsDivided) {
    const struct {
        std::string_view output;
        std::string_view modes;
    } rows[] = {
        {"\033[?1049h\033[?1h\033=\033[31mvim\033[?2004h", "\033[?1049h\033[?1h\033=\033[?2004h"},
        {"\033[?2004h$ make\033[?2004l\r\n", "\033[?2004h\033[?2004l"},
        {"\033[?1000;1006h\033[?1002l\033[?1000h", "\033[?1006h\033[?1002l\033[?1000h"},
        {"\033[?1049hlost\033c\033[?25l", "\033[?25l"},
        {"\033[?1000h\033[?2004h\033[!p\033[?1h", "\033[?1000h\033[?2004h\033[!p\033[?1h"},
        {"plain\033[1;1H\033[4h", ""},
    };

    // Divides the output at every place, both ends included, so that each sequence is also read in
    // two parts.
    for (const auto& [output, expected] : rows)
        for (std::size_t at = 0; at <= output.size(); ++at) {
            TerminalModes modes;
            modes.read(output.substr(0, at));
            modes.read(output.substr(at));
            EXPECT_EQ(modes.text(), expected) << at;
        }
}

// The second "b" replaces the first one's record, so its text is there once.
TEST_F(SessionsTest, KeepTheirTextHoweverManyEnd) {
    for (const char* id : {"a", "b", "c", "d", "b", "e", "f", "g", "h", "i", "j"})
        end_one(id);
    EXPECT_EQ(history("a"), R"(a|{"exitStatus":0,"lost":null})");
    EXPECT_EQ(history("b"), R"(b|{"exitStatus":0,"lost":null})");
    // There is no live session to return, but the record is removed all the same.
    EXPECT_EQ(sessions_.remove_session("b"), nullptr);
    EXPECT_EQ(history("b"), "none");
    EXPECT_FALSE(sessions_.remove_session("b"));
    expect_connections(0);
}

// Eleven records of 7 MiB are too much, and the oldest has to go. That would be "user", but it is
// not an agent's, so "a" goes in its place.
TEST_F(SessionsTest, DropTheOldestLongTextsAndNoneOfTheUsersForAgents) {
    sessions_.hooks.is_an_agents = [](const std::string& id) { return id != "user"; };
    for (const char* id : {"user", "a", "b", "c", "d", "e", "f", "g", "h", "i", "j"})
        end_one(id, 7 * mib);
    EXPECT_TRUE(sessions_.record("user"));
    EXPECT_FALSE(sessions_.record("a"));
    EXPECT_TRUE(sessions_.record("b"));
}

TEST_F(SessionsTest, DoNotKeepOneAliveThatEndedBeforeItWasAdded) {
    auto shell = open("printf one; exit 3");
    // A failing resize shows that the channel has closed before the session is added.
    ASSERT_TRUE(comes_true([&] { return !shell.channel->resize(80, 24); }));
    start(std::move(shell));
    const std::string all = R"(one|{"exitStatus":3,"lost":null})";
    EXPECT_EQ(heard(page_), all);
    EXPECT_TRUE(comes_true([&] { return !sessions_.find("s"); }));
    EXPECT_EQ(history("s"), all);
}

TEST_F(SessionsTest, StandBelowTheTextOfTheOneTheyContinue) {
    end_one("before");
    auto shell = open("printf after");
    // The earlier text goes into the new record but is not sent again: the page hears just the
    // divider and the new output.
    shell.history = sessions_.record("before")->lock()->history;
    shell.divider = "--";
    start(std::move(shell));
    const std::string end = R"(|{"exitStatus":0,"lost":null})";
    EXPECT_EQ(heard(page_), "--after" + end);
    EXPECT_TRUE(comes_true([&] { return !sessions_.find("s"); }));
    EXPECT_EQ(history("s"), "before--after" + end);
}

// Who holds the record knows what pages have heard.
TEST_F(SessionsTest, PostTheirEventsWithTheRecordLocked) {
    int events = 0;
    const auto check = [&](const std::string&) {
        // The attempt is made on another thread, as the one posting the event may hold the lock
        // itself. The temporary thread is joined at the end of the statement, so the check is over
        // before the listener returns.
        std::jthread([&] {
            ++events;
            EXPECT_FALSE(sessions_.record("s")->try_lock());
        });
    };
    const auto data = app_.listen("ssh-data-s", check);
    const auto end = app_.listen("ssh-disconnected-s", check);
    start("sleep 0.1; echo one");
    while (sessions_.find("s"))
        std::this_thread::yield();
    EXPECT_EQ(events, 2);
}

// A removal ends with null instead of an exit status, and the session object still held by the
// test refuses input and resizing.
TEST_F(SessionsTest, TellThePageOfARemovalWithoutAReason) {
    const auto session = start("echo one; cat");
    EXPECT_EQ(page_.next().text, "one\n");
    const auto expect_one = [](const std::vector<Bytes>& chunks, TerminalSize) {
        EXPECT_EQ(as_text(chunks.at(0)), "one\n");
    };
    EXPECT_TRUE(sessions_.history_then("s", expect_one));
    EXPECT_EQ(sessions_.remove_session("s"), session);
    EXPECT_FALSE(sessions_.history_then("s", expect_one));
    EXPECT_EQ(heard(page_), "|null");
    EXPECT_EQ(session->send(as_bytes("x")).error(), "The SSH session was closed");
    EXPECT_EQ(session->resize(80, 24).error(), "The SSH session was closed");
    EXPECT_EQ(history("s"), "none");
    expect_connections(0);
}

// Nothing of the old one reaches the page any more, and its end is nobody's.
TEST_F(SessionsTest, GiveAnIdToANewerSession) {
    std::atomic<int> ends = 0;
    sessions_.hooks.closed = [&](const std::string&) { ++ends; };
    std::string fed;
    sessions_.hooks.feed = [&](const std::string&, ByteView output) { fed += as_text(output); };
    // On hang-up this shell would print "gone" and "end"; neither may show up at the page, in the
    // record or in the feed.
    const auto old = start("echo old; trap 'echo gone' HUP; cat; echo end");
    EXPECT_EQ(page_.next().text, "old\n");
    const auto session = start("echo new; read line; echo $line");
    EXPECT_NE(session, old);
    // Waits until the old connection is closed, so that a wrongly reported end would already be
    // counted below.
    expect_connections(1);
    EXPECT_EQ(ends, 0);
    EXPECT_EQ(page_.next().text, "new\n");
    session->credit().acknowledge(0);
    EXPECT_TRUE(session->send(as_bytes("more\n")));
    EXPECT_EQ(heard(page_), R"(more
|{"exitStatus":0,"lost":null})");
    EXPECT_EQ(history("s"), R"(new
more
|{"exitStatus":0,"lost":null})");
    EXPECT_EQ(ends, 1);
    EXPECT_EQ(fed, "old\nnew\nmore\n");
}

TEST_F(SessionsTest, GoWithTheirAccount) {
    end_one("ended");
    // Opened under the old owner but added after the change, like a login that finishes too late.
    auto connecting = open("echo late; cat");
    start("echo one; cat");
    EXPECT_EQ(page_.next().text, "one\n");
    sessions_.reset_for_owner(5);
    EXPECT_EQ(heard(page_), "|null");
    EXPECT_EQ(history("ended"), "none");
    EXPECT_EQ(history("s"), "none");
    // Refused because owner 0 is no longer the current one. The page still hears an end, no record
    // is made and the connection is closed.
    EXPECT_FALSE(sessions_.add_session_for_owner(0, "s", std::move(connecting)));
    EXPECT_EQ(history("s"), "none");
    EXPECT_EQ(heard(page_), "|null");
    expect_connections(0);
    EXPECT_TRUE(sessions_.add_session_for_owner(5, "s", open("echo two")));
    EXPECT_EQ(heard(page_), "two\n|{\"exitStatus\":0,\"lost\":null}");
}

// Its reader waits for a disk, and comes back when the id has long been another one's.
TEST_F(SessionsTest, HangUpWhateverTheirLogDoes) {
    tasks::Event stands_still, goes_on;
    std::atomic<int> writes = 0;
    // Held weakly, so that the test can see when the last owner lets go. The log's writer blocks
    // until goes_on is set, which keeps the reader inside its first write.
    const std::weak_ptr old = start("yes", [&](ByteView, bool) {
        ++writes;
        stands_still.set();
        return goes_on.wait();
    });
    stands_still.wait();
    EXPECT_EQ(page_.next().name, "ssh-data-s");
    sessions_.reset_for_owner(1);
    // The connection closes although the reader is still stuck in the log.
    expect_connections(0);

    const auto session = start("read line; printf new");
    // The old reader wakes up while its id belongs to the new session. It must end without a
    // second write and without a word to the page.
    goes_on.set();
    EXPECT_TRUE(comes_true([&] { return old.expired(); }));
    EXPECT_EQ(writes, 1);
    EXPECT_TRUE(session->send(as_bytes("\n")));
    EXPECT_EQ(heard(page_), R"(new|{"exitStatus":0,"lost":null})");
}

// Either letter may come first, but its whole MiB has to arrive before the other begins.
TEST_F(SessionsTest, SendEachInputInOnePiece) {
    constexpr std::size_t size = 1 << 20;
    const auto session = start(fmt::format("head -c {}", 2 * size));
    std::vector<std::jthread> senders;
    for (const char letter : {'a', 'b'})
        senders.emplace_back([&, letter] { EXPECT_TRUE(session->send(Bytes(size, letter))); });
    const auto text = heard(page_);
    const auto second = text[0] == 'a' ? 'b' : 'a';
    EXPECT_TRUE(text.starts_with(std::string(size, text[0]) + std::string(size, second) + "|"));
}

TEST_F(SessionsTest, EndAWaitingInputWithTheSession) {
    const auto session = start("echo ready; sleep 60");
    EXPECT_EQ(page_.next().text, "ready\n");
    // The command reads nothing, so 16 MiB cannot all be taken and send() stays waiting. Removing
    // the session must wake it with an error, or the thread could not be joined at the end.
    std::jthread sender(
        [&] { EXPECT_EQ(session->send(Bytes(16 << 20)).error(), "The SSH session was closed"); });
    std::this_thread::sleep_for(200ms); // the host takes no more by then
    EXPECT_TRUE(sessions_.remove_session("s"));
}

} // namespace
} // namespace velith::ssh
