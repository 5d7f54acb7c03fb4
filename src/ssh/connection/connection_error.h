#pragma once

#include <stop_token>
#include <string>

namespace velith::ssh {

// Why something that was asked of a server didn't happen.
struct ConnectionError {
    enum class Kind {
        cancelled, // the caller gave up
        timed_out,
        lost,    // the connection is gone
        refused, // the server said no; the connection lives on
        ignored, // the server doesn't answer a question that it need not know; the connection lives on
        other,
    };

    Kind kind = Kind::other;
    std::string text;            // the server's or the system's own words, fit for display
    int code = 0;                // of a refused channel: 1 forbidden, 2 failed
    bool was_identified = false; // whether the server had told its version before a connect failed

    // The channel was opened, but what was asked on it is refused: a shell, a command, a subsystem.
    bool is_refused_request() const { return kind == Kind::refused && code == 0; }

    // The channel itself is refused, as where the server allows only so many.
    bool is_refused_channel() const { return kind == Kind::refused && code != 0; }

    // The error of a wait that was cancelled or timed out.
    static ConnectionError given_up(const std::stop_token& stop) {
        return stop.stop_requested() ? ConnectionError{Kind::cancelled, "Cancelled"}
                                     : ConnectionError{Kind::timed_out, "The connection timed out"};
    }
};

} // namespace velith::ssh
