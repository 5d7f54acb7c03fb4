/*
 * Deflates each file in secret memory and gathers the archive in two buffers, one for headers with
 * packed bytes and one for directory entries. add() extends both, and finish() puts the directory
 * behind the files and moves the result out, so it comes last.
 */
#include "utils/zip.h"

#include "utils/zip_records.h"

#include <new>
#include <utility>
#include <zlib.h>

namespace velith {

namespace {

using SecretBytes = SecretArray<std::uint8_t>;

// zlib's own memory holds parts of the secret text, so it has to be wiped when it is freed. Since zlib
// doesn't say how large a freed block is, each block has its size in front.
constexpr std::size_t header = alignof(std::max_align_t);

// The size is widened before multiplying, so the product can't wrap at 32 bits. With a header of
// 16, a request for 2 x 100 bytes takes 216, and zlib gets the address 16 bytes in.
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
    // Negative window bits give raw deflate data without zlib's own header and checksum, as ZIP
    // members need.
    if (deflateInit2(&stream, 6, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY) != Z_OK)
        throw std::bad_alloc();
    // The bound is the worst case, so that one call with Z_FINISH is enough and the buffer needn't
    // grow.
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
    // The records hold the name's length in 16 bits.
    if (!std::in_range<std::uint16_t>(name.size()))
        return Fail("The name is too long");
    const auto packed = compress(content);
    const zip::Member member{
        .name = std::string(name),
        .mode = S_IFREG | mode_t{permissions},
        .crc = static_cast<std::uint32_t>(crc32(0, content.data(), static_cast<unsigned>(content.size()))),
        .packed_size = static_cast<std::uint32_t>(packed.size()),
        .size = static_cast<std::uint32_t>(content.size()),
        .offset = files_.size()};
    // The member has taken its offset from the size of files_, so the header may be appended only
    // now.
    zip::put_header(files_, member);
    files_.append(packed.data(), packed.size());
    zip::put_entry(directory_, member);
    ++count_;
    return {};
}

SecretBytes SecretZip::finish() && {
    const auto directory_at = files_.size();
    files_.append(directory_.data(), directory_.size());
    zip::put_end(files_, count_, directory_at, directory_.size());
    return std::move(files_);
}

} // namespace velith
