#include "fido2/ssh_public_key.h"

#include "fido2/cose_key.h"
#include "ssh_keys/key.h"
#include "ssh_keys/wire.h"
#include "utils/base64.h"
#include "utils/log.h"
#include "utils/text.h"

#include <fmt/format.h>

namespace velith::fido2 {

namespace {

namespace wire = ssh::wire;

constexpr std::uint8_t has_attested_credential = 0x40;
constexpr int x_label = -2;
constexpr int y_label = -3;

auto malformed(std::string fault) {
    return Fail(Fido2Error::KeyFormatError(std::move(fault)));
}

// The COSE key, without the extensions that may follow it.
Result<ByteView, Fido2Error> attested_credential(ByteView authenticator_data) {
    wire::Reader reader(authenticator_data);
    reader.bytes(32); // the application's hash
    const auto flags = reader.number<std::uint8_t>();
    reader.number<std::uint32_t>(); // the counter
    if (reader.failed())
        return malformed("AuthData too short");
    if (!(flags & has_attested_credential))
        return malformed("No attested credential data");
    reader.bytes(16); // the AAGUID
    const auto id_size = reader.number<std::uint16_t>();
    if (reader.failed())
        return malformed("AuthData truncated at credential ID length");
    reader.bytes(id_size);
    if (reader.failed())
        return malformed("AuthData truncated at credential ID");
    if (reader.at_end())
        return malformed("AuthData truncated at public key");
    const auto key = cbor::decode(reader.rest());
    if (!key)
        return malformed("Invalid CBOR in credential public key: " + key.error());
    return reader.bytes(key->size);
}

Result<void, Fido2Error> require_32_bytes(ByteView field, std::string_view name) {
    if (field.size() == 32)
        return {};
    auto fault = fmt::format("Invalid {} length: {} (expected 32)", name, field.size());
    log::error("[FIDO2] {}", fault);
    return malformed(std::move(fault));
}

// ed25519_blob and ecdsa_blob give the SSH key blob without the application, which is its last string.
Result<Bytes, Fido2Error> ed25519_blob(ByteView cose_key) {
    log::debug("[FIDO2] Parsing Ed25519 COSE key: {} bytes, hex: {}", cose_key.size(), to_hex(cose_key));
    const auto map = TRY(cose_map(cose_key, 1, 6, "Ed25519"));
    const auto point = TRY(extract_cose_bytes(map, x_label, "public key"));
    TRY(require_32_bytes(point, "Ed25519 public key"));
    Bytes blob;
    wire::put_string(blob, sk_ed25519);
    wire::put_string(blob, point);
    return blob;
}

Result<Bytes, Fido2Error> ecdsa_blob(ByteView cose_key) {
    log::debug("[FIDO2] Parsing ECDSA COSE key: {} bytes, hex: {}", cose_key.size(), to_hex(cose_key));
    const auto map = TRY(cose_map(cose_key, 2, 1, "P-256"));
    const auto x = TRY(extract_cose_bytes(map, x_label, "x-coordinate"));
    const auto y = TRY(extract_cose_bytes(map, y_label, "y-coordinate"));
    TRY(require_32_bytes(x, "x-coordinate"));
    TRY(require_32_bytes(y, "y-coordinate"));
    Bytes point{4}; // uncompressed
    wire::put(point, x);
    wire::put(point, y);
    Bytes blob;
    wire::put_string(blob, sk_ecdsa);
    wire::put_string(blob, "nistp256");
    wire::put_string(blob, point);
    return blob;
}

Result<std::string_view, Fido2Error> read_ssh_string(wire::Reader& reader) {
    const auto string = reader.text();
    if (reader.failed())
        return malformed("SSH key blob is truncated");
    return string;
}

} // namespace

Result<OpenSshPublicKey, Fido2Error> openssh_public_key_of(ByteView authenticator_data,
                                                           std::string_view key_type,
                                                           std::string_view application_id,
                                                           const std::optional<std::string>& comment) {
    const auto cose_key = TRY(attested_credential(authenticator_data));
    log::debug("[FIDO2] Converting COSE key ({} bytes) to OpenSSH format", cose_key.size());
    if (key_type != "sk-ed25519" && key_type != "sk-ecdsa")
        return Fail(Fido2Error::UnsupportedAlgorithm(std::string(key_type)));
    auto blob = TRY(key_type == "sk-ed25519" ? ed25519_blob(cose_key) : ecdsa_blob(cose_key));
    wire::put_string(blob, application_id);
    const auto key = ssh::keys::PublicKey::from_blob(blob, comment.value_or(""));
    if (!key)
        return malformed(key.error());
    log::debug("[FIDO2] OpenSSH key type: {}", key->algorithm());
    return OpenSshPublicKey{key->line() + (comment && key->comment().empty() ? " " : ""), key->fingerprint()};
}

Result<std::string, Fido2Error> extract_application_id_from_public_key(std::string_view line) {
    const auto words = text::split_words(line);
    if (words.size() < 2)
        return malformed("Invalid OpenSSH public key format");
    const auto blob = base64::decode(words[1]);
    if (!blob)
        return malformed("Invalid Base64 in public key: " + blob.error().detail());
    return extract_application_id_from_key_blob(*blob);
}

Result<std::string, Fido2Error> extract_application_id_from_key_blob(ByteView blob) {
    wire::Reader reader(blob);
    const auto type = TRY(read_ssh_string(reader));
    if (!text::is_utf8(type))
        return malformed("Invalid key type encoding");
    const auto* algorithm = ssh::keys::find_algorithm(type);
    if (!algorithm || !algorithm->is_security_key)
        return malformed(fmt::format("Unsupported FIDO2 key type: {}", type));
    std::string_view application_id; // the last of the strings
    for (int i = 0; i < algorithm->public_strings; ++i)
        application_id = TRY(read_ssh_string(reader));
    if (!text::is_utf8(application_id))
        return malformed("Invalid application ID encoding");
    if (application_id.empty())
        return malformed("Missing application ID");
    return std::string(application_id);
}

} // namespace velith::fido2
