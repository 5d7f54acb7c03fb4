#pragma once

#include "account_scope/account_scope.h"
#include "crypto/types.h"
#include "utils/clock.h"
#include "utils/guarded.h"
#include "utils/result.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace velith::account_scope {

// The signed-in account with its unlocked data key.
struct KeySession {
    std::string user_id;
    crypto::SecureBytes dek;
    std::int32_t dek_version = 0;
    std::int64_t started_at = 0; // in seconds since 1970
};

// Says which account is signed in, and lets everything of one account go before the next one comes.
class KeyManager {
  public:
    explicit KeyManager(const AccountScope& scope, const Clock& clock = system_time())
        : scope_(scope), clock_(clock) {}

    const std::optional<KeySession>& session() const { return session_; }

    // Changes with every owner. Who works for an account reads it together with what the work needs, and
    // hands it in with the result: see StaleOwner.
    std::uint64_t owner_epoch() const { return owner_epoch_; }

    // Both fail with a text for the page.
    Result<void, std::string> require_user(std::string_view user_id) const;
    Result<void, std::string> require_user_or_signed_out(std::string_view user_id) const;

    // The same account may sign in again: its connections stay.
    void set_session(crypto::SecureBytes dek, std::string user_id, std::int32_t dek_version);
    void clear_session_keeping(const std::optional<std::string>& flow_id);
    void change_owner(const std::optional<std::string>& keep_flow_id);
    // Drops the keys, and nothing else.
    void wipe();

  private:
    const AccountScope& scope_;
    const Clock& clock_;
    std::optional<KeySession> session_;
    std::uint64_t owner_epoch_ = 0;
};

// Held for as long as the account must not change, also while waiting.
class KeyManagerState : public Guarded<KeyManager> {
  public:
    explicit KeyManagerState(const AccountScope& scope) : Guarded(Rank::key_manager, scope) {}
};

Result<std::string, std::string> signed_in_user(KeyManagerState& state);

} // namespace velith::account_scope
