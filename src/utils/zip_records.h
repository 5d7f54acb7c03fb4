#pragma once

#include "utils/bytes.h"

#include <algorithm>
#include <cstdint>
#include <ctime>
#include <optional>
#include <string>
#include <sys/stat.h>
#include <utility>

// The records of a ZIP archive, from PKWARE's APPNOTE.TXT. `Out` takes bytes with push_back.
namespace velith::zip {

struct Member {
    std::string name; // UTF-8
    mode_t mode = 0;
    std::uint32_t crc = 0;
    std::uint32_t packed_size = 0;
    std::uint32_t size = 0;
    std::uint64_t offset = 0; // of its header
    // In seconds. A member without it is dated to the first day that the format knows.
    std::optional<std::int64_t> modified = {};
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

struct Date {
    std::uint16_t time = 0;
    std::uint16_t day = 0x21; // the first of 1980
};

// The format's own date is in local time, and has only every other second.
inline Date date_of(const Member& member) {
    const std::time_t modified = member.modified.value_or(0);
    std::tm local{};
    if (!member.modified || !::localtime_r(&modified, &local) || local.tm_year < 80 || local.tm_year > 207)
        return {};
    return {
        static_cast<std::uint16_t>(local.tm_hour << 11 | local.tm_min << 5 | std::min(local.tm_sec, 59) / 2),
        static_cast<std::uint16_t>((local.tm_year - 80) << 9 | (local.tm_mon + 1) << 5 | local.tm_mday)};
}

inline bool is_ascii(const Member& member) {
    return std::ranges::all_of(as_bytes(member.name), [](auto byte) { return byte < 0x80; });
}

// Info-ZIP's extra field with the exact time, for unpacking in another time zone.
inline constexpr std::uint16_t time_field = 0x5455;

// In the locale "C", unzip would unpack "é" as "#U00e9" from a member that has any extra field.
inline bool has_time_field(const Member& member) {
    return member.modified && std::in_range<std::int32_t>(*member.modified) && is_ascii(member);
}

template <class Out>
void put_time_field(Out& out, const Member& member) {
    if (has_time_field(member))
        put(out, time_field, std::uint16_t{5}, std::uint8_t{1}, static_cast<std::uint32_t>(*member.modified));
}

template <class Out>
void put_description(Out& out, const Member& member, bool is_far) {
    constexpr std::uint16_t stored = 0, deflated = 8;
    const auto [time, day] = date_of(member);
    const auto extra_size = static_cast<std::uint16_t>((is_far ? 12 : 0) + (has_time_field(member) ? 9 : 0));
    put(out, is_far ? version_with_large_offsets : version, std::uint16_t(is_ascii(member) ? 0 : 1 << 11),
        S_ISDIR(member.mode) ? stored : deflated, time, day, member.crc, member.packed_size, member.size,
        static_cast<std::uint16_t>(member.name.size()), extra_size);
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
    put_description(out, member, false);
    put_name(out, member);
    put_time_field(out, member);
}

// The directory has one of these for each member.
template <class Out>
void put_entry(Out& out, const Member& member) {
    constexpr std::uint16_t made_on_unix = 3 << 8 | version;
    const bool is_far = member.offset >= most_32;
    put(out, std::uint32_t{0x02014b50}, made_on_unix);
    put_description(out, member, is_far);
    put(out, std::uint16_t{0}, std::uint16_t{0}, std::uint16_t{0}, std::uint32_t{member.mode} << 16,
        is_far ? most_32 : static_cast<std::uint32_t>(member.offset));
    put_name(out, member);
    if (is_far)
        put(out, std::uint16_t{1}, std::uint16_t{8}, member.offset);
    put_time_field(out, member);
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
