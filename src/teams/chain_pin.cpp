/*
 * Stores one pin for each account and team as JSON text in the device cache's metadata, and
 * verifies chains against it. The functions ending in _in work on an open database, and the public
 * ones run them through in_store. Verifying only reads the pin; moving it forward is a separate
 * call to advance_pin.
 */
#include "teams/chain_pin.h"

#include "cache/store/metadata.h"
#include "utils/log.h"

namespace velith::teams::chain_pin {

namespace {

using cache::Database;
using cache::in_store;

// The field names are part of the stored text. If they change, pins already on the device may
// become unreadable, and read_pin_in then treats them as absent.
struct StoredPin {
    std::uint32_t seq = 0;
    std::string hash;
    std::int32_t tekVersion = 0;
    json::Defaulted<bool> firstUse;
};
BOOST_DESCRIBE_STRUCT(StoredPin, (), (seq, hash, tekVersion, firstUse))

template <class T>
Result<T, CacheError> explained(Result<T, cache::SqlError> result) {
    return cache::explain("Team key chain state: {}", std::move(result));
}

// The user id is in the key so that accounts on the same device keep separate pins.
std::string pin_key(std::string_view user_id, std::string_view team_id) {
    return fmt::format("team_chain_pin:{}:{}", user_id, team_id);
}

Result<std::optional<PinnedHead>, CacheError> read_pin_in(Database& database, std::string_view user_id,
                                                          std::string_view team_id) {
    const auto text = TRY(explained(cache::read_metadata(database, pin_key(user_id, team_id))));
    if (!text)
        return std::nullopt;
    if (const auto pin = json::read<StoredPin>(*text))
        return PinnedHead{pin->seq, pin->hash, pin->tekVersion, pin->firstUse};
    log::warn("[TeamChainPin] pin of team {} unreadable; no pin", team_id);
    return std::nullopt;
}

Result<void, CacheError> advance_pin_in(Database& database, std::string_view user_id,
                                        std::string_view team_id, const ChainVerification& verified) {
    // A pin only moves forward: with link 7 pinned, a head at 7 or 5 changes nothing and 8 is
    // written. A failed read ends here instead of overwriting a pin that may be later.
    if (const auto pin = TRY(read_pin_in(database, user_id, team_id)); pin && pin->seq >= verified.head.seq)
        return {};
    const StoredPin pin{verified.head.seq, verified.head.hash, verified.tekVersion, {verified.firstUse}};
    return explained(cache::write_metadata(database, pin_key(user_id, team_id), json::to_text(pin)));
}

Result<void, CacheError> forget_in(Database& database, std::string_view user_id, std::string_view team_id) {
    return explained(cache::delete_metadata(database, pin_key(user_id, team_id)));
}

} // namespace

Result<std::optional<PinnedHead>, std::string> read_pin(cache::DeviceCache& device, std::string_view user_id,
                                                        std::string_view team_id) {
    return in_store(device, read_pin_in, user_id, team_id);
}

// After a failure the earlier pin stays, and a later call can still advance it.
void advance_pin(cache::DeviceCache& device, std::string_view user_id, std::string_view team_id,
                 const ChainVerification& verified) {
    if (const auto pinned = in_store(device, advance_pin_in, user_id, team_id, verified); !pinned)
        log::error("[TeamChainPin] head of team {} not pinned at link {}: {}", team_id, verified.head.seq,
                   pinned.error());
}

Result<void, std::string> forget(cache::DeviceCache& device, std::string_view user_id,
                                 std::string_view team_id) {
    return in_store(device, forget_in, user_id, team_id);
}

// If the cache can't be read, verification fails instead of going on as if there were no pin.
Result<VerifiedChain, std::string> verify_against_pin(cache::DeviceCache& device, std::string_view user_id,
                                                      const std::string& team_id, const KeyChain& entries) {
    return verify_team_chain(team_id, entries, TRY(read_pin(device, user_id, team_id)));
}

} // namespace velith::teams::chain_pin
