#include "utils/id.h"

#include "utils/random.h"

namespace velith::id {

std::string generate() {
    auto bytes = random::os_random<16>();
    bytes[6] = (bytes[6] & 0x0f) | 0x40; // version 4
    bytes[8] = (bytes[8] & 0x3f) | 0x80; // the variant of RFC 9562
    std::string text;
    text.reserve(36);
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        if (i == 4 || i == 6 || i == 8 || i == 10)
            text += '-';
        text += "0123456789abcdef"[bytes[i] >> 4];
        text += "0123456789abcdef"[bytes[i] & 15];
    }
    return text;
}

std::string or_generate(std::optional<std::string> id) {
    return id ? std::move(*id) : generate();
}

} // namespace velith::id
