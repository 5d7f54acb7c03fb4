#pragma once

#include "error/ssh_error.h"
#include "key_manager/stale_owner.h"
#include "ssh/session/reader.h"
#include "ssh/session/session.h"

#include <map>

namespace velith::ssh {

// The terminals of the signed-in account, and the text and the end of those that ended last.
class SshSessionManager {
  public:
    explicit SshSessionManager(shell::App app) : app_(std::move(app)) {}

    // Set at start-up.
    SessionHooks hooks;

    // The epoch of the account whose sessions the manager accepts (see key_manager::StaleOwner). Read it
    // before connecting, and hand it to add_session_for_owner().
    std::uint64_t owner_epoch() { return table_.lock()->owner_epoch; }

    // Keeps an open shell as the session of that id and begins to read it: its output goes to the pages from
    // now on. A session that had the id before is closed. If the account has changed, the shell is closed
    // instead. Closing happens in the background.
    Result<void, key_manager::StaleOwner> add_session_for_owner(std::uint64_t epoch,
                                                                const std::string& session_id,
                                                                OpenedShell shell, SessionLog log = {});
    // All sessions of the last account end in the background.
    void reset_for_owner(std::uint64_t epoch);

    std::size_t session_count() { return table_.lock()->live.size(); }

    // The live session with that id, or null.
    std::shared_ptr<SshSession> find(std::string_view session_id);
    // The record of a live session, or of one of those that ended last. Null when neither has that id.
    SharedRecord record(std::string_view session_id);
    // Takes a live session out and forgets how earlier ones of that id ended. Fails when there was nothing.
    Result<std::shared_ptr<SshSession>, SshError> remove_session(std::string_view session_id);

    // Calls the function with a live session's output until now and its size: neither output nor a resize
    // falls between that and what the function does. False when the session isn't live.
    bool history_then(std::string_view session_id,
                      const std::function<void(std::vector<Bytes>, TerminalSize)>& then);

  private:
    struct Ended {
        std::string session_id;
        SharedRecord record;
        bool is_an_agents = false;
    };

    struct Table {
        std::uint64_t owner_epoch = 0;
        std::map<std::string, std::shared_ptr<SshSession>, std::less<>> live;
        std::vector<Ended> ended; // the newest first

        bool forget_ended(std::string_view session_id);
        void keep_ended(Ended newest);
    };

    void read(const std::shared_ptr<SshSession>& session, SessionLog log);
    void end_session(const SshSession& session, const SessionEnd& end, bool is_an_agents);

    shell::App app_;
    Guarded<Table> table_{Rank::session_table};
};

} // namespace velith::ssh
