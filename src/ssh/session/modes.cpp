/*
 * Picks the sequences that switch modes out of a terminal's output and keeps the last one for each
 * mode, so that text() can replay them. read() gathers a sequence byte by byte in open_, which
 * lasts from one call to the next. note() decides which complete sequences matter, and keep()
 * stores them in the order of their last change.
 */
#include "ssh/session/modes.h"

#include "utils/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace velith::ssh {

namespace {

// Far above what programs use. A host must not fill the memory with them.
constexpr std::size_t longest_sequence = 100;
constexpr std::size_t most_modes = 100;

// After "\033[" a sequence goes on until a byte from '@' up: "\033[?25" is still open and
// "\033[?25h" is complete. The size is checked because '[' itself lies in that range.
bool is_complete(std::string_view sequence) {
    const bool has_parameters = sequence.starts_with("\033[");
    return has_parameters ? sequence.size() > 2 && sequence.back() >= '@' : sequence.size() > 1;
}

} // namespace

void TerminalModes::read(std::string_view output) {
    for (std::size_t at = 0; at < output.size(); ++at) {
        if (open_.empty())
            at = output.find('\033', at);
        if (at == output.npos)
            return;
        if (output[at] == '\033' || open_.size() == longest_sequence)
            open_.clear();
        open_ += output[at];
        if (is_complete(open_))
            note(std::exchange(open_, {}));
    }
}

// One sequence may switch several modes: "\033[?1049;25h" is kept as "\033[?1049h" and
// "\033[?25h", so that each can change on its own later.
void TerminalModes::note(std::string_view sequence) {
    const char end = sequence.back();
    if (sequence == "\033c")
        sequences_.clear(); // a full reset
    else if (sequence == "\033=" || sequence == "\033>")
        keep("keypad", std::string(sequence));
    else if (sequence == "\033[!p") // resets some modes
        keep("reset", std::string(sequence));
    else if (sequence.starts_with("\033[?") && (end == 'h' || end == 'l'))
        for (const auto mode : text::split(sequence.substr(3, sequence.size() - 4), ';'))
            keep(mode, fmt::format("\033[?{}{}", mode, end));
}

void TerminalModes::keep(std::string_view mode, std::string sequence) {
    const auto found = std::ranges::find(sequences_, mode, &Kept::mode);
    if (found != sequences_.end()) {
        // Pages know that a command runs by marks around pastes that were on and went off.
        const auto on = fmt::format("\033[?{}h", mode);
        // If 2004 was on and goes off, "\033[?2004h\033[?2004l" is kept. Another off finds the
        // same beginning and leaves it so.
        if (sequence.ends_with('l') && found->sequence.starts_with(on))
            sequence.insert(0, on);
        sequences_.erase(found);
    } else if (sequences_.size() == most_modes) {
        sequences_.erase(sequences_.begin());
    }
    sequences_.push_back({std::string(mode), std::move(sequence)});
}

std::string TerminalModes::text() const {
    std::string text;
    for (const auto& kept : sequences_)
        text += kept.sequence;
    return text + open_;
}

} // namespace velith::ssh
