#pragma once

#include "cache/files/device_cache.h"
#include "key_manager/key_manager.h"
#include "team_keys/key_chain.h"
#include "team_keys/team_key_manager.h"

// What the team commands ask of the account and of the loaded keys. Failures are texts for the page.
namespace velith::teams {

// The session of whoever is signed in, for commands that name no account. The caller is named in the log.
Result<const key_manager::KeySession*, std::string> signed_in(const key_manager::KeyManager& account,
                                                              std::string_view caller);

// Verifies the chain against this device's pin. Others can send a chain of so many links that all else would
// wait for it, so the account's lock is released meanwhile. Fails when the account has changed by the end.
Result<VerifiedChain, std::string> verify_unlocked(key_manager::KeyManagerState& account,
                                                   key_manager::KeyManagerState::Lock& keys,
                                                   cache::DeviceCache& device, const std::string& team_id,
                                                   const KeyChain& entries);

Result<const LoadedTeamKey*, std::string> loaded_key(const TeamKeyManager& teams, std::string_view team_id);

// A server could make up a whole chain that verifies. Only the chain that the loaded key was verified with is
// the team's, so any other is refused.
Result<const LoadedTeamKey*, std::string> require_chain_of_loaded_key(const TeamKeyManager& teams,
                                                                      const VerifiedChain& chain);

} // namespace velith::teams
