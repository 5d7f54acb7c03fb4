/*
 * Cuts a command's output down while it arrives and words it for the agent. `push` fills the head
 * first and sends the rest to the tail, `finish` works out what is missing between them, and
 * `render` puts the status lines before both streams.
 */
#include "agents/connection/exec_output.h"

#include "utils/text.h"

#include <fmt/format.h>

namespace velith::agents {

void CappedOutput::push(ByteView bytes) {
    total_ += bytes.size();
    const auto for_head = std::min(bytes.size(), head_size_ - head_.size());
    head_ += as_text(bytes.first(for_head));
    tail_ += as_text(bytes.subspan(for_head));
    if (tail_.size() > 2 * tail_size_) // not at each push: erasing moves all that stays
        tail_.erase(0, tail_.size() - tail_size_);
}

CappedOutput::Kept CappedOutput::finish() const {
    // The tail may hold up to twice its size between pushes. With a cap of 10, 12 bytes leave 5 in
    // the head and 7 in the tail; the last 5 stay, and 12 - 5 - 5 = 2 are left out.
    const auto tail = tail_.substr(tail_.size() - std::min(tail_.size(), tail_size_));
    const auto left_out = total_ - head_.size() - tail.size();
    // Head and tail are converted as one here, since the border between them may split a
    // character.
    if (left_out == 0)
        return {text::to_utf8(head_ + tail)};
    return {text::to_utf8(head_) + "\n…\n" + text::to_utf8(tail), left_out};
}

static std::string section(std::string_view name, const CappedOutput::Kept& stream) {
    if (stream.text.empty())
        return fmt::format("{}: (empty)\n", name);
    auto text = fmt::format("{}:\n{}{}", name, stream.text, stream.text.ends_with('\n') ? "" : "\n");
    if (stream.left_out > 0)
        text += fmt::format("({} bytes of {} were left out in the middle)\n", stream.left_out, name);
    return text;
}

std::string ExecOutput::render(std::chrono::seconds timeout) const {
    std::string text = "exit_code: unknown\n";
    if (exit_code)
        text = fmt::format("exit_code: {}\n", *exit_code);
    else if (exit_signal)
        text = fmt::format("exit_signal: {}\n", *exit_signal);
    if (timed_out)
        text += fmt::format(
            "timed_out: stopped waiting after {} seconds; velith asked the server to end the command\n",
            timeout.count());
    if (was_lost)
        text +=
            "connection_lost: the connection ended while this ran; output may be missing, and the command "
            "may not have finished\n";
    return text + section("stdout", out) + section("stderr", err);
}

} // namespace velith::agents
