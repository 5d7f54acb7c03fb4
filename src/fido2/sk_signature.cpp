#include "fido2/sk_signature.h"

#include "fido2/ssh_public_key.h"
#include "ssh_keys/wire.h"

#include <fmt/format.h>

namespace velith::fido2 {

namespace {

namespace wire = ssh::wire;

constexpr std::uint8_t der_integer = 0x02;
constexpr std::uint8_t der_sequence = 0x30;

struct DerElement {
    std::uint8_t tag;
    ByteView content;
};

auto invalid_der(std::string_view reason) {
    return Fail(Fido2Error::SigningFailed(fmt::format("invalid DER signature: {}", reason)));
}

// No part of a P-256 signature needs more than one byte for its length.
Result<DerElement, Fido2Error> read_element(wire::Reader& reader, std::string_view name) {
    const auto tag = reader.number<std::uint8_t>();
    const auto first = reader.number<std::uint8_t>();
    const auto content = reader.bytes(first == 0x81 ? reader.number<std::uint8_t>() : first);
    if (reader.failed() || first == 0x80 || first > 0x81)
        return invalid_der(fmt::format("unreadable {}", name));
    return DerElement{tag, content};
}

// From DER's SEQUENCE { r, s } to two SSH integers.
Result<Bytes, Fido2Error> ecdsa_signature(ByteView der) {
    wire::Reader outer(der);
    const auto sequence = TRY(read_element(outer, "sequence"));
    if (sequence.tag != der_sequence || !outer.at_end())
        return invalid_der("not a single SEQUENCE");
    wire::Reader inner(sequence.content);
    const auto r = TRY(read_element(inner, "r"));
    const auto s = TRY(read_element(inner, "s"));
    if (r.tag != der_integer || s.tag != der_integer || !inner.at_end())
        return invalid_der("not two INTEGERs");
    Bytes signature;
    for (const auto number : {r.content, s.content}) {
        const auto digits =
            number.end() - std::ranges::find_if(number, [](std::uint8_t byte) { return byte != 0; });
        if (digits == 0 || digits > 32 || number[0] >= 0x80)
            return invalid_der("integer out of range");
        wire::put_integer(signature, number);
    }
    return signature;
}

} // namespace

Result<Bytes, Fido2Error> encode_sk_signature(std::string_view key_type, ByteView signature,
                                              std::uint8_t flags, std::uint32_t counter) {
    Bytes blob;
    wire::put_string(blob, key_type);
    if (key_type == sk_ecdsa)
        wire::put_string(blob, TRY(ecdsa_signature(signature)));
    else if (key_type != sk_ed25519)
        return Fail(Fido2Error::UnsupportedAlgorithm(std::string(key_type)));
    else if (signature.size() == 64)
        wire::put_string(blob, signature);
    else
        return Fail(Fido2Error::SigningFailed(
            fmt::format("an Ed25519 signature is 64 bytes, the key returned {}", signature.size())));
    blob.push_back(flags);
    wire::put_number(blob, counter);
    return blob;
}

} // namespace velith::fido2
