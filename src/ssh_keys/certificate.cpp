/*
 * Reads OpenSSH certificates from their text line and judges them against a key and the clock.
 * read_certificate is the one way in: it takes the blob out of the line and read_blob walks
 * through its fields in their fixed order. Parsing, validation and the search for a certificate
 * beside a key file all build on it. The signature is skipped and not verified.
 */
#include "ssh_keys/certificate.h"

#include "ssh_keys/wire.h"
#include "utils/files.h"
#include "utils/text.h"

#include <algorithm>

namespace velith::ssh::keys {

namespace {

constexpr std::string_view openssh = "@openssh.com";
constexpr std::uint64_t for_ever = UINT64_MAX;
constexpr std::size_t largest_file = 1 << 20;

// "ssh-ed25519" of "ssh-ed25519-cert-v01@openssh.com".
const Algorithm* certified_algorithm(std::string_view name) {
    constexpr std::string_view ending = "-cert-v01@openssh.com";
    if (!name.ends_with(ending))
        return nullptr;
    name.remove_suffix(ending.size());
    const auto* plain = find_algorithm(name);
    return plain ? plain : find_algorithm(std::string(name).append(openssh));
}

// An option's value is a string inside a string. Without a value the outer string is empty.
std::optional<std::map<std::string, std::string>> read_options(ByteView list) {
    // Only the outer reader decides on failure, so an option without a value doesn't spoil the
    // list. If a name comes twice, the first value stays.
    std::map<std::string, std::string> options;
    wire::Reader reader(list);
    while (!reader.failed() && !reader.at_end()) {
        auto name = text::to_utf8(reader.text());
        options.emplace(std::move(name), text::to_utf8(wire::Reader(reader.string()).text()));
    }
    return reader.failed() ? std::nullopt : std::optional(options);
}

std::optional<Certificate> read_blob(const Bytes& blob) {
    wire::Reader reader(blob);
    const auto* algorithm = certified_algorithm(reader.text());
    if (!algorithm)
        return std::nullopt;
    reader.string(); // a random number that makes each certificate unique
    // The certificate holds the public fields without the plain algorithm's name in front. Putting
    // that name before them gives an ordinary public key blob: for ssh-rsa the name and two
    // strings. is_same_key can then compare it with a key from a file.
    Bytes key;
    wire::put_string(key, algorithm->name);
    for (int i = 0; i < algorithm->public_strings; ++i)
        wire::put_string(key, reader.string());
    // The serial precedes the type in the blob, and the key id follows both. Each read moves the
    // reader on, so these statements can't change places.
    const auto serial = reader.number<std::uint64_t>();
    const auto type = reader.number<std::uint32_t>();
    CertificateMetadata metadata{.certType = type == 1 ? "user" : "host",
                                 .serial = std::to_string(serial),
                                 .keyId = text::to_utf8(reader.text())};
    wire::Reader principals(reader.string());
    while (!principals.failed() && !principals.at_end())
        metadata.principals.push_back(text::to_utf8(principals.text()));
    metadata.validAfter = reader.number<std::uint64_t>();
    metadata.validBefore = reader.number<std::uint64_t>();
    auto options = read_options(reader.string());
    const auto extensions = read_options(reader.string());
    reader.string(); // reserved
    const auto signing_key = PublicKey::from_blob(reader.string());
    reader.string(); // the signature
    auto public_key = PublicKey::from_blob(key);
    // The reads above are judged together here, before any of their values leaves the function.
    // Bytes left over behind the signature also make the certificate unreadable.
    if (!reader.at_end() || principals.failed() || !options || !extensions || !signing_key || !public_key)
        return std::nullopt;
    metadata.criticalOptions = std::move(*options);
    for (const auto& [name, value] : *extensions)
        metadata.extensions.push_back(name);
    metadata.signingKeyFingerprint = signing_key->fingerprint();
    metadata.signingKeyAlgorithm = signing_key->algorithm();
    return Certificate{blob, std::move(*public_key), std::move(metadata)};
}

// A clock set before 1970 counts as 0. Cast without the clamp, a negative time would become a huge
// number and make certificates look expired.
std::uint64_t seconds_of(const Clock& clock) {
    return static_cast<std::uint64_t>(std::max<std::int64_t>(clock.utc_ms() / 1000, 0));
}

} // namespace

Result<Certificate, std::string> read_certificate(std::string_view line) {
    const auto key = PublicKey::from_line(line);
    auto certificate = key ? read_blob(key->blob()) : std::nullopt;
    if (!certificate)
        return Fail(std::string("Failed to parse OpenSSH certificate"));
    return std::move(*certificate);
}

Result<CertificateMetadata, std::string> parse_certificate(std::string_view line) {
    return TRY(read_certificate(line)).metadata;
}

// An end of 0 or of the largest number counts as no end. The end itself is already outside the
// period: with validBefore 1000, second 999 is still valid and second 1000 isn't.
bool has_expired(const CertificateMetadata& certificate, const Clock& clock) {
    const auto end = certificate.validBefore;
    return end != 0 && end != for_ever && seconds_of(clock) >= end;
}

Result<CertificateValidation, std::string>
validate_certificate(std::string_view certificate, std::string_view public_key, const Clock& clock) {
    auto [blob, certified_key, metadata] = TRY(read_certificate(certificate));
    const auto key = PublicKey::from_line(public_key);
    if (!key)
        return Fail(std::string("Failed to parse public key"));
    CertificateValidation validation{.matchesKey = certified_key.is_same_key(*key),
                                     .isExpired = has_expired(metadata, clock),
                                     .isNotYetValid = seconds_of(clock) < metadata.validAfter};
    // validAfter is the first valid second, so a certificate can be used from that very moment.
    // The metadata is moved only after both time checks have read it.
    validation.valid = validation.matchesKey && !validation.isExpired && !validation.isNotYetValid;
    validation.metadata = std::move(metadata);
    return validation;
}

Result<std::optional<CompanionCertificate>, std::string>
find_companion_certificate(const std::string& key_file) {
    // For "id_rsa" this is "id_rsa-cert.pub".
    const std::filesystem::path path = key_file + "-cert.pub";
    std::error_code fault;
    // A missing file is an ordinary result and not an error. With the error code, a failed lookup
    // also counts as missing instead of throwing.
    if (!std::filesystem::exists(path, fault))
        return std::nullopt;
    const auto content = read_regular_file(path, largest_file);
    if (!content)
        return Fail("Failed to read certificate file: " + content.error().cause.display());
    if (!text::is_utf8(content->view()))
        return Fail(std::string("Failed to read certificate file: it is not a text"));
    auto metadata = parse_certificate(content->view());
    if (!metadata)
        return Fail("Failed to parse companion certificate: " + metadata.error());
    return CompanionCertificate{std::string(content->view()), std::move(*metadata)};
}

} // namespace velith::ssh::keys
