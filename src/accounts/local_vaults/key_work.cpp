/*
 * Does the key work for local vaults on values alone: it reads no store and holds no lock, and the
 * caller saves what comes back. Each vault has one data key, wrapped either with a password or
 * with the device key, and wrapped a second time for the recovery key. Changing the password or
 * recovering replaces only the first wrap, so the data key, the recovery blob and the sealed
 * signing key stay valid. Wraps are tied to the account id, so the same id must be given when
 * opening.
 */
#include "accounts/local_vaults/key_work.h"

#include "crypto/primitives.h"
#include "crypto/recovery.h"
#include "utils/id.h"
#include "utils/text.h"

#include <fmt/format.h>

namespace velith::accounts {

namespace {

// Counts code points and not bytes, so seven letters of two bytes each are still too short, and
// eight are enough. No password at all passes, but one that is present and empty fails. Callers
// therefore use optional_password first.
Result<void, Refusal> check_length(const Password& password) {
    constexpr std::size_t least = 8;
    if (password && text::count_code_points(password->view()) < least)
        return Fail(fmt::format("A password needs at least {} characters", least));
    return {};
}

} // namespace

Password optional_password(Password password) {
    if (password && password->empty())
        return std::nullopt;
    return password;
}

Result<crypto::LocalVaultWrap, Refusal> wrap_local_dek(crypto::KeyView dek, const Password& password,
                                                       std::string_view account_id,
                                                       const LocalVaultSeal& seal) {
    TRY(check_length(password));
    // The two functions give different wrap types. TRY takes the value out of each result, so that
    // either can become a LocalVaultWrap.
    if (!password)
        return TRY(crypto::wrap_dek_with_device_key(dek, seal.device_key, account_id));
    return TRY(crypto::wrap_dek_with_local_password(dek, as_bytes(password->view()), account_id, seal.cost));
}

Result<NewLocalVault, Refusal> new_local_vault(const Password& password,
                                               std::optional<std::string> display_name,
                                               const LocalVaultSeal& seal, const Clock& clock) {
    const auto dek = crypto::random_key();
    cache::LocalVaultRecord record;
    // Needed before the wrap below, which is tied to this id.
    record.userId = id::generate();
    record.displayName = std::move(display_name);
    // Also checks the password's length, so a short one fails before the recovery and signing keys
    // are made.
    record.wrap = TRY(wrap_local_dek(dek.as_array(), password, record.userId, seal));
    record.dekVersion = 1;
    auto recovery = TRY(crypto::generate_recovery_key(dek.as_array()));
    record.recoveryBlob = std::move(recovery.recovery_blob);
    record.recoveryNonce = recovery.recovery_nonce;
    record.signing = TRY(crypto::generate_ed25519_keypair(dek.as_array()));
    // One reading of the clock for both, so a new vault has equal times.
    record.createdAt = record.updatedAt = clock.utc_ms();
    return NewLocalVault{std::move(record), dek, std::move(recovery.recovery_key_mnemonic)};
}

Result<crypto::SecureBytes, Refusal> open_local_vault(const cache::LocalVaultRecord& record,
                                                      const Password& password, crypto::KeyView device_key) {
    // The stored wrap decides how the vault is opened, not whether a password was given. The cost
    // is not passed in, as the wrap itself is all that this needs.
    if (const auto* wrap = std::get_if<crypto::PasswordWrap>(&record.wrap)) {
        if (!password)
            return Fail("This vault is protected by a password");
        auto dek = crypto::unwrap_dek_with_local_password(*wrap, as_bytes(password->view()), record.userId);
        if (!dek)
            return Fail("Wrong password");
        return std::move(*dek);
    }
    // The device key could open this vault, but a password that was never set must not look as if
    // it had been confirmed.
    if (password)
        return Fail("Wrong password");
    auto dek = crypto::unwrap_dek_with_device_key(std::get<crypto::DeviceWrap>(record.wrap), device_key,
                                                  record.userId);
    if (!dek)
        return Fail("This vault does not open on this device");
    return std::move(*dek);
}

Result<crypto::LocalVaultWrap, Refusal> rewrap_local_vault(const cache::LocalVaultRecord& record,
                                                           const Password& current, const Password& next,
                                                           const LocalVaultSeal& seal) {
    TRY(check_length(next)); // checked first, since opening the vault takes seconds
    // Opening the vault is what proves the current password.
    const auto dek = TRY(open_local_vault(record, current, seal.device_key));
    // With no next password, this turns a password vault into one wrapped with the device key.
    return wrap_local_dek(dek.as_array(), next, record.userId, seal);
}

Result<RecoveredLocalVault, Refusal> recover_local_vault(const cache::LocalVaultRecord& record,
                                                         const SecureString& recovery_key_mnemonic,
                                                         const Password& next, const LocalVaultSeal& seal) {
    TRY(check_length(next));
    // Takes the place of the old password, which isn't needed. The blob is left as it is, so the
    // same recovery key will work again.
    auto dek = crypto::recover_dek_with_recovery_key(recovery_key_mnemonic.view(), record.recoveryBlob,
                                                     record.recoveryNonce);
    if (!dek)
        return Fail("This recovery key does not open this vault");
    auto wrap = TRY(wrap_local_dek(dek->as_array(), next, record.userId, seal));
    // The key is returned along with its new wrap, so the caller can open the session without
    // deriving it again.
    return RecoveredLocalVault{std::move(*dek), std::move(wrap)};
}

} // namespace velith::accounts
