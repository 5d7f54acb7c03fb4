/*
 * Registers the window's commands for agents and passes each answer on to the part of the runtime
 * that deals with it: the approvals, the bridge or the terminals. The handlers keep no state of
 * their own; it is all in the runtime they are given. register_commands also brings in the
 * settings and share commands and declares the events, so one call sets up the whole set.
 */
#include "agents/commands/commands.h"

#include "agents/runtime/runtime.h"
#include "sftp/elevation/command_line.h"

// The commands by which the window answers agents' questions and takes over their terminals.
namespace velith::agents {

namespace {

Result<void, Refusal> agents_answer_approval(AgentsRuntime& runtime, const std::string& id,
                                             ApprovalAnswer answer) {
    return runtime.approvals.answer(id, answer);
}

Result<void, Refusal> agents_answer_password(AgentsRuntime& runtime, const std::string& id,
                                             SecureString password) {
    // An unsendable password returns before the approval is answered, so the question isn't used
    // up by it.
    if (const auto sendable = sftp::elevation::check_sendable(password); !sendable)
        return Fail(sendable.error().user_message());
    return runtime.approvals.answer(id, std::move(password));
}

Result<bool, Refusal> agents_bridge_answer(AgentsRuntime& runtime, const std::string& request_id,
                                           std::optional<JsonText> value, std::optional<std::string> error) {
    // An error wins over a value, and with neither the answer is JSON null: a value of 5 together
    // with the error "gone" gives the failure "gone".
    return runtime.bridge.answer(request_id,
                                 error ? Bridge::Answer(Fail(*error)) : value.value_or(JsonText{"null"}));
}

Result<std::optional<TerminalInfo>, Refusal> agents_terminal_info(AgentsRuntime& runtime,
                                                                  const std::string& session_id) {
    for (auto& terminal : runtime.terminals.list())
        if (terminal.sessionId == session_id)
            return std::move(terminal);
    // An unknown id is no failure; the window gets an empty answer.
    return std::nullopt;
}

Result<bool, Refusal> agents_terminal_take_over(AgentsRuntime& runtime, const std::string& session_id) {
    const bool is_found = runtime.terminals.take_over(session_id);
    // Both steps run even if no terminal was found, so the result is kept until after them.
    runtime.withdraw_idle_questions();
    runtime.emit_changed();
    return is_found;
}

} // namespace

void register_commands(shell::Commands& commands) {
    register_settings_commands(commands);
    register_share_commands(commands);
    commands.add("agents_answer_approval", agents_answer_approval);
    commands.add("agents_answer_password", agents_answer_password);
    commands.add("agents_bridge_answer", agents_bridge_answer);
    commands.add("agents_terminal_info", agents_terminal_info);
    commands.add("agents_terminal_take_over", agents_terminal_take_over);
    commands.declare_event<AgentsChanged>(changed_event);
    commands.declare_event<ApprovalRequest>(approval_requested_event);
    commands.declare_event<ApprovalResolved>(approval_resolved_event);
    commands.declare_event<std::string>(terminal_handed_over_event);
    commands.declare_event<HostQuestion>(prepare_host_event);
    commands.declare_event<TerminalQuestion>(open_terminal_event);
    commands.declare_event<HostQuestion>(confirm_route_event);
}

} // namespace velith::agents
