/*
 * Checks downloads from a server that ends a file too early or falls silent, and one that replaces
 * the file of a running program. A ScriptedSftpServer shortens or swallows the read requests, and
 * open_session gives it the session id that the job names. The cases about silence wait until the
 * reads have reached the server and then move the clocks by hand, because time that passes earlier
 * would count for nothing.
 */
#include "transfers.h"

namespace velith::sftp {

using support::ScriptedSftpServer;
using support::SftpRequest;

// The size says 300000 bytes, and the server ends the file at 200000. The first try has to fail
// and leave an old file as it was; the retry accepts the early end.
TEST_F(Transfers, AFileThatTheServerEndsTooEarlyIsNotDone) {
    constexpr std::uint64_t whole = 300'000, given = 200'000;
    ScriptedSftpServer server([&](SftpRequest& request) -> std::optional<Bytes> {
        if (request.type != PacketType::read)
            return std::nullopt;
        const auto offset = offset_of(request);
        if (offset >= given)
            return request.status(StatusCode::end_of_file);
        // The length is the last field of a read request, in its last four bytes. It is cut so
        // that no answer reaches beyond 200000: a read of 32768 bytes at 196608 becomes one of
        // 3392.
        const auto at = request.packet.size() - 4;
        const auto length = wire::Reader(ByteView(request.packet).subspan(at)).number<std::uint32_t>();
        overwrite_number(request.packet, at,
                         static_cast<std::uint32_t>(std::min(length + offset, given) - offset));
        return std::nullopt;
    });
    open_session("e", server.client());
    const std::string reason = "Only 200000 of the file's 300000 bytes came from the server";
    put(there_ / "a", std::string(whole, 'x'));
    EXPECT_EQ(run(job("new", Download, "a", {}, "e")), "failed: IO error: " + reason);
    put(here_ / "a", "old");
    EXPECT_EQ(run(job("old", Download, "a", ConflictPolicy::Overwrite, "e")), "failed: IO error: " + reason);
    EXPECT_EQ(content_of(here_ / "a"), "old");
    // Some network drives name a wrong size, and their files must be had all the same.
    ASSERT_TRUE(queue_.retry_job("old"));
    EXPECT_EQ(outcome("old"), "completed");
    EXPECT_EQ(content_of(here_ / "a"), std::string(given, 'x'));
    EXPECT_EQ(call("sftp_read_file", {{"sessionId", "e"}, {"path", there_ / "a"}}),
              "Failed to read file: IO error: Failed to read chunk: " + reason);
}

TEST_F(Transfers, ADownloadReplacesAProgramThatRuns) {
    copy_file("/usr/bin/sleep", here_ / "a");
    put(there_ / "a", "new");
    const auto program = (here_ / "a").string();
    // Linux refuses to write into the file of a running program, so the download succeeds only if
    // it puts a new file at the name. The program sleeps long enough to be running until it is
    // killed.
    const char* const command[] = {program.c_str(), "1000", nullptr};
    pid_t running;
    ASSERT_EQ(
        ::posix_spawn(&running, command[0], nullptr, nullptr, const_cast<char* const*>(command), environ), 0);
    EXPECT_EQ(run(job("1", Download, "a", ConflictPolicy::Overwrite)), "completed");
    EXPECT_EQ(content_of(here_ / "a"), "new");
    ::kill(running, SIGKILL);
    ::waitpid(running, nullptr, 0);
}

TEST_F(Transfers, AGapInTheNetworkHoldsAJobUpUntilSomebodyCancelsIt) {
    for (const bool is_cancelled : {false, true}) {
        const std::string name = is_cancelled ? "cancelled" : "completed";
        auto& requests_clock = kept_clock();
        ScriptedSftpServer silent([](SftpRequest& request) {
            return request.type == PacketType::read ? std::optional(ScriptedSftpServer::silence)
                                                    : std::nullopt;
        });
        const auto client = silent.client(requests_clock);
        // before is captured once, so the moment at which the server was last heard stays the same
        // however far the clock moves.
        set_last_heard(*client, [before = requests_clock.monotonic() - 1s] { return before; });
        open_session(name, client);
        put(there_ / name, "text");
        start(job(name, Download, name, {}, name));
        silent.await(PacketType::read, 2);
        for (int i = 0; i < 10; ++i)
            pass_time(requests_clock, 900ms); // just below the limit for a stall
        EXPECT_EQ(stored(name).status, Running);
        // Either the job is cancelled while its reads hang, or the swallowed reads are passed on
        // at last and their late answers complete it.
        if (is_cancelled)
            ASSERT_TRUE(queue_.cancel_job(name));
        else
            for (const auto& request : silent.requests(PacketType::read))
                silent.pass_on(request);
        // The name of the case is also the outcome that it expects.
        EXPECT_EQ(outcome(name), name);
        EXPECT_EQ(content_of(here_ / name), is_cancelled ? "(missing)" : "text");
    }
}

TEST_F(Transfers, AServerThatFallsSilentFailsTheJob) {
    auto& requests_clock = kept_clock();
    ScriptedSftpServer silent([](SftpRequest& request) {
        return request.type == PacketType::read ? std::optional(ScriptedSftpServer::silence) : std::nullopt;
    });
    open_session("q", silent.client(requests_clock));
    put(there_ / "a", "text");
    start(job("1", Download, "a", {}, "q"));
    silent.await(PacketType::read);
    // Here no last sign of the server is set, and the requests that time out have to end the job
    // by themselves.
    let_requests_time_out(requests_clock, "1");
    EXPECT_EQ(outcome("1"), "failed: IO error: The host stopped responding");
}

} // namespace velith::sftp
