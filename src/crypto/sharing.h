#pragma once

#include "crypto/key_hierarchy.h"
#include "crypto/peer_key.h"

// How the owner of an entry hands its content key to one other account, and how that account keeps it. Keys,
// seals and signatures are Base64; hashes are SHA-256 in 64 lower-case hexadecimal digits.
namespace velith::crypto {

// What a share's seal is bound to: it opens only when all of these are right.
struct ShareBinding {
    std::string_view owner_id;
    std::string_view recipient_id;
    std::string_view entry_id;
    std::string_view entry_type;    // "host", "identity" or "ssh-key"
    std::string_view recipient_key; // recipient_key_hash() of their public key
    std::uint32_t generation = 0;   // of the entry's content key, from 1

    Result<std::string, CryptoError> aad() const;
};

struct SealedShare {
    std::string wrappedCek;
    std::string wrappedCekNonce;
    std::string recipientKeyHash;
};
BOOST_DESCRIBE_STRUCT(SealedShare, (), (wrappedCek, wrappedCekNonce, recipientKeyHash))

Result<SealedShare, CryptoError> seal_for_recipient(KeyView cek, const OwnAgreementKey& owner,
                                                    std::string_view recipient_public_key,
                                                    const ShareBinding& binding);
Result<SecureBytes, CryptoError> open_from_owner(std::string_view wrapped_cek, std::string_view nonce,
                                                 const OwnAgreementKey& recipient,
                                                 std::string_view owner_public_key,
                                                 const ShareBinding& binding);

// A received content key under the recipient's data key. It opens only for the very payload whose signature
// was checked when the key came, so nothing has to be verified again at each start.
struct ReceivedBinding {
    std::string_view owner_id;
    std::string_view entry_id;
    std::uint32_t generation = 0;
    std::string_view state; // the entry's shared_state_hash
};

Result<std::string, CryptoError> received_wrap_aad(const ReceivedBinding& binding);
Result<CekWrapResult, CryptoError> wrap_received_cek(KeyView cek, KeyView dek,
                                                     const ReceivedBinding& binding);
Result<SecureBytes, CryptoError> unwrap_received_cek(const CekWrapResult& wrap, KeyView dek,
                                                     const ReceivedBinding& binding);

// The hash of the key's 32 bytes, not of their Base64 text.
Result<std::string, CryptoError> recipient_key_hash(std::string_view public_key);
// Ignores the address's case and the white space around it.
std::string address_hash(std::string_view address);
std::string owner_wrap_hash(std::string_view encrypted_cek, std::string_view cek_nonce);
std::string shared_state_hash(std::string_view encrypted_payload, std::string_view payload_nonce,
                              std::string_view payload_aad);

// The JSON text of a share list is signed as it is, with its spaces and the order of its members.
std::string sign_share_list(const SigningKey& key, std::string_view list);
bool verify_share_list(std::string_view public_key, std::string_view list, std::string_view signature);

// An entry as its owner stored and signed it.
struct SignedEntryState {
    std::string entryId;
    std::string cekVersion;
    std::string encryptedCek;
    std::string cekNonce;
    std::string encryptedPayload;
    std::string payloadNonce;
    std::string payloadAad;
    std::string signature;
};
BOOST_DESCRIBE_STRUCT(SignedEntryState, (),
                      (entryId, cekVersion, encryptedCek, cekNonce, encryptedPayload, payloadNonce,
                       payloadAad, signature))

bool verify_entry_signature(std::string_view public_key, std::string_view owner_id,
                            const SignedEntryState& entry);

} // namespace velith::crypto
