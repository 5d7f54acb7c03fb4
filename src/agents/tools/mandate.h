#pragma once

#include "agents/policy/policy.h"
#include "agents/runtime/asking.h"
#include "agents/tools/target.h"

namespace velith::agents::tools {

inline constexpr char no_longer_shared[] = "This server is no longer shared with AI agents.";

// Why an action that was allowed may no longer begin.
struct Lapse {
    std::string text;
    bool is_the_agents = false; // its account, the switch or its key, and not the server's share

    operator std::string() const { return text; }
};

enum class Asked : std::uint8_t { no, in_vain, answered };

// The rights under which one action of an agent runs. It outlives the call that made it, but not its account.
struct Mandate {
    AgentsRuntime& runtime;
    AgentIdentity agent;
    Target target; // as it was when the action was decided
    AgentAction action;
    std::stop_token stop = runtime.work_token(agent);
    mutable Asked asked = Asked::no; // the user, also for sudo's password

    // Whether the rights still are what they were, and the server is the same. Call it after every wait,
    // before anything reaches the server.
    Result<Shares, Lapse> recheck() const;
    // The same for what was opened meanwhile: no team on its route may have stopped allowing agents.
    Result<void, std::string> recheck_route(const Shares& before,
                                            const std::vector<std::string>& teams) const;

    // So that a question names the user as whom the action will work: somebody may have chosen another login
    // than that of the host's record, and only the window knows it.
    Result<void, std::string> find_login();
    // A question to the user about the target, for a command. The asker fills in the rest.
    ApprovalRequest new_question() const;
    void note_answer(Verdict verdict) const;

    // The agents' connection to the target. A new one needs the window's word on whose logins to use.
    Result<Connections::Connection, std::string> connection() const;
    // Waits for the action's turn on it, and rechecks.
    Result<AgentConnection::Permit, std::string> begin_on(AgentConnection& connection) const;
};

// What the window is told that the agent may do on a host. Without a share that is the least.
Limits levels_on(const Shares& shares, const std::string& host_id);

} // namespace velith::agents::tools
