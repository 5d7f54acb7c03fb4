/*
 * Lists the members of a zip archive and unpacks them one at a time. open() reads the directory
 * near the file's end into members_, and unpack() follows a member's offset to its data and hands
 * the bytes on in pieces, with a checksum kept along the way. Both read through bytes_at(), which
 * checks the range against the file's length and gives a view into a single cached block. Such a
 * view holds only until a later call loads another block, so numbers are copied out of a record
 * before the next one is asked for.
 */
#include "local_fs/zip_archive.h"

#include "utils/bytes.h"
#include "utils/text.h"
#include "utils/zip_records.h"

#include <algorithm>
#include <bzlib.h>
#include <ctime>
#include <fcntl.h>
#include <memory>
#include <new>
#include <sys/stat.h>
#include <zlib.h>

// The records are those of PKWARE's APPNOTE.TXT, sections 4.3.7 to 4.3.16.
namespace velith::local_fs {

namespace {

constexpr std::size_t header_size = 30, entry_size = 46, end_size = 22, locator_size = 20, end_64_size = 56;
// The least that is read from the file at once, unless it ends sooner, and the most that a taker
// gets in one call.
constexpr std::uint64_t piece = 64 * 1024;

// The lowest byte comes first, whatever the order of this machine: the bytes 34 12 give 0x1234.
// The cast keeps a byte from 0x80 up from being extended with its sign. The caller makes sure that
// the record is long enough.
template <class Number>
Number number_at(std::string_view record, std::size_t at) {
    std::uint64_t number = 0;
    for (std::size_t i = sizeof(Number); i > 0; --i)
        number = number << 8 | static_cast<std::uint8_t>(record[at + i - 1]);
    return static_cast<Number>(number);
}

constexpr auto u16 = number_at<std::uint16_t>;
constexpr auto u32 = number_at<std::uint32_t>;
constexpr auto u64 = number_at<std::uint64_t>;

IoError damaged() {
    return IoError::other("Zip archive inconsistent");
}

// Empty when the entry has no such field.
std::string_view extra_field(std::string_view fields, std::uint16_t id) {
    // Each field is an id and a length of two bytes each, then the data. A length that goes beyond
    // the rest ends the search as if the field weren't there.
    while (fields.size() >= 4 && u16(fields, 2) <= fields.size() - 4) {
        const auto field = fields.substr(4, u16(fields, 2));
        if (u16(fields, 0) == id)
            return field;
        fields.remove_prefix(4 + field.size());
    }
    return {};
}

// Info-ZIP's extra field with the name in UTF-8, behind a version and the checksum of the name that it stands
// for.
constexpr std::uint16_t unicode_name_field = 0x7075;

// A name that isn't UTF-8 is in code page 437, that of DOS.
std::string name_of(std::string_view written, std::string_view fields) {
    constexpr std::u32string_view upper_half =
        U"ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀"
        U"αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00a0";
    static_assert(upper_half.size() == 128);
    const auto field = extra_field(fields, unicode_name_field);
    // If the checksum doesn't fit, the entry was renamed by a program that left the old field in
    // place, and the field's name is out of date.
    if (field.size() > 5 && u32(field, 1) == crc32_z(0, as_bytes(written).data(), written.size()))
        written = field.substr(5);
    std::string name;
    if (text::is_utf8(written))
        name = written;
    else
        for (const std::uint8_t byte : as_bytes(written))
            text::append(name, byte < 128 ? byte : upper_half[byte - 128]);
    std::ranges::replace(name, '\0', ' ');
    return name;
}

std::optional<mode_t> mode_of(std::uint8_t system, std::uint32_t attributes) {
    constexpr std::uint8_t dos = 0;
    if (attributes == 0)
        return std::nullopt;
    if (system != dos)
        return attributes >> 16 ? std::optional<mode_t>(attributes >> 16) : std::nullopt;
    const mode_t mode = attributes & 0x10 ? 040775 : 0100664;
    // Attributes 0x11, a read-only folder, give 040775 without 0222, which is 040555.
    return attributes & 0x01 ? mode & ~mode_t{0222} : mode;
}

std::optional<std::int64_t> date_of(std::uint16_t time, std::uint16_t day, std::string_view fields) {
    const auto field = extra_field(fields, zip::time_field);
    if (field.size() >= 5 && (field[0] & 1))
        return static_cast<std::int32_t>(u32(field, 1));
    // DOS packs a local time into 16 bits, in steps of two seconds: 0x6D2F is 13:41:30, from 13,
    // 41 and 15 * 2. The day 0x5865 is 5 March 2024, from 44 years after 1980, month 3 and day 5.
    // With -1, mktime finds out itself whether summer time applied.
    std::tm local{.tm_sec = (time & 31) * 2,
                  .tm_min = time >> 5 & 63,
                  .tm_hour = time >> 11,
                  .tm_mday = day & 31,
                  .tm_mon = (day >> 5 & 15) - 1,
                  .tm_year = (day >> 9) + 80,
                  .tm_isdst = -1};
    constexpr std::int64_t second_day = 3653 * 86'400; // of 1980, which is 1 January for all without a date
    const std::int64_t date = ::mktime(&local);
    // Day 3653 after 1970 is 2 January 1980 in UTC, which leaves room for time zones where 1
    // January begins later. A day of 0, which mktime takes for 30 November 1979, and its error
    // value of -1 fall below the limit too.
    return date > second_day ? std::optional(date) : std::nullopt;
}

Result<ZipMember, IoError> member_of(std::string_view entry, std::string_view name, std::string_view fields) {
    ZipMember member{.name = name_of(name, fields),
                     .size = u32(entry, 24),
                     .packed_size = u32(entry, 20),
                     .offset = u32(entry, 42),
                     .crc = u32(entry, 16),
                     .method = u16(entry, 10),
                     .is_encrypted = (u16(entry, 8) & 1) != 0,
                     .mode = mode_of(static_cast<std::uint8_t>(entry[5]), u32(entry, 38)),
                     .modified = date_of(u16(entry, 12), u16(entry, 14), fields)};
    auto large = extra_field(fields, 1); // ZIP64's, for the numbers that need more than 32 bits
    // The field holds just the numbers that didn't fit, in this order. If the size and the offset
    // are missing but the packed size is there, the first 8 bytes are the size and the next 8 the
    // offset.
    for (auto* number : {&member.size, &member.packed_size, &member.offset}) {
        if (*number != zip::most_32)
            continue;
        if (large.size() < 8)
            return Fail(damaged());
        *number = u64(large, 0);
        large.remove_prefix(8);
    }
    return member;
}

} // namespace

Result<ZipArchive, AppError> ZipArchive::open(const std::filesystem::path& path) {
    ZipArchive archive;
    archive.file_ = Descriptor(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat status;
    if (!archive.file_ || ::fstat(archive.file_.get(), &status) < 0)
        return Fail(IoError::last());
    archive.size_ = static_cast<std::uint64_t>(status.st_size);
    TRY(archive.read_members());
    return archive;
}

Result<std::string_view, IoError> ZipArchive::bytes_at(std::uint64_t at, std::uint64_t size) {
    // Compared by subtraction, since at + size could overflow with numbers from a damaged archive.
    if (at > size_ || size > size_ - at)
        return Fail(damaged());
    if (at < block_at_ || at + size > block_at_ + block_.size()) {
        // Reads ahead, so that the small directory entries don't need a read each: 46 bytes at
        // 1000 in a large file load everything up to 66,536.
        block_.resize(std::min(std::max(size, piece), size_ - at));
        const auto got = ::pread(file_.get(), block_.data(), block_.size(), static_cast<off_t>(at));
        block_.resize(static_cast<std::size_t>(std::max<ssize_t>(got, 0)));
        // Set before any error is returned, or the block would later pass for bytes from its
        // former place.
        block_at_ = at;
        if (got < 0)
            return Fail(IoError::last());
        if (block_.size() < size)
            return Fail(damaged());
    }
    return std::string_view(block_).substr(at - block_at_, size);
}

Result<void, AppError> ZipArchive::read_members() {
    const auto tail_size = std::min<std::uint64_t>(size_, locator_size + end_size + zip::most_16);
    const auto tail = TRY(bytes_at(size_ - tail_size, tail_size));
    // A comment may follow the record, so the search goes backwards, from the last place where a
    // whole record fits.
    const auto end = tail.size() < end_size ? tail.npos : tail.rfind("PK\5\6", tail.size() - end_size);
    if (end == tail.npos)
        return Fail(IoError::other("Not a zip archive"));
    if (const auto disk = u16(tail, end + 4); disk != 0 && disk != zip::most_16)
        return Fail(IoError::other("Multi-disk zip archives not supported"));
    // These are copied now because the bytes_at() below may load another block, and tail is no
    // longer valid then.
    std::uint64_t count = u16(tail, end + 10), size = u32(tail, end + 12), at = u32(tail, end + 16);
    if (end >= locator_size && tail.substr(end - locator_size).starts_with("PK\6\7")) {
        const auto end_64 = TRY(bytes_at(u64(tail, end - locator_size + 8), end_64_size));
        if (!end_64.starts_with("PK\6\6"))
            return Fail(damaged());
        count = u64(end_64, 32), size = u64(end_64, 40), at = u64(end_64, 48);
    }
    if (at > size_ || size > size_ - at)
        return Fail(damaged());
    for (const auto directory_end = at + size; at < directory_end;) {
        const auto entry = TRY(bytes_at(at, entry_size));
        const std::size_t name_size = u16(entry, 28), fields_size = u16(entry, 30),
                          comment_size = u16(entry, 32);
        // The fixed part gives the lengths, and only then can the whole entry be asked for. This
        // call may move the block, so entry isn't used after it.
        const auto whole = TRY(bytes_at(at, entry_size + name_size + fields_size + comment_size));
        if (!whole.starts_with("PK\1\2"))
            return Fail(damaged());
        members_.push_back(TRY(member_of(whole, whole.substr(entry_size, name_size),
                                         whole.substr(entry_size + name_size, fields_size))));
        at += whole.size();
    }
    // Some programs write only the lowest bits of a large number.
    if (static_cast<std::uint16_t>(members_.size()) != static_cast<std::uint16_t>(count))
        return Fail(damaged());
    return {};
}

Result<void, AppError> ZipArchive::unpack(const ZipMember& member, const Take& take) {
    if (member.is_encrypted)
        return Fail(IoError::other("No password provided"));
    const auto header = TRY(bytes_at(member.offset, header_size));
    if (!header.starts_with("PK\3\4"))
        return Fail(damaged());
    // The local header has its own lengths for the name and the extra fields, which can differ
    // from those in the directory.
    auto at = member.offset + header_size + u16(header, 26) + u16(header, 28);
    auto left = member.packed_size;
    std::uint32_t crc = 0;
    const auto next_packed = [&]() -> Result<std::string_view, AppError> {
        const auto packed = TRY(bytes_at(at, std::min(left, piece)));
        at += packed.size();
        left -= packed.size();
        return packed;
    };
    // The taker gets the bytes before the checksum is known, so after a "CRC error" it already has
    // them all. It must not read from this archive itself, since a stream's input still lies in
    // the cached block.
    const auto hand_on = [&](std::string_view bytes) {
        crc = static_cast<std::uint32_t>(crc32_z(crc, as_bytes(bytes).data(), bytes.size()));
        return take(bytes);
    };
    // The streams of zlib and libbz2 have the same members. Gives false once nothing more is taken.
    const auto unpack_with = [&](auto& stream, auto step, int end) -> Result<bool, AppError> {
        const auto out = std::make_unique_for_overwrite<char[]>(piece);
        for (int state = 0; state != end;) {
            if (stream.avail_in == 0) {
                const auto packed = TRY(next_packed());
                stream.next_in = reinterpret_cast<decltype(stream.next_in)>(const_cast<char*>(packed.data()));
                stream.avail_in = static_cast<unsigned>(packed.size());
            }
            const bool is_at_end = stream.avail_in == 0;
            stream.next_out = reinterpret_cast<decltype(stream.next_out)>(out.get());
            stream.avail_out = piece;
            state = step(&stream);
            const std::size_t made = piece - stream.avail_out;
            // Without new input, a step may still give bytes that the stream held back. If it
            // gives none and hasn't reached its end, the packed data was cut short. Error codes of
            // both libraries are negative.
            if (state < 0 || (is_at_end && made == 0 && state != end))
                return Fail(damaged());
            if (made > 0 && !TRY(hand_on({out.get(), made})))
                return false;
        }
        return true;
    };
    // Gives false if the taker wanted no more. The checksum then covers only a part and isn't
    // compared.
    const auto unpack_all = [&]() -> Result<bool, AppError> {
        constexpr std::uint16_t stored = 0, deflated = 8, bzipped = 12;
        switch (member.method) {
        case stored:
            while (left > 0)
                if (!TRY(hand_on(TRY(next_packed()))))
                    return false;
            return true;
        case deflated: {
            z_stream stream{};
            // Negative bits mean bare deflate data without zlib's header and checksum, as zip
            // archives hold it.
            if (inflateInit2(&stream, -MAX_WBITS) != Z_OK)
                throw std::bad_alloc();
            const std::unique_ptr<z_stream, decltype([](auto* open) { ::inflateEnd(open); })> closer(&stream);
            return unpack_with(stream, [](auto* open) { return ::inflate(open, Z_NO_FLUSH); }, Z_STREAM_END);
        }
        case bzipped: {
            bz_stream stream{};
            if (::BZ2_bzDecompressInit(&stream, 0, 0) != BZ_OK)
                throw std::bad_alloc();
            const std::unique_ptr<bz_stream, decltype([](auto* open) { ::BZ2_bzDecompressEnd(open); })>
                closer(&stream);
            return unpack_with(stream, ::BZ2_bzDecompress, BZ_STREAM_END);
        }
        default: return Fail(IoError::other("Compression method not supported"));
        }
    };
    // Not the size: some programs write only the lowest bits of a large one.
    if (TRY(unpack_all()) && crc != member.crc)
        return Fail(IoError::other("CRC error"));
    return {};
}

} // namespace velith::local_fs
