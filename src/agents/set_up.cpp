/*
 * Passes terminal events to the runtime's taps through the session hooks, hands it the epoch of
 * each account reset, and gives it a function that makes its endpoint for a port. The lambdas hold
 * references into the runtime, so it must outlive whatever keeps them.
 */
#include "agents/set_up.h"

#include "agents/endpoint/endpoint.h"
#include "key_manager/account_scope.h"
#include "ssh/session/manager.h"

namespace velith::agents {

static void follow_terminals(ssh::SessionHooks& hooks, Taps& taps, const Clock& clock) {
    hooks.feed = [&taps](const std::string& session_id, ByteView output) {
        // Null for a session without a tap, which the hook then ignores. The shared pointer keeps
        // the tap alive through the call, even if it is detached meanwhile.
        if (const auto tap = taps.tap_of(session_id))
            tap->feed(output);
    };
    hooks.closed = [&taps](const std::string& session_id) {
        if (const auto tap = taps.tap_of(session_id))
            tap->close();
    };
    hooks.resized = [&taps](const std::string& session_id, std::uint32_t columns, std::uint32_t rows) {
        if (const auto tap = taps.tap_of(session_id))
            tap->resize(columns, rows);
    };
    hooks.typed = [&taps, &clock](const std::string& session_id, ByteView sent) {
        if (const auto tap = taps.tap_of(session_id))
            tap->note_typing(as_text(sent), clock.since_boot());
    };
    hooks.is_an_agents = [&taps](const std::string& session_id) {
        return taps.tap_of(session_id) != nullptr;
    };
}

void set_up(const shell::App& app) {
    auto& runtime = *app.state<AgentsRuntime>();
    follow_terminals(app.state<ssh::SshSessionManager>()->hooks, runtime.terminals.taps, runtime.clock);
    app.state<key_manager::AccountScope>()->on_reset(
        key_manager::ResetStep::agents,
        [&runtime](key_manager::OwnerChange& change) { runtime.reset_for_owner(change.epoch); });
    runtime.attach(app, [&runtime](std::uint16_t port) { return endpoint(runtime, port); });
}

} // namespace velith::agents
