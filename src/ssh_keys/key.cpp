/*
 * Parses and prints SSH public keys and ties private fields to their public half. Each new
 * PublicKey is checked by from_blob: from_line decodes its blob from base64, and
 * ParsedKey::from_fields puts one together from the private fields. Algorithm and kind are read
 * from the blob at each call, so they can't disagree with it.
 */
#include "ssh_keys/key.h"

#include "crypto/primitives.h"
#include "ssh_keys/signing.h"
#include "ssh_keys/wire.h"
#include "utils/base64.h"
#include "utils/text.h"

namespace velith::ssh::keys {

namespace {

// The public half stands in the private fields too, in the same order but for RSA.
Result<Bytes, std::string> public_blob_of(ByteView fields) {
    wire::Reader reader(fields);
    const auto* algorithm = find_algorithm(reader.text());
    if (!algorithm)
        return Fail(std::string("The key is of an unknown kind"));
    // Room for four strings: an algorithm with more public strings needs a larger array.
    ByteView strings[4];
    for (int i = 0; i < algorithm->public_strings; ++i)
        strings[i] = reader.string();
    // RSA's private fields begin with the modulus and then the exponent, but the public blob has
    // the exponent first.
    if (algorithm->kind == Kind::rsa)
        std::swap(strings[0], strings[1]);
    Bytes blob;
    wire::put_string(blob, algorithm->name);
    for (int i = 0; i < algorithm->public_strings; ++i)
        wire::put_string(blob, strings[i]);
    return blob;
}

} // namespace

Result<PublicKey, std::string> PublicKey::from_blob(ByteView blob, std::string_view comment) {
    wire::Reader reader(blob);
    const auto name = reader.text();
    // The name begins the key's line: after a line break in it, the rest would be read as another key.
    if (name.empty() || std::ranges::any_of(name, [](char c) { return c <= ' ' || c > '~'; }))
        return Fail(std::string("The key names no algorithm"));
    // An algorithm that isn't in the table passes with only its name checked, and its kind is then
    // unknown.
    if (const auto* algorithm = find_algorithm(name)) {
        // A key with a curve has the curve's name before the point. The test for an empty curve
        // must come first, as reader.text() would otherwise use up the point of a key without one.
        const bool fits_curve = algorithm->curve.empty() || reader.text() == algorithm->curve;
        const auto point = reader.string();
        // Starts at the count of strings read so far: 1 for the point alone, 2 with the curve. The
        // rest are skipped, so that at_end can find bytes left over behind the last string.
        for (int i = algorithm->curve.empty() ? 1 : 2; i < algorithm->public_strings; ++i)
            reader.string();
        if (!reader.at_end() || !fits_curve ||
            (algorithm->point_size && point.size() != algorithm->point_size))
            return Fail(std::string("The public key is damaged"));
    }
    // The comment ends the key's line: after a line break in it, the rest would be read as another key.
    return PublicKey({blob.begin(), blob.end()}, text::without_controls(text::to_utf8(comment)));
}

Result<PublicKey, std::string> PublicKey::from_line(std::string_view line) {
    line = text::trim(line);
    const auto words = text::split_words(line);
    if (words.size() < 2 || line.find('\n') != line.npos)
        return Fail(std::string("Not a line with an algorithm and a key"));
    const auto blob = base64::decode(words[1]);
    if (!blob)
        return Fail(blob.error().display());
    // The words are views into the line, so the difference is an offset: in "ssh-rsa AAAA my key"
    // it is 12, and the comment is "my key", with its inner space kept.
    auto key = TRY(from_blob(*blob, text::trim(line.substr(words[1].end() - line.begin()))));
    if (key.algorithm() != words[0])
        return Fail(std::string("The line names another algorithm than its key"));
    return key;
}

std::string_view PublicKey::algorithm() const {
    // The view points into blob_, so it must not outlive the key.
    return wire::Reader(blob_).text();
}

Kind PublicKey::kind() const {
    const auto* known = find_algorithm(algorithm());
    return known ? known->kind : Kind::unknown;
}

std::string PublicKey::line() const {
    auto line = std::string(algorithm()).append(" ").append(base64::encode(blob_));
    return comment_.empty() ? line : line.append(" ").append(comment_);
}

std::string PublicKey::fingerprint() const {
    auto digest = base64::encode(crypto::sha256(blob_));
    // 32 bytes of SHA-256 give 44 characters of base64 with one "=" at the end, and 43 remain, as
    // ssh-keygen shows them.
    digest.resize(digest.find('='));
    return "SHA256:" + digest;
}

Result<ParsedKey, std::string> ParsedKey::from_fields(crypto::SecureBytes fields, std::string_view comment) {
    // The public half is built from the private fields themselves; halves_match then checks that
    // the secret belongs to it.
    auto public_key = TRY(PublicKey::from_blob(TRY(public_blob_of(fields)), comment));
    if (!halves_match(fields))
        return Fail(std::string("The private key is damaged"));
    return ParsedKey(Key{std::move(public_key), std::move(fields)});
}

// Empty fields are the mark that is_encrypted looks for.
ParsedKey ParsedKey::still_encrypted(PublicKey public_key) {
    return ParsedKey(Key{std::move(public_key), {}});
}

Result<Bytes, std::string> ParsedKey::sign(std::string_view signature_algorithm, ByteView message) const {
    if (is_encrypted())
        return Fail(std::string("The key is still encrypted"));
    return keys::sign(key_->fields, signature_algorithm, message);
}

std::string_view ParsedKey::signature_algorithm(std::uint32_t agent_flags) const {
    if (kind() != Kind::rsa)
        return public_key().algorithm();
    // SHA-512 is tested first, so flags 6 give "rsa-sha2-512"; 0 gives "ssh-rsa".
    return agent_flags & 4 ? "rsa-sha2-512" : agent_flags & 2 ? "rsa-sha2-256" : "ssh-rsa";
}

} // namespace velith::ssh::keys
