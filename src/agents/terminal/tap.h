#pragma once

#include "agents/terminal/screen.h"
#include "utils/guarded.h"
#include "utils/json.h"

#include <atomic>
#include <boost/describe/class.hpp>

namespace velith::agents {

struct TerminalRead {
    std::string output;        // since the last read, as plain text
    std::uint64_t dropped = 0; // bytes of output that were dropped before they were read
    json::Omitted<std::string> screen;
    std::uint16_t cursorRow = 0;
    std::uint16_t cursorCol = 0;
    bool alternateScreen = false;
    bool closed = false;
};
BOOST_DESCRIBE_STRUCT(TerminalRead, (),
                      (output, dropped, screen, cursorRow, cursorCol, alternateScreen, closed))

// An agent's view of a terminal session: its screen, and the newest output that the agent hasn't read.
class Tap {
  public:
    static constexpr std::size_t most_unread = 262'144;

    void feed(ByteView output);
    void resize(std::uint32_t columns, std::uint32_t rows);
    // Notes that no more output will come, and wakes the readers.
    void close();
    bool is_closed();

    // Follows what the user's terminal sends. Times are by Clock::since_boot.
    void note_typing(std::string_view sent, std::chrono::milliseconds now);

    // Whether the user is in the middle of a line, which an agent's Enter would run. One that they haven't
    // touched for 15 s holds no agent up.
    bool is_user_typing(std::chrono::milliseconds now) const { return now < typing_until_.load(); }

    // Waits for output or the session's end, at most that long. An unfinished character or escape sequence
    // stays for the next read.
    TerminalRead read(bool with_screen, std::chrono::milliseconds wait, const std::stop_token& stop = {});

  private:
    struct State {
        Screen screen;
        std::string unread;
        std::uint64_t dropped = 0;
        bool is_closed = false;

        bool has_news() const;
        void drop_oldest();
    };

    Watched<State> state_{Rank::terminal_tap};
    std::atomic<std::chrono::milliseconds> typing_until_{};
};

// The taps by session id. Each piece of output of any terminal calls `tap_of`, so that costs only one atomic
// read while there is no tap.
class Taps {
  public:
    // Adds a tap to a session. The session's output so far is its first unread output. An earlier tap of the
    // session is replaced.
    std::shared_ptr<Tap> attach(const std::string& session_id, const std::vector<Bytes>& history,
                                std::uint32_t columns, std::uint32_t rows);
    void detach(const std::string& session_id);
    // Null when the session has none.
    std::shared_ptr<Tap> tap_of(const std::string& session_id);

  private:
    Guarded<std::map<std::string, std::shared_ptr<Tap>>> taps_{Rank::terminal_taps};
    std::atomic<std::size_t> count_ = 0;
};

} // namespace velith::agents
