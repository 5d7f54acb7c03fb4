#pragma once

#include "hosts/known_hosts/known_hosts.h"
#include "shell/app.h"
#include "ssh/connection/connection.h"
#include "ssh/jump/chain.h"
#include "ssh/session/history.h"
#include "ssh/session/hooks.h"
#include "ssh/session/output_credit.h"
#include "ssh/types/destination.h"
#include "ssh/types/events.h"

#include <mutex>

namespace velith::ssh {

// An open shell with everything that leads there.
struct OpenedShell {
    std::shared_ptr<SshConnection> connection;
    std::unique_ptr<Channel> channel;
    jump::JumpChain jump_hosts;
    Destination destination = {};
    known_hosts::Place place = {}; // where its host's key counts
    TerminalHistory history = {};  // of the session that it continues
    std::string divider = {};      // what is shown before its own output
};

// The page tells the real size once it has drawn the terminal.
inline constexpr TerminalSize first_terminal_size{.columns = 80, .rows = 120};

// What a session has told its pages. It outlives the session itself.
struct SessionRecord {
    enum class State {
        live,
        ended,    // by its host, or because the line was lost
        removed,  // by the user, or with its account
        replaced, // its id belongs to a newer session
    };

    State state = State::live;
    TerminalHistory history;
    TerminalSize size = first_terminal_size; // as it was last sent to the host
    std::optional<SessionEnd> end;           // of one that ended
    known_hosts::Place place = {};
    std::string server_key;
};

// Locked while an event about the session is posted, so under the lock the record holds exactly what the
// pages have been sent.
using SharedRecord = std::shared_ptr<Guarded<SessionRecord>>;

// One live terminal.
class SshSession {
  public:
    SshSession(shell::App app, const SessionHooks& hooks, std::string id, OpenedShell shell);

    const std::string& id() const { return id_; }

    SshConnection& connection() const { return *shell_.connection; }

    const Destination& destination() const { return shell_.destination; }

    OutputCredit& credit() { return credit_; }

    const SharedRecord& record() const { return record_; }

    // Returns when the last byte went into the channel. What several callers send isn't mixed.
    Result<void, std::string> send(ByteView bytes);
    Result<void, std::string> resize(std::uint32_t columns, std::uint32_t rows);

    // Detaches the session from the pages, and wakes every call that waits on it.
    void release(SessionRecord::State why);
    // Says goodbye to the host and then to the jump hosts, once. Returns when that is done.
    void close();

    // For the session's reader alone.
    Channel& channel() const { return *shell_.channel; }

    std::stop_token release_token() const { return release_.get_token(); }

    void show(Bytes output);
    // Why its connection was lost.
    ConnectionLoss loss() const;
    // Tells the pages that the session has ended. False when its id belongs to a newer session by now.
    bool finish(const SessionEnd& end);

  private:
    shell::App app_;
    const SessionHooks& hooks_;
    std::string id_;
    std::string data_event_;
    OpenedShell shell_;
    // The connections to the jump hosts. loss() reads them here, since close() may change shell_.jump_hosts
    // at the same time.
    const std::vector<std::shared_ptr<SshConnection>> jump_hosts_ = shell_.jump_hosts.hops();
    SharedRecord record_ = std::make_shared<Guarded<SessionRecord>>(Rank::session);
    OutputCredit credit_;
    std::stop_source release_;
    std::once_flag closed_;
};

} // namespace velith::ssh
