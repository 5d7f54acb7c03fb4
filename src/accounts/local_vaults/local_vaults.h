#pragma once

#include "accounts/local_vaults/key_work.h"
#include "cache/files/device_cache.h"
#include "key_manager/key_manager.h"

#include <array>
#include <boost/describe/class.hpp>
#include <functional>
#include <type_traits>

namespace velith::accounts {

struct LocalVaultCreateInput {
    Password password;
    std::optional<std::string> displayName;
};
BOOST_DESCRIBE_STRUCT(LocalVaultCreateInput, (), (password, displayName))

struct LocalVaultCreated {
    std::string userId;
    SecureString recoveryKeyMnemonic; // shown only this once
};
BOOST_DESCRIBE_STRUCT(LocalVaultCreated, (), (userId, recoveryKeyMnemonic))

struct LocalVaultUnlockInput {
    std::string userId;
    Password password;
};
BOOST_DESCRIBE_STRUCT(LocalVaultUnlockInput, (), (userId, password))

struct LocalVaultChangePasswordInput {
    std::string userId;
    Password currentPassword;
    Password newPassword;
};
BOOST_DESCRIBE_STRUCT(LocalVaultChangePasswordInput, (), (userId, currentPassword, newPassword))

struct LocalVaultRecoverInput {
    std::string userId;
    SecureString recoveryKeyMnemonic;
    Password newPassword;
};
BOOST_DESCRIBE_STRUCT(LocalVaultRecoverInput, (), (userId, recoveryKeyMnemonic, newPassword))

// Why a vault isn't opened without its password.
enum class LocalVaultReason : std::uint8_t {
    another_account_unlocked,
    not_a_local_account,
    recorded_with_server,
    no_remembered_session,
    dek_version_mismatch,
};

struct LocalVaultRestoreResult {
    bool success = false;
    std::optional<LocalVaultReason> reason;
};
BOOST_DESCRIBE_STRUCT(LocalVaultRestoreResult, (), (success, reason))

struct LocalVaultSetting {
    crypto::Argon2Params cost{262144, 3, 2}; // for new passwords
    const Clock& clock = system_time();
    std::function<void()> key_work_begins = [] {};
};

// The vaults that live on this device alone: no server can give back what is lost here. An empty password
// counts as none. Failures are texts for the page.
//
// No lock is held while a key is derived from a password, so each operation checks before and after it that
// no other account has signed in.
class LocalVaults {
  public:
    LocalVaults(key_manager::KeyManagerState& keys, cache::DeviceCache& device,
                LocalVaultSetting setting = {})
        : keys_(keys), device_(device), setting_(std::move(setting)) {}

    // These three open the vault.
    Result<LocalVaultCreated, Refusal> create(LocalVaultCreateInput input);
    Result<void, Refusal> unlock(LocalVaultUnlockInput input);
    // Sets a new password with the recovery key, which stays valid.
    Result<void, Refusal> recover(LocalVaultRecoverInput input);

    // Opens the vault from its remembered session, and makes the account the device's active one.
    Result<LocalVaultRestoreResult, Refusal> restore_session(const std::string& user_id);

    // Sets, changes or removes the password, also while the vault is locked.
    Result<void, Refusal> change_password(LocalVaultChangePasswordInput input);
    // Makes a new recovery key and gives its words, only this once. The old words no longer open the vault.
    Result<SecureString, Refusal> new_recovery_key(const std::string& user_id, Password password);
    Result<void, Refusal> confirm_recovery(const std::string& user_id);
    Result<void, Refusal> rename(const std::string& user_id, const std::optional<std::string>& name);

    // Unwraps the data key of the signed-in account's vault, to confirm a password.
    Result<crypto::SecureBytes, Refusal> open_local_vault_with(const std::string& user_id, Password password);
    Result<cache::LocalVaultRecord, Refusal> load_local_vault(const std::string& user_id);
    Result<void, Refusal> require_still_local(const std::string& user_id);
    // After a sign-in at a server, removes the local vault that the account was upgraded from. It never
    // fails.
    void drop_superseded_local_vault(const std::string& user_id);

  private:
    // Locks the key manager, so that no other account signs in while the caller holds the result.
    Result<key_manager::KeyManagerState::Lock, Refusal> unless_another_is_open(std::string_view user_id);
    Result<std::optional<cache::LocalVaultRecord>, Refusal> find_local_vault(const std::string& user_id);
    Result<crypto::SecureBytes, Refusal> local_vault_device_key();
    Result<bool, Refusal> device_has_room(const std::string& user_id);
    Result<cache::LocalVaultRecord, Refusal> modify_local_vault(const std::string& user_id,
                                                                const cache::local_vault::Change& change);
    Result<crypto::SecureBytes, Refusal> open(const cache::LocalVaultRecord& record, Password password);
    template <class Work>
    std::invoke_result_t<Work> off_runtime(Work work);

    key_manager::KeyManagerState& keys_;
    cache::DeviceCache& device_;
    LocalVaultSetting setting_;
};

// Whether the key that the user's password has opened is the signed-in account's.
Result<void, Refusal> confirm_opened_local_vault(const key_manager::KeyManager& keys,
                                                 const std::string& user_id, const crypto::SecureBytes& dek);

} // namespace velith::accounts

template <>
inline constexpr auto velith::json::words<velith::accounts::LocalVaultReason> = [] {
    using enum velith::accounts::LocalVaultReason;
    return std::to_array<Word<velith::accounts::LocalVaultReason>>({
        {another_account_unlocked, "another_account_unlocked"},
        {not_a_local_account, "not_a_local_account"},
        {recorded_with_server, "recorded_with_server"},
        {no_remembered_session, "no_remembered_session"},
        {dek_version_mismatch, "dek_version_mismatch"},
    });
}();
