/*
 * Turns the account's session, a served key chain and the loaded keys into values that a command
 * can use, or into an error text. A chain goes through verify_unlocked first, and the
 * VerifiedChain it gives can then be held against the key in memory by
 * require_chain_of_loaded_key.
 */
#include "teams/loaded_key.h"

#include "key_manager/same_owner.h"
#include "teams/chain_pin.h"
#include "utils/log.h"

namespace velith::teams {

Result<const key_manager::KeySession*, std::string> signed_in(const key_manager::KeyManager& account,
                                                              std::string_view caller) {
    if (account.session())
        return &*account.session();
    log::error("[Teams] {}: User not logged in", caller);
    return Fail("User not logged in - DEK not available");
}

Result<VerifiedChain, std::string> verify_unlocked(key_manager::KeyManagerState& account,
                                                   key_manager::KeyManagerState::Lock& keys,
                                                   cache::DeviceCache& device, const std::string& team_id,
                                                   const KeyChain& entries) {
    // Somebody must be signed in here, with the lock held. The id is copied and the epoch noted
    // now, because the session may be gone once the lock is released.
    const auto user_id = keys->session()->user_id;
    const auto epoch = keys->owner_epoch();
    keys.unlock();
    auto chain = TRY(chain_pin::verify_against_pin(device, user_id, team_id, entries));
    // If this or the verification fails, the caller gets its lock back released and must not reach
    // the account through it.
    keys = TRY(key_manager::lock_for_owner(account, epoch));
    return chain;
}

Result<const LoadedTeamKey*, std::string> loaded_key(const TeamKeyManager& teams, std::string_view team_id) {
    if (const auto* key = teams.find(team_id))
        return key;
    return Fail(fmt::format("Team key not loaded: {}", team_id));
}

Result<const LoadedTeamKey*, std::string> require_chain_of_loaded_key(const TeamKeyManager& teams,
                                                                      const VerifiedChain& chain) {
    const auto* key = TRY(loaded_key(teams, chain.team_id));
    // The link's hash is compared first. Then the key itself is checked against the chain, with
    // its version.
    if (chain.key_links.back().hash != key->key_link_hash) {
        log::warn("[TeamKeyManager] team {}: the served key chain is not the one its loaded key (v{}) was "
                  "verified under - refusing",
                  chain.team_id, key->version);
        return chain_refused("it is not the chain this device's key of the team belongs to");
    }
    TRY(chain.check_current_key(key->version, key->tek));
    return key;
}

} // namespace velith::teams
