#include "agents/tools/governed.h"

#include "agents/policy/visible_text.h"
#include "agents/runtime/asking.h"
#include "utils/log.h"

#include <fmt/format.h>

namespace velith::agents::tools {

namespace {

class Action {
  public:
    Action(AgentsRuntime& runtime, const AgentIdentity& agent, Call call)
        : call_(std::move(call)), mandate_{runtime, agent, call_.target, call_.action} {}

    // How much a question about it gives the user to read. Each invisible character becomes a marker of many
    // bytes.
    std::size_t shown_size() const {
        return detail().size() + call_.typed_before.value_or("").size() + call_.preview.value_or("").size();
    }

    Outcome fail(ActivityOutcome outcome, const std::string& text) const {
        log(outcome, {.message = text});
        return Outcome::error(text);
    }

    Outcome run(const Ask* ask, Requests::Reporter& reporter) {
        if (ask)
            if (const auto ready = prepare_question(); !ready)
                return fail(ActivityOutcome::failed, ready.error());
        const auto request = ask ? std::optional(question(*ask)) : std::nullopt;
        const auto verdict = request ? ask_user(mandate_.runtime, mandate_.agent, *request) : Verdict::once;
        if (request)
            mandate_.note_answer(verdict);
        const auto held = mandate_.recheck();
        const bool has_access = mandate_.runtime.still_valid(mandate_.agent).has_value();
        // A question is also withdrawn when its server isn't shared any more. Then the agent is told that
        // reason, which is in `held`.
        const bool is_refused = verdict == Verdict::withdrawn && !held && has_access;
        if (const auto refusal = refusal_of(verdict); refusal && !is_refused)
            return fail(ActivityOutcome::denied, *refusal);
        if (!held)
            return has_access ? fail(ActivityOutcome::refused, held.error()) : Outcome::error(held.error());
        // Not before the recheck: what the user has allowed for one machine mustn't become a rule for
        // another.
        if (verdict == Verdict::always)
            widen_share(mandate_.runtime, mandate_.agent, *request);
        reporter.running();
        const auto report = call_.body(mandate_);
        if (!report)
            return fail(ActivityOutcome::failed, report.error());
        log(ask ? ActivityOutcome::approved : ActivityOutcome::allowed, *report);
        return Outcome::ok(report->text);
    }

  private:
    std::string detail() const {
        return call_.kind == ActivityKind::terminal_input ? visible_input(call_.action.text)
                                                          : visible_text(call_.action.text);
    }

    Result<void, std::string> prepare_question() {
        if (call_.check && mandate_.can_connect())
            TRY(call_.check(mandate_));
        return mandate_.find_login();
    }

    ApprovalRequest question(const Ask& ask) const {
        auto request = mandate_.new_question();
        if (call_.kind == ActivityKind::terminal_input)
            request.kind = ApprovalKind::terminal_input;
        else if (call_.kind == ActivityKind::write_file)
            request.kind = ApprovalKind::write_file;
        request.terminalId = call_.terminal_id;
        request.detail = detail();
        request.typedBefore = call_.typed_before;
        request.asRoot = if_true(call_.action.as_root);
        request.preview = call_.preview;
        request.size = call_.size;
        request.append = if_true(call_.appends);
        request.rule = ask.rule;
        request.reason = ask.reason;
        return request;
    }

    void log(ActivityOutcome outcome, const ActionReport& report) const {
        auto& [runtime, agent, target, action, stop, asked] = mandate_;
        runtime.log(agent, {
                               .at = runtime.clock.utc_ms(),
                               .agentId = agent.key_id,
                               .agentName = agent.key_name,
                               .hostId = target.id,
                               .hostName = target.name,
                               .kind = call_.kind,
                               .detail = detail(),
                               .terminalId = call_.terminal_id,
                               .asRoot = if_true(action.as_root),
                               .outcome = outcome,
                               .asked = if_true(asked.at_all),
                               .unanswered = if_true(asked.at_all && !asked.answered_at),
                               .exitCode = std::optional<std::int64_t>(report.exit_code),
                               .message = report.message,
                           });
    }

    Call call_;
    Mandate mandate_;
};

Outcome pending_result(const std::string& request_id, Requests::Progress progress) {
    const bool waits = progress == Requests::Progress::waiting;
    return Outcome::ok(fmt::format(
        "status: {}\nrequest_id: {}\n{} Call await_request with this request_id to get the result.",
        waits ? "waiting_for_approval" : "running", request_id,
        waits ? "The user is asked in velith." : "It is still running."));
}

// An agent that has lost its key meanwhile doesn't get the outcome.
Outcome answer(AgentsRuntime& runtime, const AgentIdentity& agent, const std::string& request_id,
               const Requests::Waited& waited) {
    if (const auto* outcome = std::get_if<Outcome>(&waited)) {
        const auto held = runtime.still_valid(agent);
        return held || outcome->is_error ? *outcome : Outcome::error(held.error());
    }
    if (const auto* progress = std::get_if<Requests::Progress>(&waited))
        return pending_result(request_id, *progress);
    return Outcome::error("No such request: it was already answered, ran out, or belongs to another agent.");
}

} // namespace

Outcome governed(AgentsRuntime& runtime, const AgentIdentity& agent, Call call) {
    const auto decision = decide(call.target.share, call.action);
    const auto content_size = call.size.value_or(0);
    Action action(runtime, agent, std::move(call));
    if (const auto* refusal = std::get_if<Refuse>(&decision))
        return action.fail(ActivityOutcome::refused, refusal->text);

    using enum Requests::Progress;
    auto started = runtime.requests.start(std::holds_alternative<Ask>(decision) ? waiting : running,
                                          agent.key_id, action.shown_size(), content_size);
    if (!started)
        return Outcome::error("Too many of your requests are still waiting or running; nothing was done. "
                              "Call await_request for them first.");
    auto& [id, reporter] = *started;
    const auto ticket = reporter.ticket();
    tasks::spawn([action = std::move(action), decision, reporter = std::move(reporter)] mutable {
        try {
            reporter.done(action.run(std::get_if<Ask>(&decision), reporter));
        } catch (const std::exception& error) {
            log::error("[Agents] An action failed: {}", error.what());
        }
    });
    return answer(runtime, agent, id, runtime.requests.wait(id, ticket, runtime.timeouts.answer));
}

Outcome answer(AgentsRuntime& runtime, const AgentIdentity& agent, const std::string& request_id) {
    return answer(runtime, agent, request_id,
                  runtime.requests.wait(request_id, agent.key_id, runtime.timeouts.answer));
}

} // namespace velith::agents::tools
