#pragma once

#include "crypto/types.h"

// Ed25519 of RFC 8032.
namespace velith::crypto {

using PublicKey = std::array<std::uint8_t, 32>;
using Signature = std::array<std::uint8_t, 64>;

// An Ed25519 key. Signatures are deterministic, as RFC 8032 has it.
class SigningKey {
  public:
    explicit SigningKey(KeyView seed);

    const PublicKey& public_key() const { return public_key_; }

    Signature sign(ByteView message) const;

  private:
    PublicKey public_key_;
    SecureBytes secret_;
};

// Whether the bytes encode a point of the curve; about half of all 32-byte values don't.
bool is_valid_public_key(const PublicKey& key);

// The strict form: keys and signatures with points of small order, which fit any message, are refused.
bool verify_signature(const PublicKey& key, ByteView message, const Signature& signature);

} // namespace velith::crypto
