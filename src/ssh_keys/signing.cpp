/*
 * Signs messages with SSH private keys and checks that a key's two halves belong together. Both
 * tasks read the algorithm's name from the front of the fields and branch on it: Ed25519 uses the
 * crypto module's own key, RSA and ECDSA go through an OpenSSL key. The check makes a trial
 * signature and verifies it or, for Ed25519, derives the public key again from the seed.
 */
#include "ssh_keys/signing.h"

#include "crypto/ed25519.h"
#include "ssh_keys/algorithm.h"
#include "ssh_keys/fields.h"
#include "ssh_keys/openssl_key.h"

#include <fmt/core.h>
#include <optional>

namespace velith::ssh::keys {

namespace {

struct SignatureAlgorithm {
    std::string_view name;
    std::string_view key;
    const char* digest;
};

// An RSA key can make three kinds of signature, and the requested name picks the digest:
// rsa-sha2-256 with an ssh-rsa key hashes with SHA256.
constexpr SignatureAlgorithm signature_algorithms[] = {
    {"rsa-sha2-512", "ssh-rsa", "SHA512"},
    {"rsa-sha2-256", "ssh-rsa", "SHA256"},
    {"ssh-rsa", "ssh-rsa", "SHA1"},
    {"ecdsa-sha2-nistp256", "ecdsa-sha2-nistp256", "SHA256"},
    {"ecdsa-sha2-nistp384", "ecdsa-sha2-nistp384", "SHA384"},
    {"ecdsa-sha2-nistp521", "ecdsa-sha2-nistp521", "SHA512"},
};

// The first EVP_DigestSign has no buffer and reports the largest possible size; the second writes
// the signature and sets the size used. DER signatures of ECDSA vary in length, so without the
// last resize stray zeros could follow.
std::optional<Bytes> sign_with(EVP_PKEY* key, const char* digest, ByteView message) {
    const DigestContext context(EVP_MD_CTX_new());
    std::size_t size = 0;
    if (EVP_DigestSignInit_ex(context.get(), nullptr, digest, nullptr, nullptr, key, nullptr) <= 0 ||
        EVP_DigestSign(context.get(), nullptr, &size, message.data(), message.size()) <= 0)
        return std::nullopt;
    Bytes signature(size);
    if (EVP_DigestSign(context.get(), signature.data(), &size, message.data(), message.size()) <= 0)
        return std::nullopt;
    signature.resize(size);
    return signature;
}

bool fits(EVP_PKEY* key, const char* digest, ByteView message, ByteView signature) {
    const DigestContext context(EVP_MD_CTX_new());
    // OpenSSL gives 0 or a negative number when verifying fails, so a plain test for non-zero
    // would let errors pass.
    return EVP_DigestVerifyInit_ex(context.get(), nullptr, digest, nullptr, nullptr, key, nullptr) > 0 &&
           EVP_DigestVerify(context.get(), signature.data(), signature.size(), message.data(),
                            message.size()) > 0;
}

// BN_bn2bin writes no leading zeros, and put_integer adds one when the top bit is set: 128 becomes
// the length 2, then 00 80.
void put_number(Bytes& out, const BIGNUM* number) {
    Bytes magnitude(BN_num_bytes(number));
    BN_bn2bin(number, magnitude.data());
    wire::put_integer(out, magnitude);
}

// SSH has the two numbers of an ECDSA signature without the DER sequence that OpenSSL puts around them.
Bytes from_der(ByteView der) {
    const auto* at = der.data();
    const EcdsaSignature signature(d2i_ECDSA_SIG(nullptr, &at, static_cast<long>(der.size())));
    Bytes numbers;
    put_number(numbers, ECDSA_SIG_get0_r(signature.get()));
    put_number(numbers, ECDSA_SIG_get0_s(signature.get()));
    return numbers;
}

// Members are initialised in the order of their declaration, which has to stay that of the fields:
// swapping them would swap what they read.
struct Ed25519Fields {
    ByteView public_key;
    ByteView secret; // the seed, then the public key again

    explicit Ed25519Fields(wire::Reader& fields) : public_key(fields.string()), secret(fields.string()) {}

    crypto::SigningKey key() const { return crypto::SigningKey(secret.first<32>()); }
};

Bytes signature_blob(std::string_view algorithm, ByteView signature) {
    Bytes blob;
    wire::put_string(blob, algorithm);
    wire::put_string(blob, signature);
    return blob;
}

} // namespace

Result<Bytes, std::string> sign(ByteView fields, std::string_view name, ByteView message) {
    wire::Reader reader(fields);
    // A name that is cut off reads as empty, matches no algorithm and ends in the last failure.
    const auto key_algorithm = reader.text();
    if (name == "ssh-ed25519" && key_algorithm == name)
        return signature_blob(name, Ed25519Fields(reader).key().sign(message));
    for (const auto& algorithm : signature_algorithms) {
        if (algorithm.name != name || algorithm.key != key_algorithm)
            continue;
        const auto key = to_openssl(fields);
        const auto signature = key ? sign_with(key.get(), algorithm.digest, message) : std::nullopt;
        if (!signature)
            return Fail(std::string("The key could not sign"));
        return signature_blob(name, algorithm.key == "ssh-rsa" ? *signature : from_der(*signature));
    }
    return Fail(fmt::format("A key of the kind {} makes no {} signatures", key_algorithm, name));
}

bool halves_match(ByteView fields) {
    wire::Reader whole(fields);
    if (take_fields(whole).empty() || !whole.at_end())
        return false;
    wire::Reader reader(fields);
    const auto kind = find_algorithm(reader.text())->kind;
    if (kind == Kind::ed25519) {
        const Ed25519Fields parts(reader);
        // The sizes come first, as taking the first or last 32 bytes needs that many to be there.
        return parts.public_key.size() == 32 && parts.secret.size() == 64 &&
               std::ranges::equal(parts.public_key, parts.key().public_key()) &&
               std::ranges::equal(parts.public_key, parts.secret.last<32>());
    }
    if (kind == Kind::rsa || kind == Kind::ecdsa) {
        const auto key = to_openssl(fields);
        const auto message = as_bytes("velith");
        // The trial signature stays in OpenSSL's form, which fits() expects, so ECDSA needs no
        // from_der here.
        const auto signature = key ? sign_with(key.get(), "SHA256", message) : std::nullopt;
        return signature && fits(key.get(), "SHA256", message, *signature);
    }
    return true;
}

} // namespace velith::ssh::keys
