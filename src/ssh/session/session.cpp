/*
 * Carries one terminal: input and sizes go to the channel, and output goes to the hooks, the page
 * and the record. The record's lock keeps output, resizes and the end in one order for all of
 * them. release() sets the state and requests the stop that ends sending and reading, finish()
 * reports the end, and close() shuts the connections.
 */
#include "ssh/session/session.h"

namespace velith::ssh {

using State = SessionRecord::State;

// The event's name is built from id_, as the parameter has been moved from by then. This relies on
// id_ being declared before data_event_.
SshSession::SshSession(shell::App app, const SessionHooks& hooks, std::string id, OpenedShell shell)
    : app_(std::move(app)), hooks_(hooks), id_(std::move(id)), data_event_("ssh-data-" + id_),
      shell_(std::move(shell)) {
    const auto record = record_->lock();
    record->history = std::move(shell_.history);
    record->place = shell_.place;
    record->server_key = shell_.connection->server_key();
}

Result<void, std::string> SshSession::send(ByteView bytes) {
    const auto stop = release_.get_token();
    const auto sent = stop.stop_requested() ? Fail(std::string()) : channel().write_all(bytes, stop);
    if (sent)
        return {};
    // Asked again, since a release during the write makes it fail too.
    return Fail(std::string(stop.stop_requested() ? "The SSH session was closed"
                                                  : "Failed to write data to SSH channel"));
}

Result<void, std::string> SshSession::resize(std::uint32_t columns, std::uint32_t rows) {
    if (release_.stop_requested())
        return Fail(std::string("The SSH session was closed"));
    // Locked across the request to the host, so that no output is recorded between the new size
    // there and here.
    const auto record = record_->lock();
    if (!channel().resize(static_cast<int>(columns), static_cast<int>(rows)))
        return Fail(std::string("Failed to resize terminal"));
    record->size = {columns, rows};
    record->history.set_terminal(record->size);
    if (hooks_.resized)
        hooks_.resized(id_, columns, rows);
    return {};
}

void SshSession::release(State why) {
    {
        const auto record = record_->lock();
        // The first reason stays, except that replaced overrides any: finish() must then keep
        // silent about an id that belongs to a newer session.
        if (record->state == State::live || why == State::replaced)
            record->state = why;
    }
    release_.request_stop();
}

void SshSession::close() {
    std::call_once(closed_, [&] {
        shell_.connection->close();
        shell_.jump_hosts.close();
    });
}

void SshSession::show(Bytes output) {
    const auto record = record_->lock();
    if (record->state != State::live)
        return;
    if (hooks_.feed)
        hooks_.feed(id_, output);
    credit_.spend(output.size());
    // If the event wasn't taken, no acknowledgement will come, and the reader must not wait for
    // one.
    if (!app_.emit_bytes(data_event_, output))
        credit_.clear();
    record->history.push(std::move(output));
}

// When the connection to a jump host is lost, the one that runs through it looks as if the host itself had
// hung up. So the jump host's loss is reported.
ConnectionLoss SshSession::loss() const {
    const auto own = connection().loss().value_or(ConnectionLoss());
    if (own.kind == LossKind::ClosedByHost)
        return own;
    for (const auto& hop : jump_hosts_)
        if (const auto loss = hop->loss(); loss && loss->kind != LossKind::ClosedByHost)
            return *loss;
    return own;
}

bool SshSession::finish(const SessionEnd& end) {
    release_.request_stop(); // nobody can send any more
    credit_.clear();
    const auto record = record_->lock();
    if (record->state == State::replaced)
        return false;
    // A removed session keeps its state and has no end to tell, so its event goes out with an
    // empty one.
    if (record->state == State::live) {
        record->state = State::ended;
        record->end = end;
    }
    if (hooks_.closed)
        hooks_.closed(id_);
    app_.emit("ssh-disconnected-" + id_, record->end);
    return true;
}

} // namespace velith::ssh
