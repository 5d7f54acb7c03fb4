#pragma once

#include "utils/bytes.h"

#include <algorithm>
#include <cstdint>
#include <string_view>

// SSH's data types (RFC 4251, section 5): big-endian numbers, and strings and mpints with their length before
// them.
namespace velith::ssh::wire {

// Never reads past the end. After the first value that is cut off everything is empty or 0, and failed() is
// true.
class Reader {
  public:
    explicit Reader(ByteView bytes) : rest_(bytes) {}

    ByteView bytes(std::size_t size) {
        if (failed_ || size > rest_.size()) {
            failed_ = true;
            return {};
        }
        const auto taken = rest_.first(size);
        rest_ = rest_.subspan(size);
        return taken;
    }

    template <class Number>
    Number number() {
        Number value = 0;
        for (const std::uint8_t byte : bytes(sizeof(Number)))
            value = static_cast<Number>(value << 8 | byte);
        return value;
    }

    ByteView string() { return bytes(number<std::uint32_t>()); }

    std::string_view text() { return as_text(string()); }

    ByteView rest() const { return rest_; }

    bool failed() const { return failed_; }

    bool at_end() const { return !failed_ && rest_.empty(); }

  private:
    ByteView rest_;
    bool failed_ = false;
};

// Appends to `out`, which is Bytes, or SecureBytes for secrets.
template <class Out>
void put(Out& out, ByteView bytes) {
    const auto size = out.size();
    out.resize(size + bytes.size());
    std::ranges::copy(bytes, out.begin() + size);
}

template <class Number, class Out>
void put_number(Out& out, Number value) {
    append_big_endian(out, value);
}

template <class Out>
void put_string(Out& out, ByteView bytes) {
    put_number<std::uint32_t>(out, bytes.size());
    put(out, bytes);
}

template <class Out>
void put_string(Out& out, std::string_view text) {
    put_string(out, as_bytes(text));
}

// A whole number that isn't negative, from its bytes, the highest first.
template <class Out>
void put_integer(Out& out, ByteView magnitude) {
    while (!magnitude.empty() && magnitude[0] == 0)
        magnitude = magnitude.subspan(1);
    const bool looks_negative = !magnitude.empty() && magnitude[0] >= 0x80;
    put_number<std::uint32_t>(out, magnitude.size() + looks_negative);
    if (looks_negative)
        out.push_back(0);
    put(out, magnitude);
}

} // namespace velith::ssh::wire
