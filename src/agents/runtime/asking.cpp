/*
 * Puts an agent's question to the user and turns the ending into a verdict, a password or a text
 * for the agent. A caller builds the question with `new_request`, fills in what is asked, and then
 * blocks in `ask_user` or `ask_password`, which both go through `put_question`. Adding a rule for
 * later is a separate step, `widen_share`, which the verdict doesn't trigger by itself.
 */
#include "agents/runtime/asking.h"

#include "agents/policy/share_checks.h"
#include "utils/log.h"

namespace velith::agents {

namespace {

using Done = Result<void, std::string>;

Approvals::Ending put_question(AgentsRuntime& runtime, const AgentIdentity& agent,
                               const ApprovalRequest& request) {
    const auto ticket = runtime.approvals.open(agent.owner_epoch, request);
    if (!ticket)
        return Fail(Unanswered::withdrawn);
    auto app = runtime.app();
    // Revoking an agent's key withdraws its open questions. This one may have been opened just afterwards.
    if (runtime.still_valid(agent)) {
        runtime.notices.call_attention(app, agent.owner_epoch, request);
        app.emit(approval_requested_event, request);
    } else {
        // The withdrawal sends the ending, so the wait below returns at once, and no event
        // announces the question.
        runtime.approvals.withdraw([&](const auto& open) { return open.id == request.id; });
    }
    auto ending = runtime.approvals.wait(*ticket);
    runtime.notices.take_back(app, request.id);
    runtime.emit_resolved({request.id});
    return ending;
}

Verdict verdict_of(const Approvals::Ending& ending) {
    if (!ending)
        return ending.error() == Unanswered::expired ? Verdict::expired : Verdict::withdrawn;
    const auto* answer = std::get_if<ApprovalAnswer>(&*ending);
    // Anything but a clear yes counts as a denial. A password would too, so `ask_password` takes
    // it out before it calls this.
    if (!answer || *answer == ApprovalAnswer::deny)
        return Verdict::deny;
    return *answer == ApprovalAnswer::always ? Verdict::always : Verdict::once;
}

// Adds a rule unless the share is full: with one rule too many, the share could never be saved again.
void append_rule(std::vector<std::string>& rules, const std::string& rule) {
    if (std::ranges::count(rules, rule) > 0)
        return;
    if (rules.size() < most_rules)
        rules.push_back(rule);
    else
        log::warn("[Agents] Could not add the rule: the share holds {} rules already", most_rules);
}

Done add_rule(AgentsRuntime& runtime, std::uint64_t epoch, const std::string& host_id,
              const std::string& rule) {
    const auto who = TRY(runtime.signed_in_as(epoch));
    const auto resolved = TRY(runtime.shares(who)).resolved(host_id);
    // When the host's share comes from a folder, the rule goes into that folder's grant, and so
    // reaches the other hosts that take their share from it.
    if (const auto* folder = resolved ? std::get_if<FolderSource>(&resolved->source) : nullptr)
        return runtime.update_grants(who, [&](AgentGrants& grants, const Shares&) {
            auto& folders = grants.folders.value;
            // The grant is looked up anew, because `update_grants` hands over a fresh copy and may
            // run this more than once. A folder that is no longer granted, or is blocked by now,
            // gets no rule.
            if (const auto grant = folders.find(folder->folderId);
                grant != folders.end() && !grant->second.blocked)
                append_rule(grant->second.rules.value, rule);
        });
    return runtime.update_access(who, [&](AgentAccess& access) -> Done {
        if (const auto share = access.hosts.value.find(host_id); share != access.hosts.value.end())
            append_rule(share->second.rules.value, rule);
        return {};
    });
}

} // namespace

ApprovalRequest new_request(const AgentsRuntime& runtime, const AgentIdentity& agent, std::string host_id,
                            std::string host_name) {
    const auto now = runtime.clock.utc_ms();
    return {
        .id = id::generate(),
        .agentId = agent.key_id,
        .agentName = agent.key_name,
        .hostId = std::move(host_id),
        .hostName = std::move(host_name),
        .createdAt = now,
        .expiresAt = now + runtime.timeouts.approval.count(),
    };
}

Verdict ask_user(AgentsRuntime& runtime, const AgentIdentity& agent, const ApprovalRequest& request) {
    return verdict_of(put_question(runtime, agent, request));
}

void widen_share(AgentsRuntime& runtime, const AgentIdentity& agent, const ApprovalRequest& request) {
    if (!request.rule)
        return;
    // A failure is only logged: the user's answer stands, and merely the rule for later is
    // missing.
    if (const auto added = add_rule(runtime, agent.owner_epoch, request.hostId, *request.rule); !added)
        log::warn("[Agents] Could not add the rule: {}", added.error());
}

Result<SecureString, Verdict> ask_password(AgentsRuntime& runtime, const AgentIdentity& agent,
                                           const ApprovalRequest& request) {
    auto ending = put_question(runtime, agent, request);
    if (auto* password = ending ? std::get_if<SecureString>(&*ending) : nullptr)
        return std::move(*password);
    // For a question of kind `sudo_password`, `Approvals::answer` refuses a yes, so what remains
    // here is a denial, an expiry or a withdrawal.
    return Fail(verdict_of(ending));
}

std::optional<std::string> refusal_of(Verdict verdict) {
    switch (verdict) {
    case Verdict::deny: return "The user denied this in velith.";
    case Verdict::expired: return "Nobody answered in velith in time; nothing was done.";
    case Verdict::withdrawn: return "velith withdrew the request; nothing was done.";
    case Verdict::once:
    case Verdict::always: break;
    }
    return std::nullopt;
}

} // namespace velith::agents
