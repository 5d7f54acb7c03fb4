/*
 * Checks which remote files can be read as text, and that a refusal comes with the right reason
 * and leaves no file open. Most cases put a file in the local folder and compare the answer of
 * sftp_read_file; others call read_remote_file_capped directly, with a limit of their own.
 */
#include "file_commands.h"
#include "sftp/files/reading.h"

namespace velith::sftp {
namespace {

using Reading = FileCommands;

// 5 * 1024 * 1024 bytes; a file of exactly this size is still read.
constexpr std::size_t limit = 5'242'880;

TEST_F(Reading, TextComesBackAsItIs) {
    // The zero byte comes after the first 8192 bytes, where it no longer makes a file binary. The
    // last text has a three-byte character across the 65,536th byte, which must survive reading in
    // pieces.
    for (const auto& text : {std::string(), std::string("\xef\xbb\xbfgrün\r\n\"\\"), std::string(limit, 'a'),
                             std::string(8192, 'a') + '\0', std::string(65'535, 'a') + "€"})
        EXPECT_TRUE(call("sftp_read_file", put("file", text)) == json::to_text(text)) << text.size();
}

TEST_F(Reading, WhatTheEditorCannotHoldIsRefused) {
    constexpr auto binary = "File appears to be binary and cannot be edited as text.";
    // A zero byte at index 8191 is just within the part that is looked at. The third file is both
    // too large and binary, and binary is the reason given.
    const std::pair<std::string, std::string> cases[] = {
        {std::string(limit + 1, 'a'), "File exceeds the 5 MB size limit for the built-in editor."},
        {std::string(8191, 'a') + '\0', binary},
        {'\0' + std::string(limit, 'a'), binary},
        {"caf\xe9", "File is not valid UTF-8 text."},
    };
    for (const auto& [content, refusal] : cases)
        EXPECT_EQ(call("sftp_read_file", put("file", content)),
                  "Failed to read file: Invalid input: " + refusal);
    // Closing may still be under way when the answer arrives, so the client settles before the
    // open files are counted.
    support::settle(*server_.client);
    EXPECT_EQ(server_.process.open_below(folder.path()), 0u);
}

TEST_F(Reading, OnlyRegularFilesAreOpened) {
    ASSERT_EQ(::mkfifo(path("pipe").c_str(), 0600), 0);
    fs::create_symlink("pipe", path("link"));
    // Opening a pipe without a writer can block, and /dev/zero has no end, so the type must be
    // known beforehand, also behind a link.
    for (const auto& special : {path("pipe"), path("link"), std::string("/dev/zero")}) {
        const auto refusal = "Invalid input: Not a regular file: " + special;
        EXPECT_EQ(call("sftp_read_file", special), "Failed to read file: " + refusal);
        EXPECT_EQ(failure_of(read_remote_file_capped(*server_.client, special, "test", 100)), refusal);
    }
    EXPECT_EQ(call("sftp_read_file", folder.path()),
              "Failed to read file: IO error: Failed to read chunk: Failure");
    EXPECT_EQ(call("sftp_read_file", path("missing")),
              "Failed to read file: IO error: Failed to open file: No such file");
    EXPECT_EQ(call("sftp_read_file", "/proc/sys/kernel/ostype"), R"("Linux\n")"); // its size is 0
}

TEST_F(Reading, ACapHoldsWhetherTheServerTellsSizesOrNot) {
    // The cap itself still fits, and one byte more doesn't.
    constexpr std::size_t cap = 1024 * 1024 + 7;
    const auto content = noise(cap);
    put("fits", content);
    put("large", content + "x");
    for (const bool tells : {true, false}) {
        ScriptedSftpServer server([&](SftpRequest& request) -> std::optional<Bytes> {
            if (!tells && (request.type == PacketType::stat || request.type == PacketType::fstat))
                return request.answer(PacketType::attributes, Attributes{});
            return std::nullopt;
        });
        const auto client = server.client();
        EXPECT_EQ(failure_of(read_remote_file_capped(*client, path("large"), "test", cap)),
                  "Invalid input: " + path("large") + " is larger than 1 MiB and cannot be opened this way.");
        // With a size the large file is refused unread; without one, only reading can show that it
        // goes past the cap.
        EXPECT_EQ(server.requests(PacketType::read).empty(), tells);
        EXPECT_TRUE(as_text(read_remote_file_capped(*client, path("fits"), "test", cap).value().bytes) ==
                    content);
    }
}

} // namespace
} // namespace velith::sftp
