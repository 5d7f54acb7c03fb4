/*
 * Checks a minisign signature by parsing both text files into their lines, decoding the labelled
 * Base64 blobs and then verifying two Ed25519 signatures. The first covers the content or its
 * BLAKE2b digest, the second covers the first signature together with the trusted comment. Format
 * errors and a differing key id are reported before any signature is checked, and the comment is
 * returned only if both signatures hold.
 */
#include "crypto/minisign.h"

#include "crypto/decode_exact.h"
#include "crypto/ed25519.h"
#include "utils/text.h"

#include <algorithm>
#include <sodium.h>

namespace velith::crypto::minisign {

namespace {

// The second line of a key file or of a signature file.
template <class Value>
struct Labelled {
    std::string algorithm;
    std::array<std::uint8_t, 8> key_id;
    Value value;
};

// The decoded line holds two bytes of algorithm, eight of key id and then the value, so a 32-byte
// public key takes 42 bytes in all. Any other length gives nullopt, which is what keeps the fixed
// offsets below within bounds.
template <class Value>
std::optional<Labelled<Value>> read_labelled(std::string_view line) {
    const auto bytes = base64::decode(line);
    if (!bytes || bytes->size() != 10 + std::tuple_size_v<Value>)
        return std::nullopt;
    Labelled<Value> labelled{std::string(as_text(*bytes).substr(0, 2))};
    std::copy_n(bytes->begin() + 2, 8, labelled.key_id.begin());
    std::copy(bytes->begin() + 10, bytes->end(), labelled.value.begin());
    return labelled;
}

// Drops one final newline, so that it doesn't count as a further line, and accepts Windows line
// ends. The views point into `file` and live no longer than its text.
std::vector<std::string_view> lines_of(std::string_view file) {
    if (file.ends_with('\n'))
        file.remove_suffix(1);
    auto lines = text::split(file, '\n');
    for (auto& line : lines)
        if (line.ends_with('\r'))
            line.remove_suffix(1);
    return lines;
}

std::array<std::uint8_t, 64> blake2b_512(ByteView content) {
    std::array<std::uint8_t, 64> digest;
    crypto_generichash(digest.data(), digest.size(), content.data(), content.size(), nullptr, 0);
    return digest;
}

} // namespace

Result<std::string, std::string> verify(std::string_view key_file, std::string_view signature_file,
                                        ByteView content) {
    constexpr std::string_view trusted = "trusted comment: ";
    const auto key_lines = lines_of(key_file);
    const auto key = key_lines.size() == 2 ? read_labelled<PublicKey>(key_lines[1]) : std::nullopt;
    if (!key || key->algorithm != "Ed")
        return Fail(std::string("the public key can't be decoded"));

    const auto lines = lines_of(signature_file);
    const bool has_form = lines.size() == 4 && lines[2].starts_with(trusted);
    const auto signature = has_form ? read_labelled<Signature>(lines[1]) : std::nullopt;
    const auto of_comment = has_form ? decode_exact<Signature>(lines[3]) : std::nullopt;
    if (!signature || !of_comment || (signature->algorithm != "ED" && signature->algorithm != "Ed"))
        return Fail(std::string("the signature can't be decoded"));
    // The id is only a hint and isn't signed; comparing it gives a clearer message than a failed
    // verification would.
    if (signature->key_id != key->key_id)
        return Fail(std::string("the signature was made with another key"));

    // The signature doesn't cover the algorithm's name, and an "ED" signature signs the file's digest. So it
    // would also pass as an "Ed" signature of a file that consists of just that digest.
    const auto digest = blake2b_512(content);
    // With "Ed" any content of exactly 64 bytes, the size of the digest, is therefore refused,
    // even if its signature is right.
    const bool holds =
        signature->algorithm == "ED"
            ? verify_signature(key->value, digest, signature->value)
            : content.size() != digest.size() && verify_signature(key->value, content, signature->value);
    const std::string comment(lines[2].substr(trusted.size()));
    // The second signature covers the bytes of the first followed by the comment without its
    // prefix, so a comment can't be moved to another signature.
    if (!holds || !verify_signature(key->value, as_bytes(std::string(as_text(signature->value)) + comment),
                                    *of_comment))
        return Fail(std::string("the signature does not verify"));
    return comment;
}

} // namespace velith::crypto::minisign
