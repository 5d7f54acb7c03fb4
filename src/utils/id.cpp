/*
 * Sets the fixed bits of a UUID in 16 random bytes and writes them as hex with hyphens.
 */
#include "utils/id.h"

#include "utils/bytes.h"
#include "utils/random.h"

namespace velith::id {

std::string generate() {
    auto bytes = random::os_random<16>();
    bytes[6] = (bytes[6] & 0x0f) | 0x40; // version 4
    bytes[8] = (bytes[8] & 0x3f) | 0x80; // the variant of RFC 9562
    auto text = to_hex(bytes);
    // From back to front, so that no insertion shifts a later place.
    for (const std::size_t place : {20, 16, 12, 8})
        text.insert(place, 1, '-');
    return text;
}

std::string or_generate(std::optional<std::string> id) {
    return id ? std::move(*id) : generate();
}

} // namespace velith::id
