#include "sftp/elevation/auth_watch.h"
#include "sftp/elevation/stdout_target.h"
#include "ssh/connection/peer.h"
#include "support/socket_stream.h"

namespace velith::sftp::elevation {
namespace {

using namespace std::string_literals;
using Chunks = std::vector<std::string>;

TEST(ErrorOutput, IsSummedUpByItsFirstAndLastWords) {
    std::string long_line;
    for (int i = 0; i < 299; ++i)
        long_line += "ä";
    const std::pair<std::string, std::string> cases[] = {
        {"", ""},
        {"\n \r\n***\n", ""},
        {" one\a\xff \n", "one\uFFFD"},
        {"one\rtwo", "one two"},
        {"one\n--\ntwo\nthree\n", "one … three"},
        {"lecture MARK x MARK Sorry.\nsudo: no\n", "Sorry. sudo: no"},
        {"[sudo: MARK ] Password:\nno", "no"},
        {long_line + "x", long_line + "x"},
        {long_line + " y", long_line + "…"},
        {"lost\nab" + std::string(8191, '\n'), "b"},
    };
    for (const auto& [output, summary] : cases) {
        StderrLog log;
        log.append(output);
        EXPECT_EQ(log.summary("MARK"), summary);
    }
}

TEST(ErrorOutput, ShowsEachPromptOnce) {
    using enum WatchVerdict;

    const struct {
        AuthWatch watch;
        std::vector<std::pair<std::string, WatchVerdict>> chunks;
    } cases[] = {
        {{"ABA", true},
         {{"xA", Quiet}, {"B", Quiet}, {"A", TypePassword}, {"BA", Quiet}, {"BA", PromptedAgain}}},
        {{"ABA", true}, {{"ABABA", TypePassword}}},
        {{"ABA", true}, {{"ABA ABA", PromptedAgain}}},
        {{"ABA", false}, {{"ABA", PasswordMissing}}},
        {{{}, true}, {{"ABA", Quiet}}},
    };

    for (auto [watch, chunks] : cases)
        for (const auto& [chunk, verdict] : chunks)
            EXPECT_EQ(watch.on_stderr(chunk), verdict) << chunk;
}

TEST(Output, IsKeptFromTheMarkerUpToTheLimit) {
    const struct {
        Chunks chunks;
        std::string kept;
        bool fits;
    } cases[] = {
        {{"hello MA", "R", "Kab", "MARK"}, "abMARK", true},
        {{std::string(70'000, 'x') + "MAR", "Ka"}, "a", true},
        {{"MARKabc", "defg"}, "abc", false},
        {{"MARKabcdefg"}, "", false},
    };

    for (const auto& [chunks, kept, fits] : cases) {
        Observed observed;
        Collect target("MARK", 6);
        EXPECT_EQ(
            std::ranges::all_of(chunks, [&](auto& chunk) { return target.accept(observed, chunk, {}); }),
            fits);
        EXPECT_TRUE(target.is_ready());
        EXPECT_EQ(observed.kept_output, kept);
        EXPECT_EQ(observed.overflowed, !fits);
    }
}

TEST(Output, IsPipedWhenItBeginsAsAFileServers) {
    const struct {
        Chunks chunks;
        std::string piped;
        std::optional<std::string> unexpected;
    } cases[] = {
        {{"\0\4\0"s, "\0\2a"s, "text"}, "\0\4\0\0\2atext"s, {}},
        {{"\0\4\0\1\2"s}, "", ""},
        {{"\0\0\0\0\2"s}, "", ""},
        {{"\0\0\0\5\3"s}, "", ""},
        {{" Welcome\r\nhome \n"}, "", "Welcomehome"},
        {{std::string(200, 'x')}, "", std::string(120, 'x')},
    };

    for (const auto& [chunks, piped, unexpected] : cases) {
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
        support::SocketStream reader{Descriptor(ends[0])};
        const auto writer = std::make_shared<support::SocketStream>(Descriptor(ends[1]));
        Observed observed;
        Pipe target(writer);
        for (const auto& chunk : chunks)
            EXPECT_EQ(target.accept(observed, chunk, {}), !unexpected);
        if (unexpected)
            EXPECT_EQ(failure(observed, {"/sudo", SftpElevationMethod::Sudo}, {}),
                      ElevationError(ElevationError::Kind::UnexpectedOutput, *unexpected));
        else
            target.close();
        EXPECT_EQ(ssh::test::read_all(reader), piped);
    }
}

} // namespace
} // namespace velith::sftp::elevation
