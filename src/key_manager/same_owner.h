#pragma once

#include "key_manager/key_manager.h"
#include "key_manager/stale_owner.h"

// For work that releases the key manager's lock in between: it notes the owner's epoch first, and checks it
// again before it stores or answers anything.
namespace velith::key_manager {

// Fails when another account is signed in, or none.
inline Result<std::uint64_t, std::string> owner_epoch_of(KeyManagerState& state, std::string_view user_id) {
    const auto keys = state.lock();
    TRY(keys->require_user(user_id));
    return keys->owner_epoch();
}

// Locks the key manager or another state of the account. Fails when the account has changed since `epoch`.
template <class State>
Result<typename State::Lock, std::string> lock_for_owner(State& state, std::uint64_t epoch) {
    auto keys = state.lock();
    if (keys->owner_epoch() != epoch)
        return Fail(std::string(StaleOwner()));
    return keys;
}

inline Result<void, std::string> ensure_same_owner(KeyManagerState& state, std::uint64_t epoch) {
    TRY(lock_for_owner(state, epoch));
    return {};
}

} // namespace velith::key_manager
