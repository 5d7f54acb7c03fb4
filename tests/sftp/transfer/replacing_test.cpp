/*
 * Replaces a text on the server while something goes wrong, and checks that the old or the new
 * text is left whole, apart from a few cases where the failure has to say so. Each case combines a
 * writer, a way in which the server makes it write, and a mishap. write_at_mishap runs one write
 * with the mishap at a given request and judges the file and the reported failure. The test at the
 * end repeats it with the mishap one request later each time, until the write is over before it
 * comes.
 */
#include "sftp/files/target.h"
#include "transfers.h"

namespace velith::sftp {

using support::ScriptedSftpServer;
using support::SftpRequest;

namespace {

// A save goes through the command, an upload through the queue, and the agent's write calls Target
// directly.
enum class Writer { save, upload, agent };
// The order counts: from itself on, the old file itself is written, and write_at_mishap compares
// with >=.
enum class Way { beside, beside_what_opening_empties, itself, itself_in_the_end };
// The order counts here too: everything before cut_line is a form of full disk.
enum class Mishap { full_disk, untold_full_disk, full_disk_without_cutting, cut_line, cancel };

const std::string shorter(1'500, 's');
const std::string longer(3'000, 'l');
// Four blocks of 512 bytes are 2,048 bytes, enough for the shorter text but not for the longer
// one. Ignoring the signal makes a write beyond the limit fail instead of ending the server.
constexpr auto disk_for_shorter = "trap '' XFSZ; ulimit -f 4; exec";

// Some servers say that they have written all when only the beginning had room.
void keep_beginning(SftpRequest& request) {
    constexpr std::size_t room = 2'048;
    auto fields = request.fields();
    const auto handle = fields.text();
    const auto offset = fields.number<std::uint64_t>();
    // The packet is rebuilt with less data: 3,000 bytes at offset 0 become 2,048, and the server
    // then truthfully reports success for the shortened request. A write that begins beyond the
    // room goes on unchanged.
    if (offset < room)
        request.packet = request.answer(request.type, handle, offset, fields.text().substr(0, room - offset));
}

// What makes a server have the file written in that way.
bool is_refused(Way way, const SftpRequest& request) {
    // Without a temporary file beside it, the old file has to be written itself. In the other case
    // the copy can be made, but both forms of rename are refused, so the writer learns of it just
    // at the end.
    if (way == Way::itself)
        return request.type == PacketType::open && request.subject().ends_with(".tmp");
    return way == Way::itself_in_the_end &&
           (request.type == PacketType::rename || request.subject() == "posix-rename@openssh.com");
}

class Replacing : public Transfers, public testing::WithParamInterface<std::tuple<Writer, Way, Mishap>> {
  protected:
    // Gives the failure, or nothing.
    std::string write(const std::string& text, const std::string& id) {
        const auto path = there_ / "a";
        const auto writer = std::get<Writer>(GetParam());
        if (writer == Writer::upload) {
            put(here_ / "a", text);
            const auto ending = run(job(id, Upload, "a", ConflictPolicy::Overwrite, id));
            return ending == "completed" ? "" : ending;
        }
        if (writer == Writer::save) {
            const auto answer =
                call("sftp_write_file", {{"sessionId", id}, {"path", path}, {"content", text}});
            return answer == "null" ? "" : answer;
        }
        const auto sftp = sessions_.get_active_sftp(id).value();
        auto target = Target::open(
            *sftp, {.path = path, .size = text.size(), .old = FileStatus{}, .is_for_old_itself = true});
        auto written = target ? target->write(as_bytes(text)) : Fail(target.error());
        // Each step runs only if the one before went well, so written keeps the first error.
        if (written)
            written = target->end();
        if (written)
            written = target->closed();
        if (written)
            return "";
        const IoError error = IoError::other(written.error().text);
        // Once the target is open, it words the failure itself, since it knows what state the file
        // was left in.
        return target ? target->told(error).display() : error.text;
    }

    // Writes the new text over the old one, while the mishap comes at a request. False if that never came.
    bool write_at_mishap(const std::string& old_text, const std::string& new_text, int step) {
        const auto [writer, way, mishap] = GetParam();
        const auto id = fmt::format("{} {}", new_text.size(), step);
        SCOPED_TRACE(id);
        const bool is_disk_full = mishap < Mishap::cut_line;
        put(there_ / "a", old_text);
        // Starts far too high for the requests of opening the session to use it up. It is set to
        // step right before the write, so step 1 strikes at the first request counted after that.
        std::atomic<int> left = 1'000'000; // until the mishap
        ScriptedSftpServer server(
            [&](SftpRequest& request) -> std::optional<Bytes> {
                const int now = --left;
                // A cancel comes once, at exactly zero, while a cut line stays cut for every later
                // request.
                if (now == 0 && mishap == Mishap::cancel)
                    (void)queue_.cancel_job(id);
                if (now <= 0 && mishap == Mishap::cut_line) {
                    server.real.kill();
                    return ScriptedSftpServer::silence;
                }
                if (mishap == Mishap::untold_full_disk && request.type == PacketType::write)
                    keep_beginning(request);
                // The server then cannot shorten a file, so bytes that were added behind the old
                // text stay there.
                if (mishap == Mishap::full_disk_without_cutting && request.type == PacketType::fsetstat)
                    return request.status(StatusCode::unsupported);
                if (way == Way::beside_what_opening_empties)
                    return ScriptedSftpServer::empty_what_is_opened(request);
                return is_refused(way, request) ? std::optional(request.status(StatusCode::permission_denied))
                                                : std::nullopt;
            },
            is_disk_full ? disk_for_shorter : support::SftpServerProcess::plain);
        open_session(id, server.client());
        left = step;
        const auto failure = write(new_text, id);

        const auto text = content_of(there_ / "a");
        // A half is allowed just where the line is cut while the old file itself is being written.
        // There the new text may still lie in a copy, which the failure names.
        const bool may_be_half =
            mishap == Mishap::cut_line && (way >= Way::itself || writer == Writer::agent);
        const bool is_told_as_half = failure.contains("Failed to write the whole file");
        if (failure.empty())
            EXPECT_EQ(text, new_text);
        else if (may_be_half && is_told_as_half)
            expect_named_copy(failure, new_text);
        else if (is_disk_full && is_told_as_half)
            EXPECT_TRUE(mishap == Mishap::full_disk_without_cutting && text.size() > old_text.size() &&
                        text.starts_with(old_text))
                << failure;
        else
            EXPECT_TRUE(text == old_text || (text == new_text && mishap == Mishap::cut_line)) << failure;
        // The one entry is the file itself, so no temporary copy is left. After a cut line nobody
        // was connected to remove it.
        if (mishap != Mishap::cut_line)
            EXPECT_EQ(entries_in(there_.path()), 1) << failure;
        // Trying again over a new connection has to succeed and also clear away what the broken
        // upload left.
        if (writer == Writer::upload && mishap == Mishap::cut_line && !failure.empty()) {
            const support::SftpServer again;
            open_session("again " + id, again.client);
            EXPECT_EQ(write(new_text, "again " + id), "");
            EXPECT_EQ(content_of(there_ / "a"), new_text);
            EXPECT_EQ(entries_in(there_.path()), 1);
        }
        for (const auto& entry : std::filesystem::directory_iterator(there_.path()))
            remove(entry.path());
        // A full disk does not depend on the step, so one pass is enough and the caller's loop
        // ends.
        return left <= 0 && !is_disk_full;
    }

    void expect_named_copy(const std::string& failure, const std::string& new_text) {
        const auto start = failure.find("beside it in ");
        if (start == failure.npos)
            return;
        // 13 is the length of "beside it in ", and the name runs up to the closing bracket.
        const auto name = failure.substr(start + 13, failure.find(')') - start - 13);
        EXPECT_EQ(content_of(there_ / name), new_text) << failure;
    }
};

using testing::Values;

constexpr auto ways = [] { return Values(Way::beside, Way::itself, Way::itself_in_the_end); };

INSTANTIATE_TEST_SUITE_P(Transfers, Replacing,
                         testing::Combine(Values(Writer::save, Writer::upload, Writer::agent), ways(),
                                          Values(Mishap::full_disk, Mishap::untold_full_disk,
                                                 Mishap::full_disk_without_cutting, Mishap::cut_line)));
// These servers empty a file when it is opened.
INSTANTIATE_TEST_SUITE_P(Emptied, Replacing,
                         testing::Combine(Values(Writer::save, Writer::upload),
                                          Values(Way::beside_what_opening_empties),
                                          Values(Mishap::full_disk, Mishap::cut_line)));
// Nobody can cancel a save.
INSTANTIATE_TEST_SUITE_P(Cancelled, Replacing,
                         testing::Combine(Values(Writer::upload),
                                          Values(Way::beside, Way::beside_what_opening_empties, Way::itself,
                                                 Way::itself_in_the_end),
                                          Values(Mishap::cancel)));

} // namespace

TEST_P(Replacing, LeavesTheOldTextOrTheNewOneWhole) {
    // The loop needs no known number of requests: it ends with the first step that lies beyond the
    // last one.
    for (int step = 1; write_at_mishap(shorter, longer, step); ++step)
        ;
    // The other direction shows that no tail of a longer old text remains behind a shorter new
    // one.
    for (int step = 1; write_at_mishap(longer, shorter, step); ++step)
        ;
}

} // namespace velith::sftp
