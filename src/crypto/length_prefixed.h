#pragma once

#include "utils/bytes.h"

#include <initializer_list>

// How several texts become one message to sign or to hash: each follows its length, which is eight bytes with
// the lowest first. So no byte can move from one text to the next.
namespace velith::crypto {

inline void append_length_prefixed(Bytes& message, std::initializer_list<std::string_view> fields) {
    for (const auto field : fields) {
        append_little_endian(message, std::uint64_t{field.size()});
        message.insert(message.end(), field.begin(), field.end());
    }
}

inline Bytes length_prefixed(std::initializer_list<std::string_view> fields) {
    Bytes message;
    append_length_prefixed(message, fields);
    return message;
}

} // namespace velith::crypto
