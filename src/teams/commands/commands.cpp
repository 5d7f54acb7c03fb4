// Loading and unloading the keys of teams.
#include "teams/commands/commands.h"

#include "key_manager/same_owner.h"
#include "teams/chain_pin.h"
#include "teams/loaded_key.h"
#include "teams/team_payload.h"
#include "utils/log.h"
#include "utils/text.h"

#include <algorithm>

namespace velith::teams {

namespace {

using cache::DeviceCache;
using chain_pin::StalePinRefusals;
using key_manager::KeyManagerState;
using Text = std::string;

// Callers parse the role before they take a lock, so a bad name fails with nothing changed.
Result<TeamRole, Text> parse_role(std::string_view command, const Text& role) {
    auto parsed = team_role(role);
    if (!parsed)
        log::error("[Teams] {}: {}", command, parsed.error());
    return parsed;
}

// Holds references to the command's arguments, so it must not outlive the call that builds it.
// Only the wrap is its own copy.
struct KeyLoad {
    std::string_view command;
    const Text& team_id;
    OwnKeyWrap wrap;
    const Text& role;
    const KeyChain& chain;
    const TeamPayloadEncryptResult* payload = nullptr; // a key that opens this is known to be the team's own
};

struct LoadedTeam {
    ChainVerification verification;
    Text name; // empty without a payload
};

// The chain isn't pinned yet: the page does that once it has stored the chain, since a start without the
// server would refuse a stored chain that is older than the pin.
Result<LoadedTeam, Refusal> load_team(KeyManagerState& account, TeamKeyManagerState& teams,
                                      DeviceCache& device, StalePinRefusals& refusals, const KeyLoad& load) {
    const auto& team_id = load.team_id;
    const auto version = load.wrap.tekVersion;
    log::info("[Teams] {}: Loading TEK for team {} (version={}, role={})", load.command, team_id, version,
              load.role);
    const auto role = TRY(parse_role(load.command, load.role));
    // Held while the key is opened and inserted, so that the session and the owner epoch used
    // below belong together.
    auto keys = account.lock();
    TRY(signed_in(*keys, load.command));
    const auto chain = TRY(verify_unlocked(account, keys, device, team_id, load.chain));
    // The session is fetched after verify_unlocked, which is handed the lock itself, so no session
    // pointer from before that call is used.
    const auto* session = TRY(signed_in(*keys, load.command));
    // A failure whose text contains stale_pin_reason is noted for this account and team, which
    // later allows the pin to be forgotten once. Other failures pass through unnoted.
    auto [tek, first_use] = TRY(refusals.noting_stale_pin(
        session->user_id, team_id, open_own_wrap(chain, session->dek.as_array(), load.wrap)));
    TRY(chain.check_current_key(version, tek));
    LoadedTeam loaded{chain.summary(first_use)};
    // Opening the payload gives the name and also shows that the key is the team's own. If it
    // fails, the command ends before anything is loaded.
    if (load.payload)
        loaded.name = TRY(read_team_payload(load.payload->encryptedPayload, load.payload->payloadNonce,
                                            tek.as_array(), team_id))
                          .name;

    // Taken only now, after the steps that use the device cache: the cache may first have to be
    // opened, and that must not happen under this lock.
    auto team_keys = teams.lock();
    // Checked under the same lock as the insert, so no other load can come between them. The
    // insert alone would accept a different key under the loaded version.
    TRY(team_keys->refuse_stale_key(team_id, version, tek));
    // Both methods have the same signature, so a member pointer can choose. The proven one is used
    // only when a payload has been opened with this key above.
    const auto insert = load.payload ? &TeamKeyManager::load_proven_team_key_for_owner
                                     : &TeamKeyManager::load_team_key_for_owner;
    // True means that the epoch no longer matches and the key was dropped, which becomes a refusal
    // here. The key is moved away, so it can't be used after this call.
    if (std::invoke(insert, *team_keys, keys->owner_epoch(), team_id, std::move(tek), version,
                    chain.key_links.back().hash, role))
        return Fail(key_manager::StaleOwner());
    // Has to follow the insert, which sets up the entry with first_use false.
    team_keys->set_first_use(team_id, first_use);
    log::info("[Teams] {}: Successfully loaded TEK for team {} (v{})", load.command, team_id, version);
    return loaded;
}

// Passes no payload, so the key counts as proven only if the same key and version were already
// proven.
Result<ChainVerification, Refusal> tm_load_team_key(KeyManagerState& account, TeamKeyManagerState& teams,
                                                    DeviceCache& device, StalePinRefusals& refusals,
                                                    const Text& team_id, const Text& encrypted_tek,
                                                    const Text& tek_nonce, std::int32_t version,
                                                    const Text& role, const KeyChain& chain) {
    const KeyLoad load{"tm_load_team_key", team_id, {encrypted_tek, tek_nonce, version}, role, chain};
    return TRY(load_team(account, teams, device, refusals, load)).verification;
}

Result<Text, Refusal> tm_load_team_and_get_name(KeyManagerState& account, TeamKeyManagerState& teams,
                                                DeviceCache& device, StalePinRefusals& refusals,
                                                const Text& team_id, const Text& encrypted_tek,
                                                const Text& tek_nonce, std::int32_t version, const Text& role,
                                                const Text& encrypted_payload, const Text& payload_nonce,
                                                const KeyChain& chain) {
    // A named local, because KeyLoad keeps only a pointer to it and load_team reads through that
    // pointer.
    const TeamPayloadEncryptResult payload{encrypted_payload, payload_nonce};
    const KeyLoad load{
        "tm_load_team_and_get_name", team_id, {encrypted_tek, tek_nonce, version}, role, chain, &payload};
    return TRY(load_team(account, teams, device, refusals, load)).name;
}

// Loads a team's earlier key after another member's rotation, so that this device can move its records to the
// new key. Unlike in load_team, a refusal doesn't allow the page to forget the pin.
Result<bool, Refusal> tm_retire_team_key(KeyManagerState& account, TeamKeyManagerState& teams,
                                         DeviceCache& device, const Text& team_id, const Text& encrypted_tek,
                                         const Text& tek_nonce, std::int32_t version,
                                         const KeyChain& entries) {
    constexpr std::string_view caller = "tm_retire_team_key";
    auto keys = account.lock();
    TRY(signed_in(*keys, caller));
    // The keys of the account are locked before those of the teams, in the same order as in
    // load_team.
    const auto chain = TRY(verify_unlocked(account, keys, device, team_id, entries));
    const auto* session = TRY(signed_in(*keys, caller));
    auto opened = TRY(open_own_wrap(chain, session->dek.as_array(), {encrypted_tek, tek_nonce, version}));
    // Goes by the owner epoch, so a change of account ends the command before the key is added.
    const auto team_keys = TRY(key_manager::lock_for_owner(teams, keys->owner_epoch()));
    // The wrap was opened with the help of the chain the page sent. That chain must match the
    // loaded key before an older key from it may join the team's retired ones.
    TRY(require_chain_of_loaded_key(*team_keys, chain));
    // False isn't a failure: the team may not be loaded, the version may not be older than the
    // current one, or the key may be held already.
    return team_keys->add_retired_key(team_id, version, std::move(opened.tek));
}

Result<bool, Refusal> tm_is_team_loaded(TeamKeyManagerState& teams, const Text& team_id) {
    return teams.lock()->find(team_id) != nullptr;
}

// Gives each name's look, which is the same for names that can't be told apart.
Result<std::vector<Text>, Refusal> tm_looks_of_names(const std::vector<Text>& names) {
    std::vector<Text> looks;
    // Gives one look for each name in the same order, so the page can match them by position.
    std::ranges::transform(names, std::back_inserter(looks), text::look);
    return looks;
}

// The two optional fields stay empty for a team that isn't loaded.
struct TeamKeyStatus {
    std::string teamId;
    bool isLoaded = false;
    std::optional<std::int32_t> tekVersion;
    std::optional<TeamRole> role;
};
BOOST_DESCRIBE_STRUCT(TeamKeyStatus, (), (teamId, isLoaded, tekVersion, role))

Result<TeamKeyStatus, Refusal> tm_get_team_status(TeamKeyManagerState& teams, const Text& team_id) {
    // The lock lasts until the status has been copied out, since the pointer leads into the
    // guarded map.
    const auto keys = teams.lock();
    const auto* key = keys->find(team_id);
    return key ? TeamKeyStatus{team_id, true, key->version, key->role} : TeamKeyStatus{team_id};
}

Result<std::vector<Text>, Refusal> tm_get_loaded_teams(TeamKeyManagerState& teams) {
    return teams.lock()->get_loaded_teams();
}

// Changes the role held in memory, which encrypt_for_team and the rewrapping go by; the key chain
// isn't touched. The result is false for a team that isn't loaded.
Result<bool, Refusal> tm_set_team_role(TeamKeyManagerState& teams, const Text& team_id, const Text& role) {
    const auto parsed = TRY(parse_role("tm_set_team_role", role));
    return teams.lock()->set_role(team_id, parsed);
}

// Succeeds even if the team wasn't loaded.
Result<void, Refusal> tm_unload_team_key(TeamKeyManagerState& teams, const Text& team_id) {
    log::info("[Teams] tm_unload_team_key: Unloading TEK for team {}", team_id);
    teams.lock()->unload_team_key(team_id);
    return {};
}

// Leaves the owner epoch as it is, unlike reset_for_owner, so the same account can load its keys
// again.
Result<void, Refusal> tm_unload_all_team_keys(TeamKeyManagerState& teams) {
    log::info("[Teams] tm_unload_all_team_keys: Unloading all team keys");
    teams.lock()->unload_all();
    return {};
}

} // namespace

// The texts are the names under which the commands are called, so renaming a function doesn't
// change them. The last four calls add further groups of commands to the same registry.
void register_commands(shell::Commands& commands) {
    commands.add("tm_load_team_key", tm_load_team_key);
    commands.add("tm_load_team_and_get_name", tm_load_team_and_get_name);
    commands.add("tm_retire_team_key", tm_retire_team_key);
    commands.add("tm_is_team_loaded", tm_is_team_loaded);
    commands.add("tm_looks_of_names", tm_looks_of_names);
    commands.add("tm_get_team_status", tm_get_team_status);
    commands.add("tm_get_loaded_teams", tm_get_loaded_teams);
    commands.add("tm_set_team_role", tm_set_team_role);
    commands.add("tm_unload_team_key", tm_unload_team_key);
    commands.add("tm_unload_all_team_keys", tm_unload_all_team_keys);
    register_invite_commands(commands);
    register_link_commands(commands);
    register_pin_commands(commands);
    register_sealing_commands(commands);
}

} // namespace velith::teams
