/*
 * Puts the SFTP client before a scripted server that withholds, alters or replaces some answers. A
 * script sees each request and returns nothing to have it served as usual, silence to hold it
 * back, or the bytes to send; a held request can later be answered with send() or pass_on(). Tests
 * of timeouts move a clock by hand, so hours pass at once. Others run the client in a second
 * thread and use await() to act only when its request has arrived. The last test feeds Pace with
 * made-up measurements and needs no server.
 */
#include "sftp/client/exchange.h"
#include "sftp/client/pace.h"
#include "sftp/client/patience.h"
#include "support/moved_clock.h"
#include "support/served_folder.h"
#include "utils/tasks.h"

#include <cmath>
#include <future>

namespace velith::sftp {
namespace {

using namespace std::chrono_literals;
using support::ScriptedSftpServer;
using support::SftpRequest;
using OddServer = ServedFolder;

// Requests of this type stay open until the test answers them itself; the rest are served.
ScriptedSftpServer::Script silent_on(PacketType type) {
    return [type](SftpRequest& request) {
        return request.type == type ? std::optional(ScriptedSftpServer::silence) : std::nullopt;
    };
}

// After the handle and the 64-bit offset, a READ has the length it asks for and a WRITE has the
// length of its data, both in 32 bits, so one way of reading serves both. The two fields before it
// must be read to get there.
std::uint32_t length_of(const SftpRequest& read_or_write) {
    auto fields = read_or_write.fields();
    fields.string();
    fields.number<std::uint64_t>();
    return fields.number<std::uint32_t>();
}

// Whether the request still goes on after several looks at the clock.
bool is_awaited(Pending<void>& request) {
    // The time limit ends only this wait. "Cancelled" means that it ran out before the client gave
    // the request up, which would have given other words, and the request can be awaited again.
    return failure_of(request(tasks::TimeLimit({}, 300ms).token())) == "Cancelled";
}

// The time without an answer counts from the last answer, not from the request's own start. After
// the answer at 9 s, the second request is 18 s old but has waited only 9 s since. One more second
// makes 10 and it fails.
TEST_F(OddServer, OnlyEarlierAnswersKeepARequestAlive) {
    support::MovedClock clock;
    ScriptedSftpServer server(silent_on(PacketType::remove));
    const auto client = server.client(clock);
    auto first = client->begin_remove("a");
    auto second = client->begin_remove("b");
    support::settle(*client);
    clock.move_by(9s);
    server.send(server.await(PacketType::remove).status(StatusCode::ok));
    EXPECT_TRUE(first({}));

    clock.move_by(9s);
    support::settle(*client);
    EXPECT_TRUE(is_awaited(second));
    clock.move_by(1s);
    EXPECT_EQ(failure_of(second({})), "The host stopped responding");
    // A timeout doesn't use the request up: with a longer limit the same one is awaited again.
    client->set_timeout(30s);
    EXPECT_TRUE(is_awaited(second));
}

TEST_F(OddServer, AGapInTheNetworkIsNoTimeoutForWhoeverHasPatience) {
    support::MovedClock clock;
    ScriptedSftpServer server(silent_on(PacketType::remove));
    const auto client = server.client(clock);
    auto heard = clock.monotonic();
    // Tells the client when anything was last heard from the host, answer or not. The lambda reads
    // the variable, so the test can change the time later.
    client->set_last_heard([&] { return std::optional(heard); });
    auto removal = client->begin_remove("a");
    support::settle(*client);
    clock.move_by(100s);
    EXPECT_EQ(failure_of(removal({})), "The host stopped responding");

    bool is_patient = true;
    // It is handed to nobody: being in scope is enough to affect the waits below, and the function
    // is asked anew, so changing is_patient takes effect at once.
    const Patience patience([&] { return is_patient; });
    EXPECT_TRUE(is_awaited(removal));
    heard = clock.monotonic();
    EXPECT_TRUE(is_awaited(removal)); // the answer may be on its way
    is_patient = false;
    EXPECT_EQ(failure_of(removal({})), "The host stopped responding");
    is_patient = true;
    // The host was heard again 10 s ago and still hasn't answered, so this is no longer a gap in
    // the network, and patience doesn't help.
    clock.move_by(10s);
    EXPECT_EQ(failure_of(removal({})), "The host stopped responding");
}

// OpenSSH's server answers nothing else while it closes a file.
TEST_F(OddServer, AFileThatIsBeingClosedIsNoTimeoutForWhoeverHasPatience) {
    support::MovedClock clock;
    ScriptedSftpServer server([](SftpRequest& request) {
        const bool is_held = request.type == PacketType::close || request.type == PacketType::remove;
        return is_held ? std::optional(ScriptedSftpServer::silence) : std::nullopt;
    });
    const auto client = server.client(clock);
    // The host was heard 10 s ago at any moment, however far the clock is moved, so silence of the
    // network can't explain the missing answers.
    client->set_last_heard([&] { return std::optional(clock.monotonic() - 10s); });
    auto closing = client->open(put("file"), OpenMode::write).value().begin_close();
    auto removal = client->begin_remove("a");
    support::settle(*client);
    clock.move_by(1h);
    EXPECT_EQ(failure_of(removal({})), "The host stopped responding");

    const Patience patience([] { return true; });
    EXPECT_EQ(failure_of(removal({})), "The host stopped responding"); // nobody waits for the CLOSE
    // The order matters. Only after the CLOSE has itself been waited for does the removal behind
    // it get more time, and it loses that again when closing is dropped.
    EXPECT_EQ(failure_of(closing({})), "The host stopped responding");
    EXPECT_TRUE(is_awaited(removal));
    closing = nullptr;
    EXPECT_EQ(failure_of(removal({})), "The host stopped responding"); // the server may never answer
}

TEST_F(OddServer, AGreetingIsToldToWhoeverAsksFirstAlsoWhenItCameBefore) {
    int ends[2];
    ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
    const Descriptor host(ends[0]);
    const std::string_view greeting = "Welcome to web1\n";
    // Sent before the exchange exists, so the bytes are waiting when it starts to read.
    ASSERT_EQ(::send(host.get(), greeting.data(), greeting.size(), 0), std::ssize(greeting));
    const auto exchange = std::make_shared<Exchange>(
        std::make_unique<support::SocketStream>(Descriptor(ends[1])), system_time());
    tasks::wait_for({}, 50ms); // time enough to take the greeting for an answer to nobody
    // Read as a packet, the letters "Welc" would be a length of 1,466,264,675. The error has to
    // quote the text instead, because that tells the user what is wrong on the host.
    const auto answer = exchange->call(make_packet(PacketType::init), {});
    ASSERT_FALSE(answer);
    EXPECT_TRUE(answer.error().text.contains("the host printed \"Welcome to web1\" first"))
        << answer.error().text;
}

TEST_F(OddServer, AHandleThatComesTooLateIsClosed) {
    ScriptedSftpServer server(silent_on(PacketType::open));
    const auto client = server.client();
    std::stop_source source;
    auto opening = std::async(std::launch::async, [&] {
        return failure_of(client->open("x", OpenMode::read, {}, source.get_token()));
    });
    // Waiting for the request here makes sure that the server has it before the caller gives up.
    // Otherwise there might be no late answer to deal with.
    const auto request = server.await(PacketType::open);
    source.request_stop();
    EXPECT_EQ(opening.get(), "Cancelled");
    server.send(request.answer(PacketType::handle, std::string_view("late")));
    // Nobody is left to take the handle, so the client has to close it by itself, or it would stay
    // open on the server for the rest of the connection.
    EXPECT_EQ(server.await(PacketType::close).subject(), "late");
}

TEST_F(OddServer, WorkInSeveralFoldersOpensEachOnlyOnce) {
    for (const bool is_root : {false, true}) {
        ScriptedSftpServer server;
        const auto client = server.client();
        if (is_root)
            client->guard_paths(1000);
        // Each call begins a separate piece of work on the same connection. The root variant needs
        // the guard that was set just above.
        const auto begin = [&] { return is_root ? client->for_one_work() : client->for_deletion(); };
        const std::pair<std::string, std::shared_ptr<SftpClient>> works[] = {{path("a"), begin()},
                                                                             {path("b"), begin()}};
        std::vector<Pending<void>> removals;
        // The works take turns, so opening b must not make the first work forget a. Six removals
        // may cost two OPENDIR requests, one for each folder.
        for (int i = 0; i < 3; ++i)
            for (const auto& [at, within] : works) {
                std::filesystem::create_directory(at);
                // Kept until the end, so that no removal is dropped while the requests are being
                // counted.
                removals.push_back(within->begin_remove(at + "/file"));
            }
        EXPECT_EQ(server.requests(PacketType::opendir).size(), 2u);
    }
}

TEST_F(OddServer, AServerThatNamesEveryDescriptorIsNotAskedWithoutEnd) {
    ScriptedSftpServer server([](SftpRequest& request) -> std::optional<Bytes> {
        if (request.type == PacketType::readlink)
            return request.names({{.name = "/another"}});
        return std::nullopt;
    });
    const auto client = server.client();
    // The answer always names another path, so a client that kept looking for its folder would go
    // on without end. The limit turns that into a failed test instead of one that hangs.
    EXPECT_TRUE(client->for_deletion()->remove(put("file"), tasks::TimeLimit({}, 30s).token()));
}

TEST_F(OddServer, AServerThatAnswersNoQuestionAboutLinksStillDeletes) {
    ScriptedSftpServer server([](SftpRequest& request) {
        return request.type == PacketType::readlink ? std::optional(request.status(StatusCode::bad_message))
                                                    : std::nullopt;
    });
    const auto client = server.client();
    EXPECT_TRUE(client->for_deletion()->remove(put("file")));
}

TEST_F(OddServer, HangingUpWakesAListingWithSixteenRequestsUnderWay) {
    ScriptedSftpServer server(silent_on(PacketType::readdir));
    const auto client = server.client();
    auto listing = std::async(std::launch::async, [&] { return failure_of(client->read_dir("/")); });
    // The connection is closed only when all 16 READDIR requests are out, so the listing has to be
    // woken with none of them answered.
    server.await(PacketType::readdir, 16);
    client->close();
    EXPECT_EQ(listing.get(), "The connection to the server was lost");
    // A request made after the closing fails with the same words and doesn't wait for an answer.
    EXPECT_EQ(failure_of(client->stat("/")), "The connection to the server was lost");
}

TEST_F(OddServer, AShortAnswerIsNotTheEnd) {
    ScriptedSftpServer server([](SftpRequest& request) {
        // The last four bytes of a READ are its length. It is cut to 5000 at most and the request
        // then served, so the client gets less than it asked for and has to fetch the gap. The
        // file's 1,000,003 bytes leave a last piece of an odd size.
        if (request.type == PacketType::read)
            overwrite_number(request.packet, request.packet.size() - 4, std::min(length_of(request), 5000u));
        return std::nullopt;
    });
    const auto content = noise(1'000'003);
    auto file = server.client()->open(put("file", content), OpenMode::read).value();
    EXPECT_TRUE(read_to_end(file) == content);
}

TEST_F(OddServer, ASmallFileAndItsEndAreAskedForTogether) {
    ScriptedSftpServer server(silent_on(PacketType::read));
    auto file = server.client()->open(put("file", "small"), OpenMode::read).value();
    // With the size known, the client can ask for the 5 bytes and for the end of the file at once.
    file.expect_size(5);
    auto reading = std::async(std::launch::async, [&] { return read_to_end(file); });
    // Neither READ has been answered yet, so two arriving here proves that the second didn't wait
    // for the first. The count at the end shows that no third was needed.
    server.await(PacketType::read, 2);
    for (const auto& request : server.requests(PacketType::read))
        server.pass_on(request);
    EXPECT_EQ(reading.get(), "small");
    EXPECT_EQ(server.requests(PacketType::read).size(), 2u);
}

TEST_F(OddServer, PiecesAreAsLongAsTheServerAllows) {
    // A server that states its limits gets pieces of 261,120 bytes. One that answers with four
    // zeros has stated none, and the client stays at 32,768.
    for (const auto& [tells_limits, longest] : {std::pair{true, 261'120u}, {false, 32'768u}}) {
        const support::MovedClock clock;
        ScriptedSftpServer server([&](SftpRequest& request) -> std::optional<Bytes> {
            if (request.type == PacketType::extended && !tells_limits)
                return request.answer(PacketType::extended_reply, 0ul, 0ul, 0ul, 0ul);
            return std::nullopt;
        });
        const auto client = server.client(clock);
        auto written = client->open(path("file"), OpenMode::create_or_truncate).value();
        ASSERT_TRUE(written.write_all(as_bytes(noise(4'000'000))) && written.close());
        auto read = client->open(path("file"), OpenMode::read).value();
        ASSERT_TRUE(read_to_end(read));
        // Compares the longest request of each kind, since the last piece of a file may be
        // shorter. With 4,000,000 bytes there is room for full pieces at either length.
        for (const auto type : {PacketType::write, PacketType::read})
            EXPECT_EQ(length_of(std::ranges::max(server.requests(type), {}, length_of)), longest);
    }
}

TEST_F(OddServer, WhatMakesNoSenseFailsItsRequest) {
    const std::string senseless = "The server's answer makes no sense";
    // Makes a packet whose first field, the length, doesn't fit what follows, to see what the
    // client concludes from the beginning alone.
    const auto with_head = [](std::uint32_t length, PacketType type) {
        return [=](SftpRequest& request) {
            auto head = request.answer(type);
            overwrite_number(head, 0, length);
            return head;
        };
    };
    // A length of 4,194,304 is still allowed, so that packet fails as an answer and not for its
    // size; one byte more is refused as too large. Four bytes can't hold the type (1) and the
    // request's number (4). For the handle, 266 is 1 + 4 + 4 for the string's length + 257, one
    // byte beyond the 256 allowed.
    const std::pair<ScriptedSftpServer::Script, std::string> cases[] = {
        {[](auto& r) { return r.status(StatusCode::permission_denied); }, "Permission denied"},
        {[](auto& r) { return r.status(StatusCode::ok); }, senseless},
        {[](auto& r) { return r.answer(PacketType::data, std::string()); }, senseless},
        {[](auto& r) { return r.answer(PacketType::data, 100u); }, senseless},
        {[](auto& r) { return r.answer(PacketType::data, std::string(length_of(r) + 1, 'x')); }, senseless},
        {with_head(4'194'304, PacketType::data), senseless},
        {with_head(4'194'305, PacketType::data),
         "SFTP server sent a 4194305 byte packet, more than the 4194304 allowed"},
        {with_head(4, PacketType::data), "SFTP server sent a 4 byte packet, too short"},
        {with_head(266, PacketType::handle), "SFTP server sent a handle longer than the 256 bytes allowed"},
    };
    for (const auto& [answer, text] : cases) {
        ScriptedSftpServer server(silent_on(PacketType::read));
        auto file = server.client()->open(put("file"), OpenMode::read).value();
        auto reading = std::async(std::launch::async, [&] { return failure_of(read_to_end(file)); });
        auto request = server.await(PacketType::read);
        server.send(*answer(request));
        EXPECT_EQ(reading.get(), text);
    }
}

TEST_F(OddServer, AListingIsWholeUpToTheGuardsLimits) {
    // The rows lie on both sides of the limits. 100 × 1000 names pass and 11 × 9091 = 100,001
    // don't; 4096 replies pass and 4097 don't. The last row has only 17 names, but together they
    // are 68,000,000 characters long.
    const struct {
        std::size_t replies, names_each, name_length;
        bool is_refused;
    } cases[] = {{200, 1000, 1, true}, {11, 9091, 1, true}, {100, 1000, 1, false},
                 {4097, 1, 1, true},   {4096, 1, 1, false}, {17, 1, 4'000'000, true}};

    // One after the other under the same handle: each counts from zero.
    std::size_t listings = 0;
    std::size_t replies = 0;
    ScriptedSftpServer server([&](SftpRequest& request) -> std::optional<Bytes> {
        if (request.type == PacketType::opendir) {
            ++listings;
            replies = 0;
        }
        if (request.type != PacketType::readdir)
            return std::nullopt;
        // The number of OPENDIR requests picks the row, so the listings below must be read in the
        // order of the table, each with one OPENDIR.
        const auto& now = cases[listings - 1];
        if (++replies > now.replies)
            return request.status(StatusCode::end_of_file);
        return request.names(std::vector<DirEntry>(now.names_each, {std::string(now.name_length, 'x')}));
    });
    const auto client = server.client();
    for (const auto& expected : cases) {
        const auto entries = client->read_dir("/");
        if (expected.is_refused)
            EXPECT_EQ(failure_of(entries), "velith: directory listing too large");
        else
            EXPECT_EQ(entries.value().size(), expected.replies * expected.names_each);
    }
}

TEST(Pace, FollowsTheLine) {
    Pace pace;
    // Plays six rounds that each carry the amount Pace proposes. A round lasts as long as the line
    // needs for the bytes, but at least one round trip. The same Pace is used throughout, so each
    // expectation starts from where the last one ended.
    const auto after_rounds_at = [&](double bytes_per_second, std::chrono::microseconds round_trip = 50ms) {
        for (int round = 0; round < 6; ++round) {
            const std::chrono::microseconds carrying(std::llround(1e6 * pace.amount() / bytes_per_second));
            pace.note(pace.amount(), std::max(carrying, round_trip), round_trip);
        }
        return pace.amount();
    };
    EXPECT_EQ(after_rounds_at(1e9), Pace::most);
    // At 1,000,000 bytes a second the amount settles near 300,000, which is what the line carries
    // in 0.3 s. A much slower or faster line ends at the least or the most instead.
    EXPECT_NEAR(after_rounds_at(1e6), 300'000, 5000);
    EXPECT_EQ(after_rounds_at(1e4), Pace::least);
    // Coming from the least amount, six rounds are enough to climb back to the most.
    EXPECT_EQ(after_rounds_at(1e8), Pace::most);
    // The line is as fast as in the first case, but the round trip is 100 µs instead of 50 ms, and
    // then another upper limit holds.
    EXPECT_EQ(after_rounds_at(1e9, 100us), Pace::most_nearby);
}

} // namespace
} // namespace velith::sftp
