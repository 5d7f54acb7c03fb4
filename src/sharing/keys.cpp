/*
 * Gathers what a share command needs before it can seal or open anything: the account's own keys,
 * a verdict on another person's key, and a wrapped content key as bytes. The three functions don't
 * call each other, and each stops at its first failure with a Refusal.
 */
#include "sharing/keys.h"

#include "crypto/decode_exact.h"
#include "kt/lookup.h"

namespace velith::sharing {

Result<OwnKeys, Refusal> own_keys(key_manager::KeyManagerState& account, const std::string& user_id) {
    // The lock lasts until the return, so the user check and both keys belong to the same session.
    const auto keys = account.lock();
    TRY(keys->require_user(user_id));
    if (!keys->session()->signing_key)
        return Fail("Signing key not loaded");
    return OwnKeys{keys->session()->dek, TRY(keys->session_signing_key(user_id))};
}

Result<void, Refusal> confirm_key(const kt::Transparency& transparency, const std::string& account_id,
                                  const kt::ServedPerson& person) {
    using enum kt::lookup::LookupVerdict::Kind;
    const auto verdict = TRY(kt::lookup::check_for_account(transparency, account_id, person)).kind;
    // A pending verdict is enough; whatever else the lookup finds is refused.
    if (verdict != confirmed && verdict != pending)
        return Fail(kt::lookup::not_confirmed);
    return {};
}

Result<crypto::CekWrapResult, Refusal> decode_wrap(std::string_view encrypted_cek,
                                                   std::string_view cek_nonce) {
    auto sealed = base64::decode(encrypted_cek);
    if (!sealed)
        return Fail("Invalid CEK");
    const auto nonce = crypto::decode_exact<crypto::Nonce>(cek_nonce);
    if (!nonce)
        return Fail("Invalid CEK nonce");
    return crypto::CekWrapResult{std::move(*sealed), *nonce};
}

} // namespace velith::sharing
