#pragma once

#include "utils/bytes.h"
#include "utils/result.h"

// Reads CBOR (RFC 8949), as far as COSE keys need it: their maps have numbers as keys.
namespace velith::fido2::cbor {

struct Value {
    enum class Kind : std::uint8_t { integer, bytes, text, array, map, tagged, simple };

    Kind kind = Kind::simple;
    __int128 integer = 0;     // of a simple value or a float: its bits
    Bytes bytes;              // the content of a byte string or a text
    std::vector<Value> items; // of a map: key, value, key, value
};

struct Decoded {
    Value value;
    std::size_t size; // of the value's own bytes; what follows them isn't read
};

Result<Decoded, std::string> decode(ByteView bytes);

} // namespace velith::fido2::cbor
