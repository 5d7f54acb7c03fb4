/*
 * Checks signed release manifests, keeps them on disk and reads facts about a release out of them.
 * record stores the message together with its signature and key id, in a file named after the
 * version; load reads that file and verifies it anew before it uses the content. from_message just
 * parses, so its result is worth no more than the check made on the message. record makes no such
 * check: that is up to its caller.
 */
#include "update/verified_manifest.h"

#include "crypto/decode_exact.h"
#include "crypto/ed25519.h"
#include "update/read_record.h"
#include "utils/json_members.h"
#include "utils/log.h"
#include "utils/text.h"
#include "utils/version.h"

namespace velith::update {

namespace {

// The message is kept as the exact text that was signed. Writing it anew from parsed values could
// change its bytes, and the signature would no longer match.
struct StoredManifest {
    std::string message;
    std::string signature;
    std::string keyId;
};

BOOST_DESCRIBE_STRUCT(StoredManifest, (), (message, signature, keyId))

std::optional<std::string_view> find_key(std::string_view trusted_keys, std::string_view key_id) {
    // With "a:K1,b:K2", the id "b" gives K2. The first match wins, and an entry without a colon is
    // skipped. Spaces around an entry's id and key are ignored, but `key_id` must match exactly.
    // An empty id or key never matches.
    for (const auto entry : text::split(trusted_keys, ',')) {
        const auto colon = entry.find(':');
        if (colon == entry.npos)
            continue;
        const auto key = text::trim(entry.substr(colon + 1));
        if (!key_id.empty() && !key.empty() && text::trim(entry.substr(0, colon)) == key_id)
            return key;
    }
    return std::nullopt;
}

} // namespace

std::optional<VerifiedRelease> VerifiedRelease::from_message(std::string_view message) {
    // Text that doesn't parse becomes an empty value, which then fails the check for required
    // members below.
    const auto manifest = json::parse(message).value_or(json::Value());
    const auto* release = manifest.find("release");
    const auto* artifacts = manifest.find("artifacts");
    const auto version = release ? json::text_member(*release, "version") : std::nullopt;
    // The list of artifacts must be there but may be empty.
    if (!version || !Version::parse(*version) || !artifacts || !artifacts->array())
        return std::nullopt;

    VerifiedRelease verified{.version = *version,
                             .minimumVersion = json::text_member(*release, "minimumVersion")};
    if (const auto* allowed = release->find("rollbackAllowed"))
        verified.rollbackAllowed = allowed->boolean();
    // Digests are trimmed and put in lower case, so " AB12 " is kept as "ab12" and can be compared
    // as text. An artifact without a digest is left out.
    for (const auto& artifact : *artifacts->array())
        if (auto digest = text::lower(text::trim(json::text_member(artifact, "sha256").value_or("")));
            !digest.empty())
            verified.artifacts.push_back(std::move(digest));
    return verified;
}

// An unknown or unusable key gives false, as does a signature that doesn't match. An error means
// that the signature text itself is malformed: bad Base64 or the wrong length.
Result<bool, std::string> verify_manifest_signature(std::string_view trusted_keys, std::string_view key_id,
                                                    std::string_view message, std::string_view signature) {
    const auto key_text = find_key(trusted_keys, key_id);
    if (!key_text)
        return false;
    const auto key = crypto::decode_exact<crypto::PublicKey>(*key_text);
    if (!key || !crypto::is_valid_public_key(*key)) {
        log::warn("Release manifest key {:?} does not decode", key_id);
        return false;
    }
    const auto bytes = base64::decode(text::trim(signature));
    if (!bytes)
        return Fail("Invalid manifest signature encoding: " + bytes.error().detail());
    const auto fixed = crypto::as_fixed<crypto::Signature>(*bytes);
    if (!fixed)
        return Fail(std::string("Invalid manifest signature length: signature error"));
    return crypto::verify_signature(*key, as_bytes(message), *fixed);
}

namespace verified_manifest {

std::optional<std::filesystem::path> manifest_path(const std::filesystem::path& data,
                                                   std::string_view version) {
    // The version becomes a file name, so text that doesn't parse as a version gets no path.
    if (!Version::parse(version))
        return std::nullopt;
    return data / "updates" / "manifests" / (std::string(version) + ".json");
}

Result<VerifiedRelease, std::string> record(const std::filesystem::path& data, const std::string& message,
                                            const std::string& signature, const std::string& key_id) {
    const auto release = VerifiedRelease::from_message(message);
    // The path follows from the version inside the message, so no caller can file a manifest under
    // another release.
    const auto path = release ? manifest_path(data, release->version) : std::nullopt;
    if (!path)
        return Fail(std::string("The signed release manifest does not name a version"));
    std::error_code failed;
    std::filesystem::create_directories(path->parent_path(), failed);
    if (failed)
        return Fail(IoError::from_code(failed.value()).text);
    const auto written = replace_file(*path, json::to_text(StoredManifest{message, signature, key_id}),
                                      path->string() + ".part");
    if (!written)
        return Fail(written.error().text);
    return *release;
}

std::optional<VerifiedRelease> load(const std::filesystem::path& data, std::string_view trusted_keys,
                                    std::string_view version) {
    const auto path = manifest_path(data, version);
    const auto stored = path ? read_record<StoredManifest>(*path) : std::nullopt;
    if (!stored)
        return std::nullopt;
    // Verified on each load against the keys trusted now: once a key leaves that list, the
    // manifests it signed are ignored. A malformed signature counts like a wrong one.
    if (!verify_manifest_signature(trusted_keys, stored->keyId, stored->message, stored->signature)
             .value_or(false)) {
        log::warn("[Update] Kept manifest for {} does not verify; ignoring it", version);
        return std::nullopt;
    }
    auto release = VerifiedRelease::from_message(stored->message);
    // A rightly signed manifest may still lie under the wrong name: a 1.4.0.json that holds
    // release 1.3.0 gives nothing.
    return release && release->version == version ? release : std::nullopt;
}

} // namespace verified_manifest
} // namespace velith::update
