/*
 * Turns an encoded COSE key into a map from integer labels to values and reads byte fields from
 * it. `cose_map` comes first: it decodes the key and gives out the map only when key type and
 * curve are the wanted ones. `extract_cose_bytes` then takes single fields by their label.
 * Failures are logged here and returned as KeyFormatError.
 */
#include "fido2/cose_key.h"

#include "utils/log.h"

#include <fmt/format.h>

namespace velith::fido2 {

namespace {

using Kind = cbor::Value::Kind;

constexpr int kty_label = 1;
constexpr int crv_label = -1;

// A missing label and a value of another type both give nothing, which equals no number when
// compared with `kty` or `crv`.
std::optional<__int128> integer_at(const CoseMap& map, int label) {
    const auto found = map.find(label);
    if (found == map.end() || found->second.kind != Kind::integer)
        return std::nullopt;
    return found->second.integer;
}

} // namespace

Result<CoseMap, Fido2Error> cose_map(ByteView key, int kty, int crv, std::string_view curve_name) {
    auto decoded = cbor::decode(key);
    if (!decoded) {
        log::error("[FIDO2] Failed to parse COSE key as CBOR: {}", decoded.error());
        return Fail(Fido2Error::KeyFormatError("Invalid CBOR in COSE key: " + decoded.error()));
    }
    if (decoded->value.kind != Kind::map) {
        log::error("[FIDO2] COSE key is not a CBOR map");
        return Fail(Fido2Error::KeyFormatError("COSE key must be a CBOR map"));
    }
    CoseMap map;
    auto& items = decoded->value.items;
    // Keys and values alternate, and a decoded map has an even number of items, so `i + 1` exists.
    // Pairs whose key is no integer are skipped; of two equal labels the later value stays.
    for (std::size_t i = 0; i < items.size(); i += 2)
        if (items[i].kind == Kind::integer)
            map[items[i].integer] = std::move(items[i + 1]);

    const auto own_kty = integer_at(map, kty_label);
    const auto own_crv = integer_at(map, crv_label);
    if (own_kty == kty && own_crv == crv)
        return map;
    // Ends in "not", so that the log line and the error can each complete it in their own way.
    const auto what =
        fmt::format("COSE key is kty {}, crv {}, not", log::shown(own_kty), log::shown(own_crv));
    log::error("[FIDO2] {} {}", what, curve_name);
    return Fail(Fido2Error::KeyFormatError(fmt::format("{} a {} key", what, curve_name)));
}

Result<Bytes, Fido2Error> extract_cose_bytes(const CoseMap& map, int label, std::string_view field_name) {
    const auto found = map.find(label);
    if (found == map.end()) {
        auto fault = fmt::format("COSE key missing {} (label {})", field_name, label);
        log::error("[FIDO2] {}", fault);
        return Fail(Fido2Error::KeyFormatError(std::move(fault)));
    }
    if (found->second.kind != Kind::bytes) {
        log::error("[FIDO2] COSE {} is not a byte string", field_name);
        return Fail(Fido2Error::KeyFormatError(fmt::format("COSE {} must be a byte string", field_name)));
    }
    // A copy, of whatever length the key holds, even zero.
    return found->second.bytes;
}

} // namespace velith::fido2
