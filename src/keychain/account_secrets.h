#pragma once

#include "crypto/types.h"
#include "keychain/account_slot.h"
#include "utils/result.h"
#include "utils/secret.h"

#include <functional>
#include <optional>
#include <string>

// An account's secrets in the keyring: session tokens, the key of its remembered session (SEK) and its
// server's public key for offline permits. With such a permit, the server allows the account to be opened
// offline for a while. Servers are named by their session origin.
namespace velith::keychain {

Result<void, std::string> store_session_token(const std::string& user_id, const SecureString& token,
                                              const std::string& origin);
Result<std::optional<SecureString>, std::string> load_session_token(const std::string& user_id,
                                                                    const std::string& origin);
Result<bool, std::string> has_session_token(const std::string& user_id, const SlotScope& scope);
Result<void, std::string> delete_token(const std::string& user_id, const SlotScope& scope);

// Ends the account's sessions at all servers of which `ends` says so.
Result<void, std::string> end_sessions_elsewhere(const std::string& user_id,
                                                 const std::function<bool(const std::string& origin)>& ends);

// Gives nothing unless the keyring has exactly one slot for the account.
Result<std::optional<crypto::SecureBytes>, std::string> load_sek(const std::string& user_id,
                                                                 const SlotScope& scope);
Result<void, std::string> store_sek(const std::string& user_id, const SlotScope& scope, ByteView sek);
Result<void, std::string> delete_sek(const std::string& user_id, const SlotScope& scope);
// For a vault that has moved from this device to a server.
Result<void, std::string> move_local_sek_to_server(const std::string& user_id, const std::string& origin);

// Records the server's public key for offline permits. Fails when the account has no session there.
Result<void, std::string> pin_offline_permit_key(const std::string& user_id, const std::string& origin,
                                                 const std::string& key);
Result<std::optional<std::string>, std::string> load_offline_permit_key(const std::string& user_id,
                                                                        const SlotScope& scope);

// Deletes all of the account's secrets, of its local vault and at all servers.
Result<void, std::string> delete_user_secrets(const std::string& user_id);

} // namespace velith::keychain
