/*
 * Derives an account's keys from two secrets: the signing key from the seed, and the X25519 pair
 * from the dek. The signing key then signs the list that names the X25519 key, and sign_in hands
 * the dek and the sealed seed to a key manager.
 */
#pragma once

#include "crypto/agreement.h"
#include "crypto/decode_exact.h"
#include "crypto/primitives.h"
#include "crypto/signed_key_list.h"
#include "key_manager/key_manager.h"

namespace velith::support {

// An account with all of its keys. Another one with the same id has false keys for it.
struct Person {
    // The same seed gives the same signing key, but the dek is still random, so the X25519 key
    // differs.
    explicit Person(std::string id, crypto::SecureBytes seed = crypto::random_key())
        : id(std::move(id)), seed(std::move(seed)) {}

    crypto::SignedKeyList list_at(std::int64_t created_at) const {
        const auto agreement = crypto::decode_exact<crypto::PublicKey>(x25519.public_key).value();
        return crypto::sign_signed_key_list(signing, id, agreement, created_at).value();
    }

    void sign_in(key_manager::KeyManagerState& account) const {
        const crypto::Nonce nonce{};
        const auto sealed =
            crypto::chacha20poly1305_encrypt(seed, dek.as_array(), nonce, "ed25519_signing_key");
        account.lock()->set_session(dek, id, 1, {{base64::encode(sealed.value()), base64::encode(nonce)}});
    }

    // Each member is initialised from those above it, and list needs id, signing and x25519, so
    // the order must stay.
    std::string id;
    crypto::SecureBytes seed;
    crypto::SecureBytes dek = crypto::random_key();
    crypto::SigningKey signing{seed.as_array()};
    std::string signing_key = base64::encode(signing.public_key());
    crypto::X25519KeyPair x25519 = crypto::generate_x25519_keypair(dek.as_array()).value();
    crypto::SignedKeyList list = list_at(1'700'000'000);
};

} // namespace velith::support
