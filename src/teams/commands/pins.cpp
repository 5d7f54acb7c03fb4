// Commands for what this device remembers of a team. The account can't change while one stores something.
#include "cache/store/metadata.h"
#include "cache/store/store.h"
#include "key_manager/same_owner.h"
#include "teams/chain_pin.h"
#include "teams/commands/commands.h"
#include "teams/loaded_key.h"
#include "utils/log.h"

namespace velith::teams {

namespace {

using cache::DeviceCache;
using key_manager::KeyManagerState;
using Text = std::string;

// Pins the chain of the loaded key. The page calls it once it has stored this chain.
Result<ChainVerification, Refusal> tm_pin_team_chain(KeyManagerState& account, TeamKeyManagerState& teams,
                                                     DeviceCache& device, const Text& team_id,
                                                     const KeyChain& entries, const Text& user_id) {
    auto keys = account.lock();
    TRY(keys->require_user(user_id));
    // verify_unlocked gets the lock itself, so the owner epoch is read from keys only after it
    // returns.
    const auto chain = TRY(verify_unlocked(account, keys, device, team_id, entries));
    auto team_keys = TRY(key_manager::lock_for_owner(teams, keys->owner_epoch()));
    // A chain other than the loaded key's ends the command here, before anything is stored. The
    // summary takes over first_use from the loaded key, and it must be made before the unlock,
    // while the key it reads is still protected.
    auto verified = chain.summary(TRY(require_chain_of_loaded_key(*team_keys, chain))->first_use);
    team_keys.unlock();
    chain_pin::advance_pin(device, user_id, team_id, verified);
    return verified;
}

// Allowed only after a refusal noted in refusals, and each note serves for one successful call.
// After an accepted call a second one is refused until the team's key has been refused over the
// pin again.
Result<void, Refusal> tm_forget_team_chain_pin(KeyManagerState& account, DeviceCache& device,
                                               chain_pin::StalePinRefusals& refusals, const Text& team_id,
                                               const Text& user_id) {
    const auto keys = account.lock();
    TRY(keys->require_user(user_id));
    // take also removes the note, which is why a failed forget below has to put it back.
    if (!refusals.take(user_id, team_id)) {
        log::warn("[TeamChainPin] team {}: no refusal over its pin in this session, not forgetting it",
                  team_id);
        return Fail(
            "This device forgets what it verified of a team only after it refused the team's key over it");
    }
    const auto forgotten = chain_pin::forget(device, user_id, team_id);
    if (!forgotten)
        refusals.note(user_id, team_id); // so that the page can try again
    return forgotten;
}

// Stores a mark for one user and one team: for u1 and t1 the key is
// "team_directory_fill_approved:u1:t1". Both ids are part of the key, so another account on this
// device doesn't share the approval. Neither the team's chain nor its loaded key is consulted.
Result<void, Refusal> tm_approve_directory_fill(KeyManagerState& account, DeviceCache& device,
                                                const Text& team_id, const Text& user_id) {
    const auto keys = account.lock();
    TRY(keys->require_user(user_id));
    return cache::with_store(device, [&](cache::Database& database, const auto&) -> Result<void, CacheError> {
        return cache::write_metadata(
            database, fmt::format("team_directory_fill_approved:{}:{}", user_id, team_id), "1");
    });
}

} // namespace

void register_pin_commands(shell::Commands& commands) {
    commands.add("tm_pin_team_chain", tm_pin_team_chain);
    commands.add("tm_forget_team_chain_pin", tm_forget_team_chain_pin);
    commands.add("tm_approve_directory_fill", tm_approve_directory_fill);
}

} // namespace velith::teams
