#pragma once

#include "cache/secure_state/device_state.h"
#include "cache/secure_state/local_accounts.h"
#include "cache/secure_state/offline_sessions.h"
#include "error/refusal.h"
#include "key_manager/key_manager.h"
#include "keychain/account_slot.h"
#include "shell/app.h"

#include <array>
#include <boost/describe/class.hpp>

// Restores a server account while offline: the data key comes from the remembered session, everything else
// from the offline session.
namespace velith::accounts {

enum class RestoreReason : std::uint8_t {
    another_account_unlocked,
    tampered,
    unknown_account,
    account_inactive,
    no_remembered_session,
    no_offline_session,
    multiple_local_accounts,
    no_candidate_user,
    remembered_session_tampered,
    offline_permit_expired,
    needs_recovery,
    needs_setup,
    offline_session_tampered,
    dek_version_mismatch,
};

struct LocalSessionRestoreResult {
    bool success = false;
    std::optional<std::string> userId;
    std::optional<std::string> snapshotJson;
    std::optional<RestoreReason> reason;
};
BOOST_DESCRIBE_STRUCT(LocalSessionRestoreResult, (), (success, userId, snapshotJson, reason))

// The requested account, or else the active one, or else the only one that can be restored.
Result<std::string, RestoreReason>
select_restore_candidate(const std::optional<std::string>& requested, const cache::DeviceState& state,
                         const std::vector<cache::LocalAccountSummary>& accounts);

Result<LocalSessionRestoreResult, Refusal>
try_restore_local_session(const shell::App& app, const std::optional<std::string>& requested);

// The session's offline permit must be signed by the account's own server, if the keyring holds that server's
// key.
Result<std::optional<cache::VerifiedOfflineSession>, CacheError>
load_offline_session(cache::Database& database, const cache::CachedDeviceKeys& keys,
                     const std::string& user_id, const keychain::SlotScope& scope);

} // namespace velith::accounts

template <>
inline constexpr auto velith::json::words<velith::accounts::RestoreReason> = [] {
    using enum velith::accounts::RestoreReason;
    return std::to_array<Word<velith::accounts::RestoreReason>>({
        {another_account_unlocked, "another_account_unlocked"},
        {tampered, "tampered"},
        {unknown_account, "unknown_account"},
        {account_inactive, "account_inactive"},
        {no_remembered_session, "no_remembered_session"},
        {no_offline_session, "no_offline_session"},
        {multiple_local_accounts, "multiple_local_accounts"},
        {no_candidate_user, "no_candidate_user"},
        {remembered_session_tampered, "remembered_session_tampered"},
        {offline_permit_expired, "offline_permit_expired"},
        {needs_recovery, "needs_recovery"},
        {needs_setup, "needs_setup"},
        {offline_session_tampered, "offline_session_tampered"},
        {dek_version_mismatch, "dek_version_mismatch"},
    });
}();
