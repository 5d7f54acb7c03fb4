#include "utils/zip.h"

#include <algorithm>
#include <new>
#include <sys/stat.h>
#include <utility>
#include <zlib.h>

namespace velith {

namespace {

using SecretBytes = SecretArray<std::uint8_t>;

template <class... Numbers>
void put(SecretBytes& out, Numbers... numbers) {
    const auto put_one = [&](auto number) {
        for (std::size_t i = 0; i < sizeof number; ++i)
            out.push_back(static_cast<std::uint8_t>(number >> 8 * i));
    };
    (put_one(numbers), ...);
}

// The compressor keeps the text in its window, and frees that without a size.
constexpr std::size_t header = alignof(std::max_align_t);

void* allocate(void*, unsigned count, unsigned size) {
    const std::size_t whole = header + std::size_t{count} * size;
    auto* memory = static_cast<std::size_t*>(allocate_secret(whole));
    *memory = whole;
    return reinterpret_cast<std::uint8_t*>(memory) + header;
}

void release(void*, void* memory) {
    auto* start = static_cast<std::uint8_t*>(memory) - header;
    free_secret(start, *reinterpret_cast<std::size_t*>(start));
}

SecretBytes compress(ByteView content) {
    z_stream stream{};
    stream.zalloc = allocate;
    stream.zfree = release;
    if (deflateInit2(&stream, 6, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY) != Z_OK)
        throw std::bad_alloc();
    SecretBytes out(deflateBound(&stream, content.size()));
    stream.next_in = const_cast<std::uint8_t*>(content.data());
    stream.avail_in = static_cast<unsigned>(content.size());
    stream.next_out = out.data();
    stream.avail_out = static_cast<unsigned>(out.size());
    deflate(&stream, Z_FINISH);
    out.resize(stream.total_out);
    deflateEnd(&stream);
    return out;
}

} // namespace

Result<void, std::string> SecretZip::add(std::string_view name, ByteView content, std::uint16_t permissions) {
    if (!std::in_range<std::uint16_t>(name.size()))
        return Fail("The name is too long");
    constexpr std::uint16_t version = 20;
    constexpr std::uint16_t made_on_unix = 3 << 8 | version;
    constexpr std::uint16_t deflated = 8;
    constexpr std::uint16_t midnight = 0;
    constexpr std::uint16_t first_day = 0x21; // of 1980, before which there is no time in these archives
    const bool is_ascii = std::ranges::all_of(as_bytes(name), [](auto byte) { return byte < 0x80; });
    const std::uint16_t flags = is_ascii ? 0 : 1 << 11;
    const auto packed = compress(content);
    const auto offset = static_cast<std::uint32_t>(files_.size());

    const auto put_description = [&](SecretBytes& out) {
        put(out, version, flags, deflated, midnight, first_day,
            static_cast<std::uint32_t>(crc32(0, content.data(), static_cast<unsigned>(content.size()))),
            static_cast<std::uint32_t>(packed.size()), static_cast<std::uint32_t>(content.size()),
            static_cast<std::uint16_t>(name.size()), std::uint16_t{0});
    };
    put(files_, std::uint32_t{0x04034b50});
    put_description(files_);
    files_.append(as_bytes(name).data(), name.size());
    files_.append(packed.data(), packed.size());

    put(directory_, std::uint32_t{0x02014b50}, made_on_unix);
    put_description(directory_);
    put(directory_, std::uint16_t{0}, std::uint16_t{0}, std::uint16_t{0},
        static_cast<std::uint32_t>(S_IFREG | permissions) << 16, offset);
    directory_.append(as_bytes(name).data(), name.size());
    ++count_;
    return {};
}

SecretBytes SecretZip::finish() && {
    const auto directory_at = static_cast<std::uint32_t>(files_.size());
    files_.append(directory_.data(), directory_.size());
    put(files_, std::uint32_t{0x06054b50}, std::uint16_t{0}, std::uint16_t{0}, count_, count_,
        static_cast<std::uint32_t>(directory_.size()), directory_at, std::uint16_t{0});
    return std::move(files_);
}

} // namespace velith
