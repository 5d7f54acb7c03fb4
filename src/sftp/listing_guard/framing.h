#pragma once

#include "ssh_keys/wire.h"
#include "utils/bytes.h"

#include <cstdint>
#include <string_view>

// The framing of SFTP packets (draft-ietf-secsh-filexfer-02, section 3).
namespace velith::sftp {

namespace wire = ssh::wire;

enum class PacketType : std::uint8_t {
    init = 1,
    version,
    open,
    close,
    read,
    write,
    lstat,
    fstat,
    setstat,
    fsetstat,
    opendir,
    readdir,
    remove,
    mkdir,
    rmdir,
    realpath,
    stat,
    rename,
    readlink,
    status = 101,
    handle,
    data,
    name,
    attributes,
    extended = 200,
    extended_reply,
};

// How every packet begins. In the first packet of each side, the protocol version stands in place of the id.
struct PacketHead {
    static constexpr std::size_t size = 9;
    // The size of the type and the id, which a packet's length includes.
    static constexpr std::uint32_t least_length = 5;

    std::uint32_t length = 0;
    PacketType type{};
    std::uint32_t id = 0;

    static PacketHead of(ByteView packet) {
        wire::Reader reader(packet);
        return {reader.number<std::uint32_t>(), PacketType{reader.number<std::uint8_t>()},
                reader.number<std::uint32_t>()};
    }

    std::size_t body_size() const { return length < least_length ? 0 : length - least_length; }
};

inline void put_field(Bytes& packet, std::uint32_t number) {
    append_big_endian(packet, number);
}

inline void put_field(Bytes& packet, std::uint64_t number) {
    append_big_endian(packet, number);
}

inline void put_field(Bytes& packet, ByteView string) {
    append_big_endian(packet, static_cast<std::uint32_t>(string.size()));
    packet.insert(packet.end(), string.begin(), string.end());
}

inline void put_field(Bytes& packet, std::string_view string) {
    put_field(packet, as_bytes(string));
}

inline void overwrite_number(Bytes& packet, std::size_t at, std::uint32_t number) {
    for (int shift = 24; shift >= 0; shift -= 8)
        packet[at++] = static_cast<std::uint8_t>(number >> shift);
}

inline void set_packet_id(Bytes& packet, std::uint32_t id) {
    overwrite_number(packet, PacketHead::size - sizeof id, id);
}

// A whole packet with the id 0.
template <class... Fields>
Bytes make_packet(PacketType type, const Fields&... fields) {
    Bytes packet;
    packet.reserve(128);
    packet.resize(PacketHead::size);
    packet[sizeof PacketHead::length] = static_cast<std::uint8_t>(type);
    (put_field(packet, fields), ...);
    overwrite_number(packet, 0, static_cast<std::uint32_t>(packet.size() - sizeof PacketHead::length));
    return packet;
}

} // namespace velith::sftp
