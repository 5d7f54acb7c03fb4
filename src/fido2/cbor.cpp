/*
 * Decodes one CBOR value into a tree of `Value`. `read_value` reads the head byte and its
 * argument, then goes by the major type; arrays, maps, tags and chunked strings pass through
 * `read_items`, which calls `read_value` again one level deeper. They share one `Reader`, so each
 * call goes on where the last one stopped.
 */
#include "fido2/cbor.h"

#include "ssh_keys/wire.h"

namespace velith::fido2::cbor {

namespace {

using Kind = Value::Kind;
using ssh::wire::Reader;

// Bounds the recursion: depths 0 to 256 are read, 257 fails. Without it, a long run of nested
// heads could exhaust the stack.
constexpr int deepest_nesting = 256;
constexpr std::uint8_t indefinite = 31;
constexpr std::uint8_t end_of_indefinite = 0xff;

// Gives nothing for an indefinite length: such a value goes on until its end mark.
Result<std::optional<std::uint64_t>, std::string> read_argument(Reader& reader, std::uint8_t form) {
    switch (form) {
    case 24: return reader.number<std::uint8_t>();
    case 25: return reader.number<std::uint16_t>();
    case 26: return reader.number<std::uint32_t>();
    case 27: return reader.number<std::uint64_t>();
    case 28 ... 30: return Fail("reserved header");
    case indefinite: return std::nullopt;
    // Forms 0 to 23 are the argument itself. The head 0x18 has form 24, so the next byte holds it:
    // 0x18 0x20 is 32.
    default: return form;
    }
}

Result<Value, std::string> read_value(Reader& reader, int depth);

// Reads `groups` groups of values, or without that number all groups up to the end mark.
Result<std::vector<Value>, std::string> read_items(Reader& reader, std::optional<std::uint64_t> groups,
                                                   int group_size, int depth) {
    std::vector<Value> items;
    const auto is_at_mark = [&] { return !reader.rest().empty() && reader.rest()[0] == end_of_indefinite; };
    // Counting groups and not single items avoids doubling a map's count, which could overflow.
    // When the data ends without a mark, `read_value` is called once more, and its failure ends
    // the loop.
    for (std::uint64_t done = 0; groups ? done < *groups : !is_at_mark(); ++done)
        for (int i = 0; i < group_size; ++i)
            items.push_back(TRY(read_value(reader, depth + 1)));
    if (!groups)
        reader.bytes(1);
    return items;
}

Result<Value, std::string> read_string(Reader& reader, Kind kind, std::optional<std::uint64_t> size,
                                       int depth) {
    Value string{kind};
    if (size) {
        ssh::wire::put(string.bytes, reader.bytes(*size));
        if (reader.failed())
            return Fail("unexpected end");
        return string;
    }
    for (const auto& chunk : TRY(read_items(reader, {}, 1, depth))) {
        if (chunk.kind != kind)
            return Fail("a string holds a chunk of another type");
        ssh::wire::put(string.bytes, chunk.bytes);
    }
    return string;
}

Result<Value, std::string> read_value(Reader& reader, int depth) {
    if (depth > deepest_nesting)
        return Fail("nested too deeply");
    const auto head = reader.number<std::uint8_t>();
    const auto argument = TRY(read_argument(reader, head & 31));
    if (reader.failed())
        return Fail("unexpected end");
    const int major_type = head >> 5;
    // Types 2 to 5 may run to an end mark. The others need their argument; a stray 0xff, which has
    // type 7, fails here.
    if (!argument && (major_type < 2 || major_type > 5))
        return Fail("a value without a length");
    switch (major_type) {
    case 0: return Value{Kind::integer, *argument};
    // The argument 0 gives -1, and 2^64 - 1 gives -2^64, which doesn't fit into 64 bits.
    case 1: return Value{Kind::integer, -1 - static_cast<__int128>(*argument)};
    case 2: return read_string(reader, Kind::bytes, argument, depth);
    case 3: return read_string(reader, Kind::text, argument, depth);
    case 4: return Value{.kind = Kind::array, .items = TRY(read_items(reader, argument, 1, depth))};
    // The number of items is even: an end mark in the place of a map's value is read as a value
    // and fails.
    case 5: return Value{.kind = Kind::map, .items = TRY(read_items(reader, argument, 2, depth))};
    // The tag's number is dropped, and `items` holds just the tagged value.
    case 6: return Value{.kind = Kind::tagged, .items = TRY(read_items(reader, 1, 1, depth))};
    default: return Value{Kind::simple, *argument};
    }
}

} // namespace

Result<Decoded, std::string> decode(ByteView bytes) {
    Reader reader(bytes);
    auto value = TRY(read_value(reader, 0));
    return Decoded{std::move(value), bytes.size() - reader.rest().size()};
}

} // namespace velith::fido2::cbor
