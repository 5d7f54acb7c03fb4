#pragma once

#include "agents/policy/policy.h"
#include "agents/runtime/asking.h"
#include "agents/tools/target.h"

namespace velith::agents::tools {

// Whether the user was asked about an action, or for sudo's password, and when they last answered.
struct Asked {
    bool at_all = false;
    std::optional<std::chrono::milliseconds> answered_at = {}; // by Clock::since_boot
};

// The rights under which one action of an agent runs. The action may go on after the agent's call has
// returned, but not after its account has signed out.
struct Mandate {
    AgentsRuntime& runtime;
    AgentIdentity agent;
    Target target; // as it was when the action was decided
    AgentAction action;
    std::stop_token stop = runtime.work_token(agent);
    mutable Asked asked = {};

    // Whether the rights still are what they were, and the server is the same. Call it after every wait,
    // before anything reaches the server.
    Result<Shares, std::string> recheck() const;
    // The same for a connection or terminal that was opened since `before`. No team on its route may have
    // stopped allowing agents, and they must be allowed to work as the user who has signed in: the window
    // chooses the login of the usual user, but until that serves, somebody can have typed another one for
    // themselves.
    Result<void, std::string> recheck_opened(const Shares& before, const std::vector<std::string>& teams,
                                             const std::string& user) const;

    // False while only a new connection would do, and the main window is closed, which says with what to sign
    // in. The user is asked all the same, since the notice of the question leads them to that window.
    bool can_connect() const;
    // Looks up as whom the action will work, so that a question can name that user: somebody may have chosen
    // another login than that of the host's record, and only the window knows it.
    Result<void, std::string> find_login();
    // A new question to the user about the target. The caller adds what is asked.
    ApprovalRequest new_question() const;
    void note_answer(Verdict verdict) const;
    // Until when an action that the user has allowed must begin. Nothing when nobody was asked.
    std::optional<std::chrono::steady_clock::time_point> latest_start() const;

    // The agents' open connection to the target, if there is one that still leads there.
    Connections::Connection present_connection() const;
    // The agents' connection to the target. Before a new one is opened, the window tells which logins to use.
    Result<Connections::Connection, std::string> connection() const;
    // Waits for a permit on the connection, then rechecks the rights. Fails when the user's yes is too old.
    Result<AgentConnection::Permit, std::string> begin_on(AgentConnection& connection) const;
};

} // namespace velith::agents::tools
