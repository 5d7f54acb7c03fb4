/*
 * Reads and changes what the signed-in account lets agents do. Changes to the switch, the port and
 * the keys are made inside update_access, and TRY leaves at the first failure, so whatever
 * follows, such as winding down an agent, happens only after the change went through. The activity
 * commands work on the account through with_account instead.
 */
#include "agents/commands/commands.h"
#include "agents/runtime/runtime.h"
#include "agents/store/access_keys.h"
#include "utils/text.h"

#include <fmt/format.h>

// The commands for the agents' switch, their port, their access keys and the activity log.
namespace velith::agents {

namespace {

using Done = Result<void, std::string>;
using State = Result<AgentsSnapshot, Refusal>;

constexpr std::size_t longest_name = 64;
constexpr std::size_t most_keys = 20;

// Also starts the endpoint for agents. After velith has started or a vault was unlocked, agents can connect
// only once the window has asked for this state.
State agents_get_state(AgentsRuntime& runtime) {
    runtime.apply();
    return runtime.snapshot();
}

State agents_set_enabled(AgentsRuntime& runtime, bool enabled) {
    TRY(runtime.update_access(TRY(runtime.signed_in()), [&](AgentAccess& access) -> Done {
        access.enabled = enabled;
        return {};
    }));
    // Reached only once the update has succeeded. The member pointer serves as the test, so logins
    // typed for other purposes are kept.
    if (!enabled) // what somebody has typed for agents ends with this
        runtime.app().state<vault::VaultManagerState>()->lock()->forget_logins(
            &vault::TypedLogin::isForAgents);
    return runtime.snapshot();
}

State agents_set_port(AgentsRuntime& runtime, std::uint16_t port) {
    // The upper end needs no check: std::uint16_t can't hold more than 65535.
    if (port < 1024)
        return Fail("Pick a port from 1024 to 65535.");
    TRY(runtime.update_access(TRY(runtime.signed_in()), [&](AgentAccess& access) -> Done {
        access.port = port;
        return {};
    }));
    return runtime.snapshot();
}

struct CreatedKey {
    KeyInfo key;
    SecureString token; // nobody is told it a second time
};
BOOST_DESCRIBE_STRUCT(CreatedKey, (), (key, token))

Result<CreatedKey, Refusal> agents_create_key(AgentsRuntime& runtime, const std::string& typed_name) {
    const std::string name(text::trim(typed_name));
    // Counted in code points, not bytes: 64 times "é" can take 128 bytes in UTF-8 and still fits.
    if (name.empty() || text::count_code_points(name) > longest_name)
        return Fail(fmt::format("Give the agent a name of 1 to {} characters.", longest_name));
    auto token = new_token();
    // The stored key gets the token's hash; the token itself leaves through the return value
    // alone.
    const AgentKey key{id::generate(), name, token_hash(token), runtime.clock.utc_ms()};
    TRY(runtime.update_access(TRY(runtime.signed_in()), [&](AgentAccess& access) -> Done {
        // Checked inside the update, on the same list that grows below: with 19 keys one more
        // fits, with 20 it is refused and the new token is dropped.
        if (access.keys.value.size() >= most_keys)
            return Fail(fmt::format("An account holds at most {} agent keys.", most_keys));
        access.keys.value.push_back(key);
        return {};
    }));
    return CreatedKey{KeyInfo::of(key), std::move(token)};
}

State agents_revoke_key(AgentsRuntime& runtime, const std::string& id) {
    TRY(runtime.update_access(TRY(runtime.signed_in()), [&](AgentAccess& access) -> Done {
        // An id that matches no key removes nothing and is no failure, so revoking a key twice
        // succeeds.
        std::erase_if(access.keys.value, [&](const AgentKey& key) { return key.id == id; });
        return {};
    }));
    // Comes after the key has left the stored access; in the other order the agent could use it
    // again in between.
    runtime.wind_down(id);
    runtime.emit_changed();
    return runtime.snapshot();
}

Result<std::vector<ActivityEntry>, Refusal> agents_list_activity(AgentsRuntime& runtime) {
    return runtime.with_account(TRY(runtime.signed_in()),
                                [](Account& account) { return account.activity(); });
}

Result<void, Refusal> agents_clear_activity(AgentsRuntime& runtime, const std::string& expected_user_id) {
    const auto who = TRY(runtime.signed_in());
    // Another account may have signed in since the window sent this. `who` also goes to
    // with_account, so the check and the clearing are about the same account.
    if (who.user_id != expected_user_id)
        return Fail("Another account is signed in now. Nothing was changed.");
    TRY(runtime.with_account(who, [](Account& account) { return account.clear_activity(); }));
    runtime.emit_changed();
    return {};
}

} // namespace

void register_settings_commands(shell::Commands& commands) {
    commands.add("agents_get_state", agents_get_state);
    commands.add("agents_set_enabled", agents_set_enabled);
    commands.add("agents_set_port", agents_set_port);
    commands.add("agents_create_key", agents_create_key);
    commands.add("agents_revoke_key", agents_revoke_key);
    commands.add("agents_list_activity", agents_list_activity);
    commands.add("agents_clear_activity", agents_clear_activity);
}

} // namespace velith::agents
