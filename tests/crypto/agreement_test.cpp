/*
 * Checks X25519 key agreement against published keys, then with public keys that must be refused.
 * Keys are written in hex and turned into SecureBytes by key().
 */
#include "crypto/agreement.h"
#include "support/bytes.h"

#include <gtest/gtest.h>

namespace velith::crypto {
namespace {

SecureBytes key(std::string_view hex) {
    return SecureBytes(test::from_hex(hex));
}

// RFC 7748, section 6.1.
TEST(Agreement, GivesBothSidesTheSameSecret) {
    const auto alice = key("77076d0a7318a57d3c16c17251b26645df4c2f87ebc0992ab177fba51db92c2a");
    const auto bob = key("5dab087e624a8a4b79e17f8b83800ee66f3bb1292618b6fd1c2f8b27ff88e0eb");
    const auto shared = key("4a5d9d5ba4ce2de1728e3bf480350f25e07e21c947d19e3376f09b3c1e161742");
    // Each side joins its own private key with the other's public key, and both orders must give
    // the published secret.
    EXPECT_EQ(x25519_shared_secret(alice.as_array(), x25519_public_key(bob.as_array())), shared);
    EXPECT_EQ(x25519_shared_secret(bob.as_array(), x25519_public_key(alice.as_array())), shared);
}

TEST(Agreement, RefusesPublicKeysOfSmallOrder) {
    // Multiplying such a point by an X25519 private key gives zero whatever that key is, so the
    // result would be no secret at all. The private key here is 32 bytes of 7, an ordinary one.
    for (const auto* point : {"0000000000000000000000000000000000000000000000000000000000000000",
                              "0100000000000000000000000000000000000000000000000000000000000000",
                              "e0eb7a7c3b41b8ae1656e3faf19fc46ada098deb9c32b1fd866205165f49b800"})
        EXPECT_FALSE(x25519_shared_secret(SecureBytes(Bytes(32, 7)).as_array(), key(point).as_array()))
            << point;
}

} // namespace
} // namespace velith::crypto
