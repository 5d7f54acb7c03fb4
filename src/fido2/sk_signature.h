#pragma once

#include "fido2/error.h"
#include "utils/bytes.h"
#include "utils/result.h"

namespace velith::fido2 {

// An assertion as the signature blob of OpenSSH's PROTOCOL.u2f. `key_type` is sk_ecdsa or sk_ed25519.
Result<Bytes, Fido2Error> encode_sk_signature(std::string_view key_type, ByteView signature,
                                              std::uint8_t flags, std::uint32_t counter);

} // namespace velith::fido2
