#include "ssh/session/reader.h"

#include "utils/log.h"

namespace velith::ssh {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Kind = ChannelEvent::Kind;

// What a host has said about the end of its shell. Some hosts send the end of the output and the exit status,
// but never close the channel; others send only one of these.
struct Ending {
    std::optional<Clock::time_point> deadline; // set at the first sign of the end
    bool has_no_more_output = false;
    bool was_killed = false;
    std::optional<std::uint32_t> status;
    std::size_t late_output = 0;

    void note(const ChannelEvent& event) {
        if (!deadline)
            deadline = Clock::now() + 1s;
        has_no_more_output |= event.kind == Kind::end_of_file;
        was_killed |= event.kind == Kind::exit_signal;
        if (event.kind == Kind::exit_status)
            status = event.status;
    }

    bool is_complete() const { return has_no_more_output && (status || was_killed); }

    // Output that has arrived by the deadline is still shown. If more comes than the buffers on the way
    // can hold, a background process goes on printing, and reading ends.
    bool is_overdue() const { return late_output > 4 * 1024 * 1024 && Clock::now() > *deadline; }
};

} // namespace

SessionEnd read_output(SshSession& session, SessionLog log) {
    const auto released = session.release_token();
    bool has_warned = false;
    Ending ending;
    std::optional<ConnectionLoss> lost;
    while (!ending.is_complete() && !ending.is_overdue()) {
        // Once the host has begun to end the shell, the rest is little and must be read in time, so nothing
        // waits for the page.
        if (!ending.deadline &&
            !session.credit().wait(released, Clock::now() + session.credit().timeout.load()) &&
            !released.stop_requested() && !std::exchange(has_warned, true))
            log::warn("[SSH] Terminal of session {} stopped acknowledging output; reading on", session.id());
        auto event = session.channel().next(released, ending.deadline);
        // The stop is checked beside the event: a host that prints without end always has a next one.
        if (!event || released.stop_requested() || event->kind == Kind::closed)
            break;
        if (event->kind == Kind::lost) {
            if (!ending.deadline)
                lost = session.loss();
            break;
        }
        if (event->kind != Kind::data && event->kind != Kind::error_data) {
            ending.note(*event);
            continue;
        }
        if (ending.deadline)
            ending.late_output += event->bytes.size();
        const Bytes copy = log ? event->bytes : Bytes();
        session.show(std::move(event->bytes));
        if (log && !log(copy, !ending.deadline))
            log = nullptr;
    }
    return {ending.was_killed ? std::nullopt : ending.status, std::move(lost)};
}

} // namespace velith::ssh
