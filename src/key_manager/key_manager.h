#pragma once

#include "crypto/ed25519.h"
#include "crypto/types.h"
#include "key_manager/account_scope.h"
#include "key_manager/flow_grants.h"
#include "utils/clock.h"
#include "utils/guarded.h"
#include "utils/result.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace velith::key_manager {

// The account's Ed25519 key, sealed under its data key. Both texts are Base64.
struct SealedSigningKey {
    std::string sealed;
    std::string nonce;
};

// The signed-in account with its unlocked data key.
struct KeySession {
    std::string user_id;
    crypto::SecureBytes dek; // 32 bytes
    std::int32_t dek_version = 0;
    std::int64_t started_at = 0; // in seconds since 1970
    std::optional<SealedSigningKey> signing_key;
};

inline constexpr char signing_key_not_loaded[] =
    "Signing key not loaded. User may not have a signing key yet.";

// Knows which account is signed in, and resets everything of one account before the next one signs in. All
// failures are texts for the page.
class KeyManager {
  public:
    explicit KeyManager(const AccountScope& scope, const Clock& clock = system_time())
        : scope_(scope), clock_(clock) {}

    const std::optional<KeySession>& session() const { return session_; }

    // Fails with "Not logged in" when there is no session, and logs that if `caller` is given.
    Result<const KeySession*, std::string> require_session(std::string_view caller = {}) const;

    // Changes with every change of account. Read it together with the keys that the work needs, and pass it
    // along with the result: see StaleOwner.
    std::uint64_t owner_epoch() const { return owner_epoch_; }

    Result<void, std::string> require_user(std::string_view user_id) const;
    Result<void, std::string> require_user_or_signed_out(std::string_view user_id) const;

    // When the same account signs in again, its connections stay.
    void set_session(crypto::SecureBytes dek, std::string user_id, std::int32_t dek_version,
                     std::optional<SealedSigningKey> signing_key = {});
    void clear_session_keeping(const std::optional<std::string>& flow_id);
    void change_owner(const std::optional<std::string>& keep_flow_id);
    // Drops the keys and the grants, and nothing else.
    void wipe();

    Result<crypto::SigningKey, std::string> session_signing_key(std::string_view user_id) const;
    // Refuses a key that doesn't open with the session's data key, or whose public key isn't the expected
    // one.
    Result<void, std::string> set_verified_signing_key(SealedSigningKey key,
                                                       const std::optional<std::string>& expected_public_key);

    void mark_setup(std::string flow_id, std::string user_id, crypto::KeyView new_dek);
    std::optional<SetupMark> take_setup_mark(std::string_view flow_id);
    void grant_setup(const SetupMark& mark, SecureString export_key);
    std::optional<SecureString> take_setup_grant(std::string_view flow_id, std::string_view user_id);
    // Drops the setup grants of one flow, of all but one, or of all.
    void forget_setup_flows(const std::optional<std::string>& flow_id,
                            const std::optional<std::string>& except);

    void grant_upgrade(std::string user_id, const SecureString& export_key);
    bool take_upgrade_grant(std::string_view user_id, const SecureString& export_key);

  private:
    const AccountScope& scope_;
    const Clock& clock_;
    std::optional<KeySession> session_;
    std::optional<SetupMark> setup_mark_;
    std::optional<SetupGrant> setup_grant_;
    std::optional<UpgradeGrant> upgrade_grant_;
    std::uint64_t owner_epoch_ = 0;
};

// The account can't change while this lock is held, so some callers hold it even while they wait for the
// keyring.
class KeyManagerState : public Guarded<KeyManager> {
  public:
    explicit KeyManagerState(const AccountScope& scope) : Guarded(Rank::key_manager, scope) {}
};

Result<std::string, std::string> signed_in_user(KeyManagerState& state);

} // namespace velith::key_manager
