#include "fingerprints/lookup_hash.h"

#include "crypto/primitives.h"
#include "hosts/known_hosts/endpoint.h"

namespace velith::fingerprints {

std::string lookup_hash(const crypto::SecureBytes& key, std::string_view hostname, std::uint16_t port) {
    const auto lookup_key = crypto::hkdf_sha256(key, "velith-fingerprint-lookup-v1");
    return to_hex(crypto::hmac_sha256(lookup_key, as_bytes(ssh::known_hosts::endpoint(hostname, port))));
}

} // namespace velith::fingerprints
