#pragma once

#include "agents/policy/policy.h"
#include "agents/runtime/asking.h"
#include "agents/tools/target.h"

namespace velith::agents::tools {

// Why an action that was allowed may no longer begin.
struct Lapse {
    std::string text;
    // Whether the agent has lost all access, not only this server: its key was revoked, its account signed
    // out or agents were switched off.
    bool is_the_agents = false;

    operator std::string() const { return text; }
};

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
    Result<Shares, Lapse> recheck() const;
    // The same for a connection or terminal that was opened since `before`: no team on its route may have
    // stopped allowing agents.
    Result<void, std::string> recheck_route(const Shares& before,
                                            const std::vector<std::string>& teams) const;
    // Fails when agents may not work on the target as this user, who has signed in there. The window chooses
    // the login of its usual user, but until that serves, somebody can have typed another one for themselves.
    Result<void, std::string> recheck_user(const std::string& user) const;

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

// How much agents may do on a host, for a question to the window: the least when the host isn't shared.
Limits levels_on(const Shares& shares, const std::string& host_id);

} // namespace velith::agents::tools
