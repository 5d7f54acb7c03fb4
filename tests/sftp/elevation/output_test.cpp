/*
 * These tests hand output, piece by piece, to the classes that take it in during elevation:
 * StderrLog sums up errors and counts password prompts, Collect keeps what follows a marker, and
 * Pipe passes bytes on if they begin like a file server's. Markers and headers are cut across
 * pieces on purpose, since a stream may break anywhere.
 */
#include "sftp/elevation/stdout_target.h"
#include "utils/bytes.h"

#include <gtest/gtest.h>

namespace velith::sftp::elevation {
namespace {

using namespace std::string_literals;
using Chunks = std::vector<std::string>;

TEST(ErrorOutput, IsSummedUpByItsFirstAndLastWords) {
    std::string long_line;
    // With "x" the line has 300 characters and stays whole. With " y" it has 301, so it is cut,
    // and no space is left before the ellipsis.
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
    // The last case shows how much is held: of its 8198 bytes the final 8192 are "b" and 8191 line
    // breaks, so "lost" and "a" are gone.
    for (const auto& [output, summary] : cases) {
        StderrLog log("MARK");
        log.append(output);
        EXPECT_EQ(log.summary(), summary);
    }
}

TEST(ErrorOutput, ShowsEachPromptOnce) {
    // A prompt's letters count once: after "ABA", the first "BA" can't borrow the A already used,
    // but the next makes "BABA", which holds a new prompt. One split across pieces is found even
    // after 9000 other bytes.
    const struct {
        StderrLog log;
        std::vector<std::pair<std::string, std::size_t>> chunks; // with the prompts so far
    } cases[] = {
        {StderrLog("ABA"), {{"xA", 0}, {"B", 0}, {"A", 1}, {"BA", 1}, {"BA", 2}}},
        {StderrLog("ABA"), {{"ABABA", 1}}},
        {StderrLog("ABA"), {{"ABA ABA", 2}}},
        {StderrLog("ABA"), {{"ABA", 1}, {std::string(9000, 'x') + "A", 1}, {"BA", 2}}},
        {StderrLog(), {{"ABA", 0}}},
    };

    // Each log is copied out of the const table, because append changes it.
    for (auto [log, chunks] : cases)
        for (const auto& [chunk, prompts] : chunks) {
            log.append(chunk);
            EXPECT_EQ(log.prompts(), prompts) << chunk;
        }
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
        // all_of stops at the first refusal, as a caller would. With a limit of 6, "abc" is kept
        // but "defg" would make 7 and is dropped whole.
        EXPECT_EQ(std::ranges::all_of(chunks, [&](auto& chunk) { return target.accept(observed, chunk); }),
                  fits);
        EXPECT_TRUE(target.is_ready());
        EXPECT_EQ(observed.kept_output, kept);
        EXPECT_EQ(observed.overflowed, !fits);
    }
}

TEST(Output, IsPipedWhenItBeginsAsAFileServers) {
    // The first four bytes are a packet's length, big-endian, and the fifth its type. A length of
    // 262,144 with type 2 passes; one more byte, a length of 0 or type 3 is refused.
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
        Observed observed;
        Pipe target;
        for (const auto& chunk : chunks)
            EXPECT_EQ(target.accept(observed, chunk), !unexpected);
        // Refused output becomes the error's text, without its control characters and cut to 120
        // characters.
        if (unexpected)
            EXPECT_EQ(failure(observed, {"/sudo", SftpElevationMethod::Sudo}),
                      ElevationError(ElevationError::Kind::UnexpectedOutput, *unexpected));
        else
            target.close();
        Bytes read(100);
        read.resize(target.read(read));
        EXPECT_EQ(as_text(read), piped);
        EXPECT_FALSE(target.is_waiting());
    }
}

} // namespace
} // namespace velith::sftp::elevation
