/*
 * Collects a session's output for an agent and hands it out in pieces. Each feed updates the
 * screen, adds to the unread bytes and wakes the readers; a read waits for news, takes what is
 * finished and strips the terminal codes from it. One lock guards all of that, while the typing
 * deadline is atomic and needs none. Taps finds the tap for a session.
 */
#include "agents/terminal/tap.h"

#include "agents/terminal/terminal_codes.h"

namespace velith::agents {

using namespace std::chrono_literals;

// Readers don't wait for the end of an escape sequence that is longer than this.
static constexpr std::size_t longest_unfinished = 4096;

bool Tap::State::has_news() const {
    // An unfinished sequence alone is no news: "ab" followed by the start of one has a finished
    // length of 2, but that start by itself has 0.
    return is_closed || unread.size() > longest_unfinished || finished_length(unread) > 0;
}

void Tap::State::drop_oldest() {
    // The minimum keeps the subtraction from going below zero. Of 300,000 unread bytes the oldest
    // 37,856 go.
    const auto excess = unread.size() - std::min(unread.size(), most_unread);
    unread.erase(0, excess);
    dropped += excess;
}

void Tap::feed(ByteView output) {
    const auto state = state_.lock();
    const bool was_full_screen = state->screen.is_alternate();
    state->screen.feed(output);
    // What was typed into a full-screen program, as the "q" for "less", doesn't stand in the shell's line.
    if (was_full_screen && !state->screen.is_alternate())
        typing_until_ = 0s;
    state->unread += as_text(output);
    if (state->unread.size() > 2 * most_unread) // not at each feed, since erasing moves the rest
        state->drop_oldest();
    state_.notify();
}

void Tap::resize(std::uint32_t columns, std::uint32_t rows) {
    state_.lock()->screen.resize(columns, rows);
}

void Tap::close() {
    const auto state = state_.lock();
    state->is_closed = true;
    state_.notify();
}

bool Tap::is_closed() {
    return state_.lock()->is_closed;
}

void Tap::note_typing(std::string_view sent, std::chrono::milliseconds now) {
    // Without a value, nothing sent says anything about the line, so the deadline stays as it was.
    if (const auto is_unfinished = leaves_line_unfinished(sent))
        typing_until_ = *is_unfinished ? now + 15s : 0s;
}

TerminalRead Tap::read(bool with_screen, std::chrono::milliseconds wait, const std::stop_token& stop) {
    auto state = state_.lock();
    state_.wait(state, stop, std::chrono::steady_clock::now() + wait,
                [](const State& now) { return now.has_news(); });
    // A feed lets the unread bytes grow to twice the limit, so they are trimmed here before they
    // are handed out. After a timeout there may be none, and the read still tells the cursor and
    // state.
    state->drop_oldest();
    auto output = std::exchange(state->unread, {});
    // The unfinished end goes back for the next read. After the session's end nothing could
    // complete it, and beyond 4,096 bytes it is no longer waited for, so then all is taken.
    if (const auto length = finished_length(output);
        !state->is_closed && output.size() - length <= longest_unfinished) {
        state->unread = output.substr(length);
        output.resize(length);
    }
    const auto cursor = state->screen.cursor();
    TerminalRead read{
        .dropped = std::exchange(state->dropped, 0),
        .screen = with_screen ? std::optional(state->screen.text()) : std::nullopt,
        .cursorRow = cursor.row,
        .cursorCol = cursor.column,
        .alternateScreen = state->screen.is_alternate(),
        .closed = state->is_closed,
    };
    state.unlock(); // while this lock is held, the user's tab gets no output
    read.output = strip_terminal_codes(output);
    return read;
}

std::shared_ptr<Tap> Taps::attach(const std::string& session_id, const std::vector<Bytes>& history,
                                  std::uint32_t columns, std::uint32_t rows) {
    auto tap = std::make_shared<Tap>();
    // The size comes first, so that the history wraps as it should. The tap is filled before
    // others can find it, which keeps live output from getting in between.
    tap->resize(columns, rows);
    for (const auto& chunk : history)
        tap->feed(chunk);
    const auto taps = taps_.lock();
    taps->insert_or_assign(session_id, tap);
    // Taken from the map, as replacing an earlier tap doesn't add one.
    count_ = taps->size();
    return tap;
}

void Taps::detach(const std::string& session_id) {
    const auto taps = taps_.lock();
    taps->erase(session_id);
    count_ = taps->size();
}

std::shared_ptr<Tap> Taps::tap_of(const std::string& session_id) {
    if (count_ == 0)
        return nullptr;
    const auto taps = taps_.lock();
    const auto found = taps->find(session_id);
    return found == taps->end() ? nullptr : found->second;
}

} // namespace velith::agents
