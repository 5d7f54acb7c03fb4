/*
 * Derives a signing key from the device seed for one server and account, signs the server's
 * challenge with it and returns the public key and signature as Base64.
 */
#include "crypto/device_identity.h"

#include "crypto/ed25519.h"
#include "crypto/primitives.h"
#include "utils/base64.h"

#include <fmt/core.h>

namespace velith::crypto {

namespace {

// The bar separates the parts of the derivation text. If it were allowed, "a|b" with "c" and "a"
// with "b|c" would share a key.
bool is_plain(std::string_view text) {
    return !text.empty() && text.find('|') == text.npos;
}

} // namespace

Result<DeviceAttestation, std::string> attest(KeyView device_seed, std::string_view server,
                                              std::string_view account, std::string_view challenge) {
    if (challenge.empty() || challenge.size() > 200)
        return Fail(std::string("Not a device challenge"));
    if (!is_plain(server) || !is_plain(account))
        return Fail(std::string("A device key needs a plain server and account"));
    const auto root = hkdf_extract(as_bytes("com.velith.device-identity.v1"), device_seed);
    const SigningKey key(hkdf_expand(root, fmt::format("device-identity|{}|{}", server, account)).as_array());
    // The prefix keeps this signature from counting as one over the bare challenge.
    const auto message = std::string("velith-device-attest/v1\n").append(challenge);
    return DeviceAttestation{base64::encode(key.public_key()), base64::encode(key.sign(as_bytes(message)))};
}

} // namespace velith::crypto
