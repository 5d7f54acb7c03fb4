#include "agents/tools/terminal_tools.h"

#include "hosts/manager.h"
#include "ssh/commands/terminals.h"

#include <fmt/format.h>

namespace velith::agents::tools {

namespace {

using namespace std::chrono_literals;
using Done = Result<void, std::string>;

constexpr std::pair<std::string_view, std::string_view> keys[] = {
    {"enter", "\r"},    {"tab", "\t"},      {"escape", "\x1B"},  {"backspace", "\x7F"},
    {"up", "\x1B[A"},   {"down", "\x1B[B"}, {"right", "\x1B[C"}, {"left", "\x1B[D"},
    {"ctrl_c", "\x03"}, {"ctrl_d", "\x04"}, {"ctrl_z", "\x1A"},  {"ctrl_l", "\x0C"},
};

struct NewTerminal {
    std::optional<std::string> screen;
    std::string terminal_id;
};
BOOST_DESCRIBE_STRUCT(NewTerminal, (), (screen, terminal_id))

std::optional<std::string_view> key_bytes(std::string_view name) {
    for (const auto& [key, bytes] : keys)
        if (key == name)
            return bytes;
    return std::nullopt;
}

ssh::SshSessionManager& session_manager(const AgentsRuntime& runtime) {
    return *runtime.app().state<ssh::SshSessionManager>();
}

Done require_agents_own(const AgentTerminal& terminal) {
    if (terminal.taken_over)
        return Fail("The user took this terminal over in velith; it is theirs now. Open another one if you "
                    "need a terminal.");
    return {};
}

Result<TerminalRead, std::string> read_tap(const AgentTerminal& terminal, bool with_screen,
                                           std::chrono::milliseconds wait) {
    TRY(require_agents_own(terminal));
    auto read = terminal.tap->read(with_screen, wait, tasks::program_end());
    TRY(require_agents_own(terminal));
    return read;
}

// The teams of a host and its jump hosts. A route that doesn't resolve counts as a direct one.
std::vector<std::string> teams_of(const shell::App& app, const std::string& host_id) {
    const auto hosts = app.state<hosts::HostManagerState>()->lock();
    const auto* host = hosts->find(host_id);
    if (!host)
        return {};
    return ssh::jump::route_teams(
        *host, ssh::jump::resolve_route(hosts->hosts(), host_id).value_or(ssh::jump::Route()));
}

// Null when the session has ended.
std::shared_ptr<AgentTerminal> attach_terminal(const Mandate& mandate, const std::string& terminal_id,
                                               const std::string& session_id) {
    auto& [runtime, agent, target, action, stop, asked] = mandate;
    const auto session = session_manager(runtime).find(session_id);
    if (!session)
        return nullptr;
    std::shared_ptr<Tap> tap;
    session_manager(runtime).history_then(
        session_id, [&](const std::vector<Bytes>& history, ssh::TerminalSize size) {
            tap = runtime.terminals.taps.attach(session_id, history, size.columns, size.rows);
        });
    if (!tap)
        return nullptr;
    auto terminal =
        std::make_shared<AgentTerminal>(terminal_id, session_id, target.id, target.name, agent.key_id,
                                        agent.key_name, teams_of(runtime.app(), target.id),
                                        session->destination(), std::move(tap), runtime.clock.since_boot());
    runtime.terminals.add(terminal);
    return terminal;
}

// Whether the agent may have the terminal that the window has opened for it, null if that has ended.
Done check_opened(const Mandate& mandate, const Shares& before, const AgentTerminal* terminal) {
    if (!terminal) {
        TRY(mandate.recheck());
        return Fail("The terminal's session ended before it could be used.");
    }
    const auto& expected = mandate.target.destination;
    if (!expected || !terminal->destination.agrees_with(*expected))
        return Fail(ssh::destination_changed);
    // The recheck uses the terminal's own destination: the user may have typed another login than the host's
    // record had, and have saved it there since.
    auto opened = mandate;
    opened.target.destination = terminal->destination;
    return opened.recheck_opened(before, terminal->teams, terminal->destination.host().user());
}

Result<ActionReport, std::string> open_tab(const Mandate& mandate, const std::string& terminal_id) {
    auto& [runtime, agent, target, action, stop, asked] = mandate;
    const auto before = TRY(mandate.recheck());
    const auto tab = TRY(runtime.bridge.ask<OpenedTerminal>(
        runtime.app(), open_terminal_event,
        TerminalQuestion{target.id, agent.key_name, target.share.levels(), terminal_id},
        runtime.timeouts.open_terminal, stop));
    // The terminal is listed before the rights are checked: a change that comes after the check finds the
    // terminal and releases it.
    const auto terminal = attach_terminal(mandate, terminal_id, tab.sessionId);
    if (const auto held = check_opened(mandate, before, terminal.get()); !held) {
        runtime.terminals.remove(terminal_id);
        (void)ssh::disconnect_session(session_manager(runtime), tab.sessionId);
        return Fail(held.error());
    }
    runtime.emit_changed();
    const auto first = read_tap(*terminal, true, 500ms);
    return ActionReport{
        json::to_pretty_text(NewTerminal{first.value_or(TerminalRead()).screen, terminal_id})};
}

// The server of an open terminal. Fails if its records have come to mean another machine or user: a shell of
// root's would stay the agent's, who may do as much as before.
Result<Target, std::string> target_of(AgentsRuntime& runtime, const AgentIdentity& agent,
                                      const AgentTerminal& terminal) {
    auto target = TRY(find_target(runtime, agent, terminal.host_id));
    target.destination = terminal.destination;
    if (!target.still_leads_there(runtime.app()))
        return Fail("This server's address or login was changed since this terminal was opened. Open another "
                    "one.");
    return target;
}

// Asks the window again whether the teams on the route allow agents, if its last answer is too old. Without a
// yes, agents lose their terminals on the host.
Done reconfirm_terminal(AgentsRuntime& runtime, const AgentIdentity& agent, AgentTerminal& terminal) {
    if (!terminal.needs_reconfirm(runtime.clock.since_boot()))
        return {};
    const auto share = TRY(TRY(runtime.still_valid(agent)).usable(terminal.host_id));
    const auto confirmed = runtime.bridge.ask<JsonText>(
        runtime.app(), confirm_route_event, HostQuestion{terminal.host_id, agent.key_name, share.levels()},
        runtime.timeouts.window, runtime.work_token(agent));
    if (!confirmed) {
        runtime.release_host(terminal.host_id);
        return Fail(confirmed.error());
    }
    terminal.confirmed_at = runtime.clock.since_boot();
    return {};
}

// Notes the keys before they are sent, so that no later question leaves them out. Those that the user has
// allowed are refused when the agent has typed others since the question was made: together they could be
// another command, and after a Ctrl-C alone, what was meant for a program would go to the shell.
Done note_keys(AgentTerminal& terminal, const Mandate& mandate, std::size_t count_before) {
    const auto typed = terminal.typed.lock();
    if (mandate.asked.at_all && typed->count() != count_before)
        return Fail("Other keys were typed into this terminal while the user was asked. Try again.");
    typed->add(mandate.action.text);
    return {};
}

} // namespace

Result<std::string, std::string> compose_input(const TerminalSendArgs& args) {
    std::string bytes;
    char last = 0;
    for (const char c : args.text.value_or(""))
        if (const char before = std::exchange(last, c); c != '\n' || before != '\r')
            bytes += c == '\n' ? '\r' : c;
    if (args.key) {
        const auto key = key_bytes(*args.key);
        if (!key)
            return Fail(fmt::format("Unknown key \"{}\".", *args.key));
        bytes += *key;
    }
    if (args.enter)
        bytes += '\r';
    if (bytes.empty())
        return Fail("Nothing to send: give text, a key or enter.");
    if (bytes.size() > 65'536)
        return Fail("The input is too long.");
    return bytes;
}

Result<Call, std::string> open_terminal(AgentsRuntime& runtime, const AgentIdentity& agent, ServerArgs args) {
    auto target = TRY(find_target(runtime, agent, args.server));
    const auto terminal_id = id::generate();
    const auto room = runtime.terminals.make_room(agent.key_id, terminal_id);
    if (!room)
        return Fail("Close one of your terminals first.");
    return Call{
        .target = std::move(target),
        .action = {AgentAction::Kind::open_terminal},
        .kind = ActivityKind::terminal_open,
        .terminal_id = terminal_id,
        .body = [terminal_id, room](const Mandate& mandate) { return open_tab(mandate, terminal_id); },
    };
}

Result<Call, std::string> terminal_send(AgentsRuntime& runtime, const AgentIdentity& agent,
                                        TerminalSendArgs args) {
    const auto terminal = TRY(runtime.terminals.get(args.terminal_id, agent.key_id));
    TRY(require_agents_own(*terminal));
    if (terminal->tap->is_closed())
        return Fail("This terminal was closed.");
    TRY(reconfirm_terminal(runtime, agent, *terminal));
    auto bytes = TRY(compose_input(args));
    auto typed = terminal->typed.lock();
    const auto before = typed->shown();
    const auto count = typed->count();
    typed.unlock();
    return Call{
        .target = TRY(target_of(runtime, agent, *terminal)),
        .action = {AgentAction::Kind::terminal_input, std::move(bytes)},
        .kind = ActivityKind::terminal_input,
        .terminal_id = terminal->terminal_id,
        .typed_before = before.empty() ? std::nullopt : std::optional(before),
        .body = [terminal, count](const Mandate& mandate) -> Result<ActionReport, std::string> {
            TRY(require_agents_own(*terminal));
            // Whoever is asked sees the line.
            if (!mandate.asked.at_all && terminal->tap->is_user_typing(mandate.runtime.clock.since_boot()))
                return Fail("The user is typing into this terminal. Read it, and try again later.");
            TRY(note_keys(*terminal, mandate, count));
            const auto sent = ssh::send_to_session(session_manager(mandate.runtime), terminal->session_id,
                                                   as_bytes(mandate.action.text));
            if (!sent)
                return Fail("Could not send: " + sent.error());
            return ActionReport{"Sent. Read the output with terminal_read."};
        },
    };
}

Result<Outcome, std::string> terminal_read(AgentsRuntime& runtime, const AgentIdentity& agent,
                                           TerminalReadArgs args) {
    const auto terminal = TRY(runtime.terminals.get(args.terminal_id, agent.key_id));
    TRY(reconfirm_terminal(runtime, agent, *terminal));
    TRY(target_of(runtime, agent, *terminal));
    const std::chrono::milliseconds wait(std::min<std::uint64_t>(args.wait_ms.value_or(1000), 10'000));
    return Outcome::ok(json::to_pretty_text(TRY(read_tap(*terminal, args.screen, wait))));
}

Result<Outcome, std::string> close_terminal(AgentsRuntime& runtime, const AgentIdentity& agent,
                                            TerminalArgs args) {
    const auto terminal = TRY(runtime.terminals.get(args.terminal_id, agent.key_id));
    runtime.terminals.remove(terminal->terminal_id);
    if (!terminal->taken_over)
        (void)ssh::disconnect_session(session_manager(runtime), terminal->session_id);
    runtime.log(agent, {
                           .at = runtime.clock.utc_ms(),
                           .agentId = agent.key_id,
                           .agentName = agent.key_name,
                           .hostId = terminal->host_id,
                           .hostName = terminal->host_name,
                           .kind = ActivityKind::terminal_close,
                           .terminalId = terminal->terminal_id,
                       });
    runtime.emit_changed();
    return Outcome::ok("Closed.");
}

} // namespace velith::agents::tools
