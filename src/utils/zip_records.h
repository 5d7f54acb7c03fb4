#pragma once

#include "utils/bytes.h"

#include <algorithm>
#include <cstdint>
#include <string>
#include <sys/stat.h>
#include <utility>

// The records of a ZIP archive, from PKWARE's APPNOTE.TXT. All members are dated to the first day that the
// format knows, so that the same files give the same archive. `Out` takes bytes with push_back.
namespace velith::zip {

struct Member {
    std::string name; // UTF-8
    mode_t mode = 0;
    std::uint32_t crc = 0;
    std::uint32_t packed_size = 0;
    std::uint32_t size = 0;
    std::uint64_t offset = 0; // of its header
};

inline constexpr std::uint16_t most_16 = 0xffff;
inline constexpr std::uint32_t most_32 = 0xffff'ffff;
inline constexpr std::uint16_t version = 20;
inline constexpr std::uint16_t version_with_large_offsets = 45;

template <class Out, class... Numbers>
void put(Out& out, Numbers... numbers) {
    const auto put_one = [&](auto number) {
        for (std::size_t i = 0; i < sizeof number; ++i)
            out.push_back(static_cast<std::uint8_t>(number >> 8 * i));
    };
    (put_one(numbers), ...);
}

template <class Out>
void put_description(Out& out, const Member& member, std::uint16_t extra_size) {
    constexpr std::uint16_t stored = 0, deflated = 8, midnight = 0, first_day = 0x21; // of 1980
    const bool is_ascii = std::ranges::all_of(as_bytes(member.name), [](auto byte) { return byte < 0x80; });
    put(out, extra_size ? version_with_large_offsets : version, std::uint16_t(is_ascii ? 0 : 1 << 11),
        S_ISDIR(member.mode) ? stored : deflated, midnight, first_day, member.crc, member.packed_size,
        member.size, static_cast<std::uint16_t>(member.name.size()), extra_size);
}

template <class Out>
void put_name(Out& out, const Member& member) {
    for (const char byte : member.name)
        out.push_back(static_cast<std::uint8_t>(byte));
}

// What stands before the member's bytes.
template <class Out>
void put_header(Out& out, const Member& member) {
    put(out, std::uint32_t{0x04034b50});
    put_description(out, member, 0);
    put_name(out, member);
}

// The directory has one of these for each member.
template <class Out>
void put_entry(Out& out, const Member& member) {
    constexpr std::uint16_t made_on_unix = 3 << 8 | version;
    const bool is_far = member.offset >= most_32;
    put(out, std::uint32_t{0x02014b50}, made_on_unix);
    put_description(out, member, is_far ? 12 : 0);
    put(out, std::uint16_t{0}, std::uint16_t{0}, std::uint16_t{0}, std::uint32_t{member.mode} << 16,
        is_far ? most_32 : static_cast<std::uint32_t>(member.offset));
    put_name(out, member);
    if (is_far)
        put(out, std::uint16_t{1}, std::uint16_t{8}, member.offset);
}

// What stands behind the directory, and ends the archive.
template <class Out>
void put_end(Out& out, std::uint64_t count, std::uint64_t directory_at, std::uint64_t directory_size) {
    if (count >= most_16 || directory_at >= most_32 || directory_size >= most_32)
        put(out, std::uint32_t{0x06064b50}, std::uint64_t{44}, version_with_large_offsets,
            version_with_large_offsets, std::uint32_t{0}, std::uint32_t{0}, count, count, directory_size,
            directory_at, std::uint32_t{0x07064b50}, std::uint32_t{0}, directory_at + directory_size,
            std::uint32_t{1});
    const auto short_count = static_cast<std::uint16_t>(std::min<std::uint64_t>(count, most_16));
    put(out, std::uint32_t{0x06054b50}, std::uint16_t{0}, std::uint16_t{0}, short_count, short_count,
        static_cast<std::uint32_t>(std::min<std::uint64_t>(directory_size, most_32)),
        static_cast<std::uint32_t>(std::min<std::uint64_t>(directory_at, most_32)), std::uint16_t{0});
}

} // namespace velith::zip
