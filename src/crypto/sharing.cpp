/*
 * Passes an entry's content key from its owner to another account and proves what the owner
 * signed. `seal_for_recipient` and `open_from_owner` derive the same key, each from its own
 * private key and the other's public one, and seal or open under the text of the ShareBinding. The
 * recipient then keeps the key through `wrap_received_cek`, under its data key and a second
 * binding that names the entry's state. The hashes here feed those bindings, and the signature
 * functions rebuild the signed bytes so that signer and verifier work on the same message.
 */
#include "crypto/sharing.h"

#include "crypto/agreement.h"
#include "crypto/decode_exact.h"
#include "crypto/length_prefixed.h"
#include "crypto/primitives.h"
#include "crypto/signing.h"
#include "utils/text.h"

#include <fmt/core.h>

namespace velith::crypto {

namespace {

std::unexpected<CryptoError> invalid(const char* reason) {
    return Fail(CryptoError::InvalidKey(reason));
}

Result<PublicKey, CryptoError> public_key_bytes(std::string_view text) {
    if (const auto key = decode_exact<PublicKey>(text))
        return *key;
    return invalid("A share needs a 32-byte X25519 key");
}

// The label keeps this key apart from others of the same two accounts: a team invite derives from
// the same kind of key pair, but with its own label.
Result<SecureBytes, CryptoError> derive_share_key(const SecureBytes& own_private_key,
                                                  std::string_view peer_public_key) {
    return derive_peer_key(own_private_key, TRY(public_key_bytes(peer_public_key)), "velith-entry-share-v1");
}

// Signing and verifying both build their bytes here. The tag marks them as a share list, so a
// change to it makes existing list signatures fail.
Bytes share_list_signed_message(std::string_view list) {
    return length_prefixed({"velith-entry-share-list-v1", list});
}

// Text that doesn't decode to the exact size counts as a failed verification, not as a separate
// error. The order of the conditions matters, as the last one dereferences both values.
bool verify_with(std::string_view public_key, ByteView message, std::string_view signature) {
    const auto key = decode_exact<PublicKey>(public_key);
    const auto signature_bytes = decode_exact<Signature>(signature);
    return key && signature_bytes && verify_signature(*key, message, *signature_bytes);
}

} // namespace

// The result is authenticated, not stored in the seal, so both sides must build it byte for byte
// alike from their own knowledge. The values are checked first because "|" and ":" separate the
// fields of the text.
Result<std::string, CryptoError> ShareBinding::aad() const {
    if (!is_plain_id(owner_id) || !is_plain_id(recipient_id) || !is_plain_id(entry_id))
        return invalid("A share names its entry and accounts by plain ids");
    if (entry_type != "host" && entry_type != "identity" && entry_type != "ssh-key")
        return invalid("Not an entry kind that is shared");
    // Generations count from 1, so 0, the default of the struct, means that the caller didn't set
    // it.
    if (generation == 0 || !hex32(recipient_key))
        return invalid("A share needs its generation and recipient key");
    // For example
    // "entry_share_v1|owner_id:a|recipient_id:b|entry_id:e|type:host|generation:2|recipient_key:"
    // and the hash. A changed name, order or separator makes every existing seal unreadable.
    return fmt::format(
        "entry_share_v1|owner_id:{}|recipient_id:{}|entry_id:{}|type:{}|generation:{}|recipient_key:{}",
        owner_id, recipient_id, entry_id, entry_type, generation, recipient_key);
}

Result<SealedShare, CryptoError> seal_for_recipient(KeyView cek, const OwnAgreementKey& owner,
                                                    std::string_view recipient_public_key,
                                                    const ShareBinding& binding) {
    // The hash is taken from the key that is really used below and compared with the binding, so a
    // seal can't be made for one key while it names another. This happens before the private key
    // is opened.
    auto key_hash = TRY(recipient_key_hash(recipient_public_key));
    if (key_hash != binding.recipient_key)
        return invalid("The seal names another recipient key");
    const auto aad = TRY(binding.aad());
    const auto key = TRY(derive_share_key(TRY(owner.open()), recipient_public_key));
    const auto seal = TRY(wrap_with_aad(cek, key.as_array(), aad));
    return SealedShare{base64::encode(seal.sealed), base64::encode(seal.nonce), std::move(key_hash)};
}

Result<SecureBytes, CryptoError> open_from_owner(std::string_view wrapped_cek, std::string_view nonce,
                                                 const OwnAgreementKey& recipient,
                                                 std::string_view owner_public_key,
                                                 const ShareBinding& binding) {
    const auto aad = TRY(binding.aad());
    const auto private_key = TRY(recipient.open());
    // Hashes the public key that belongs to the opened private key, over its raw 32 bytes as
    // `recipient_key_hash` does. A seal made for a different key of the account thus gets its own
    // message instead of a plain decryption failure.
    if (to_hex(sha256(x25519_public_key(private_key.as_array()))) != binding.recipient_key)
        return invalid("The seal is for another key of this account");
    const auto key = TRY(derive_share_key(private_key, owner_public_key));
    const auto sealed = base64::decode(wrapped_cek);
    if (!sealed)
        return Fail(CryptoError::DecryptionFailed("Invalid seal: " + sealed.error().detail()));
    // The nonce must decode to exactly 12 bytes; shorter or longer text is refused before
    // decryption.
    const auto nonce_bytes = decode_exact<Nonce>(nonce);
    if (!nonce_bytes)
        return Fail(CryptoError::DecryptionFailed("Invalid nonce"));
    return unwrap_with_aad(*sealed, *nonce_bytes, key.as_array(), aad);
}

// Wrapping and unwrapping both take their text from here, so the binding given at unwrapping must
// equal the one used at wrapping. The prefix differs from that of a share's seal, which keeps the
// two kinds of wrap apart.
Result<std::string, CryptoError> received_wrap_aad(const ReceivedBinding& binding) {
    if (!is_plain_id(binding.owner_id) || !is_plain_id(binding.entry_id))
        return invalid("A received key names plain ids");
    if (!hex32(binding.state))
        return invalid("A received key names the state it was taken in with");
    return fmt::format("shared_cek_wrap|owner_id:{}|entry_id:{}|generation:{}|state:{}", binding.owner_id,
                       binding.entry_id, binding.generation, binding.state);
}

Result<CekWrapResult, CryptoError> wrap_received_cek(KeyView cek, KeyView dek,
                                                     const ReceivedBinding& binding) {
    return wrap_with_aad(cek, dek, TRY(received_wrap_aad(binding)));
}

Result<SecureBytes, CryptoError> unwrap_received_cek(const CekWrapResult& wrap, KeyView dek,
                                                     const ReceivedBinding& binding) {
    return unwrap_with_aad(wrap.sealed, wrap.nonce, dek, TRY(received_wrap_aad(binding)));
}

// Text that isn't a 32-byte key gives an error and is never hashed as text.
Result<std::string, CryptoError> recipient_key_hash(std::string_view public_key) {
    return to_hex(sha256(TRY(public_key_bytes(public_key))));
}

// " Foo " and "foo" both hash "velith-share-address-v1|foo". Hashes that are to be compared must
// all come from here, because of the prefix and the normalisation.
std::string address_hash(std::string_view address) {
    return to_hex(sha256(as_bytes("velith-share-address-v1|" + text::lower(text::trim(address)))));
}

// Base64 has no "|", so the separator shows clearly where the first text ends.
std::string owner_wrap_hash(std::string_view encrypted_cek, std::string_view cek_nonce) {
    return to_hex(sha256(as_bytes(fmt::format("{}|{}", encrypted_cek, cek_nonce))));
}

// The length prefixes mark where each field ends: "ab" and "c" give another hash than "a" and
// "bc", though the joined text is the same.
std::string shared_state_hash(std::string_view encrypted_payload, std::string_view payload_nonce,
                              std::string_view payload_aad) {
    return to_hex(sha256(length_prefixed({encrypted_payload, payload_nonce, payload_aad})));
}

std::string sign_share_list(const SigningKey& key, std::string_view list) {
    return base64::encode(key.sign(share_list_signed_message(list)));
}

bool verify_share_list(std::string_view public_key, std::string_view list, std::string_view signature) {
    return verify_with(public_key, share_list_signed_message(list), signature);
}

// Rebuilds the message that `sign_entry` signs. The owner's id comes from the caller and not from
// the entry, so a signature holds only for the account the caller expects. The eight values are
// matched by position and are all text, so two swapped ones would compile and fail every
// verification.
bool verify_entry_signature(std::string_view public_key, std::string_view owner_id,
                            const SignedEntryState& entry) {
    const auto message =
        build_signed_message({entry.entryId, owner_id, entry.cekVersion, entry.encryptedCek, entry.cekNonce,
                              entry.encryptedPayload, entry.payloadNonce, entry.payloadAad});
    return verify_with(public_key, message, entry.signature);
}

} // namespace velith::crypto
