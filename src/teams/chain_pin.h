#pragma once

#include "cache/files/device_cache.h"
#include "team_keys/key_chain.h"

#include <set>

// For each account and team, this device remembers ("pins") the last link of the team's key chain that it has
// verified. So a server can't pass off an older chain, in which removed members still belong to the team.
// Failures are texts for the page. Call none of these functions while holding the lock of the team keys: they
// may first have to open the cache.
namespace velith::teams::chain_pin {

// A pin that can't be read counts as none.
Result<std::optional<PinnedHead>, std::string> read_pin(cache::DeviceCache& device, std::string_view user_id,
                                                        std::string_view team_id);
// Pins the verified link, unless a later one is pinned. A failure is only logged.
void advance_pin(cache::DeviceCache& device, std::string_view user_id, std::string_view team_id,
                 const ChainVerification& verified);
// Forgets the pin, but not the page's copy of the chain: without that copy, the team wouldn't open until the
// server answers.
Result<void, std::string> forget(cache::DeviceCache& device, std::string_view user_id,
                                 std::string_view team_id);

Result<VerifiedChain, std::string> verify_against_pin(cache::DeviceCache& device, std::string_view user_id,
                                                      const std::string& team_id, const KeyChain& entries);

// The accounts and teams whose keys were refused over a stale pin in this run. Only such a pin may be
// forgotten.
class StalePinRefusals {
  public:
    void note(const std::string& user_id, const std::string& team_id) {
        refusals_.lock()->emplace(user_id, team_id);
    }

    // Whether the pin may be forgotten: each refusal allows it once.
    bool take(const std::string& user_id, const std::string& team_id) {
        return refusals_.lock()->erase({user_id, team_id});
    }

    template <class T>
    Result<T, std::string> noting_stale_pin(const std::string& user_id, const std::string& team_id,
                                            Result<T, std::string> result) {
        if (!result && result.error().contains(stale_pin_reason))
            note(user_id, team_id);
        return result;
    }

  private:
    Guarded<std::set<std::pair<std::string, std::string>>> refusals_{Rank::stale_pins};
};

} // namespace velith::teams::chain_pin
