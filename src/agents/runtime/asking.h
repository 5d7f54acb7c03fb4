#pragma once

#include "agents/runtime/runtime.h"

// Questions to the user. Each waits for its answer, ten minutes at most, and holds no lock meanwhile.
namespace velith::agents {

enum class Verdict : std::uint8_t { once, always, deny, expired, withdrawn };

// A new question to the user on behalf of an agent. The caller adds what is asked.
ApprovalRequest new_request(const AgentsRuntime& runtime, const AgentIdentity& agent, std::string host_id,
                            std::string host_name);

Verdict ask_user(AgentsRuntime& runtime, const AgentIdentity& agent, const ApprovalRequest& request);
// For "always": adds the request's rule to the share that governs the host.
void widen_share(AgentsRuntime& runtime, const AgentIdentity& agent, const ApprovalRequest& request);
// Without a password the verdict says why.
Result<SecureString, Verdict> ask_password(AgentsRuntime& runtime, const AgentIdentity& agent,
                                           const ApprovalRequest& request);

// What the agent is told. Nothing for a yes.
std::optional<std::string> refusal_of(Verdict verdict);

} // namespace velith::agents
