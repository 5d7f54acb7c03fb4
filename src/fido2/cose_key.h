#pragma once

#include "fido2/cbor.h"
#include "fido2/error.h"

#include <map>

// Public keys as security keys give them: COSE (RFC 9052 and 9053).
namespace velith::fido2 {

using CoseMap = std::map<__int128, cbor::Value>;

// The entries of a key by their labels. Fails unless the key is of this type (`kty`) and curve (`crv`).
Result<CoseMap, Fido2Error> cose_map(ByteView key, int kty, int crv, std::string_view curve_name);

Result<Bytes, Fido2Error> extract_cose_bytes(const CoseMap& map, int label, std::string_view field_name);

} // namespace velith::fido2
