#include "ssh/keys/signing.h"

#include "crypto/ed25519.h"
#include "ssh/keys/algorithm.h"
#include "ssh/keys/fields.h"
#include "ssh/keys/openssl.h"

#include <fmt/core.h>
#include <openssl/core_names.h>
#include <openssl/params.h>
#include <optional>
#include <vector>

namespace velith::ssh::keys {

namespace {

using crypto::SecureBytes;

// Nobody has larger keys, and signing with one would take minutes.
constexpr std::size_t largest_number = 16384 / 8 + 1;

struct SignatureAlgorithm {
    std::string_view name;
    std::string_view key;
    const char* digest;
};

constexpr SignatureAlgorithm signature_algorithms[] = {
    {"rsa-sha2-512", "ssh-rsa", "SHA512"},
    {"rsa-sha2-256", "ssh-rsa", "SHA256"},
    {"ssh-rsa", "ssh-rsa", "SHA1"},
    {"ecdsa-sha2-nistp256", "ecdsa-sha2-nistp256", "SHA256"},
    {"ecdsa-sha2-nistp384", "ecdsa-sha2-nistp384", "SHA384"},
    {"ecdsa-sha2-nistp521", "ecdsa-sha2-nistp521", "SHA512"},
};

class Parameters {
  public:
    Parameters& number(const char* name, ByteView magnitude) {
        // OpenSSL takes the lowest byte first.
        auto& reversed = numbers_.emplace_back(magnitude);
        std::ranges::reverse(reversed);
        list_.push_back(OSSL_PARAM_construct_BN(name, reversed.data(), reversed.size()));
        return *this;
    }

    Parameters& text(const char* name, const char* value) {
        list_.push_back(OSSL_PARAM_construct_utf8_string(name, const_cast<char*>(value), 0));
        return *this;
    }

    Parameters& bytes(const char* name, ByteView value) {
        list_.push_back(
            OSSL_PARAM_construct_octet_string(name, const_cast<std::uint8_t*>(value.data()), value.size()));
        return *this;
    }

    Pkey make_key(const char* type) {
        list_.push_back(OSSL_PARAM_construct_end());
        const PkeyContext context(EVP_PKEY_CTX_new_from_name(nullptr, type, nullptr));
        EVP_PKEY* key = nullptr;
        if (EVP_PKEY_fromdata_init(context.get()) <= 0 ||
            EVP_PKEY_fromdata(context.get(), &key, EVP_PKEY_KEYPAIR, list_.data()) <= 0)
            return nullptr;
        return Pkey(key);
    }

  private:
    std::vector<SecureBytes> numbers_;
    std::vector<OSSL_PARAM> list_;
};

Number number(ByteView magnitude) {
    return Number(BN_bin2bn(magnitude.data(), static_cast<int>(magnitude.size()), nullptr));
}

// exponent mod (prime - 1): with it the signature is made in two small steps instead of a long one.
SecureBytes small_exponent(ByteView exponent, ByteView prime) {
    const auto whole = number(exponent);
    const auto modulus = number(prime);
    const Number small(BN_new());
    const NumberContext context(BN_CTX_new());
    BN_set_flags(whole.get(), BN_FLG_CONSTTIME);
    if (!BN_sub_word(modulus.get(), 1) || !BN_mod(small.get(), whole.get(), modulus.get(), context.get()))
        return {};
    SecureBytes bytes(BN_num_bytes(small.get()));
    BN_bn2bin(small.get(), bytes.data());
    return bytes;
}

Pkey make_rsa_key(wire::Reader& fields) {
    ByteView numbers[6];
    for (auto& number : numbers) {
        number = fields.string();
        if (number.empty() || number[0] >= 0x80 || number.size() > largest_number)
            return nullptr;
    }
    const auto [n, e, d, coefficient, p, q] = numbers;
    const auto exponent_p = small_exponent(d, p);
    const auto exponent_q = small_exponent(d, q);
    if (exponent_p.empty() || exponent_q.empty())
        return nullptr;
    return Parameters()
        .number(OSSL_PKEY_PARAM_RSA_N, n)
        .number(OSSL_PKEY_PARAM_RSA_E, e)
        .number(OSSL_PKEY_PARAM_RSA_D, d)
        .number(OSSL_PKEY_PARAM_RSA_FACTOR1, p)
        .number(OSSL_PKEY_PARAM_RSA_FACTOR2, q)
        .number(OSSL_PKEY_PARAM_RSA_EXPONENT1, exponent_p)
        .number(OSSL_PKEY_PARAM_RSA_EXPONENT2, exponent_q)
        .number(OSSL_PKEY_PARAM_RSA_COEFFICIENT1, coefficient)
        .make_key("RSA");
}

Pkey make_ecdsa_key(wire::Reader& fields, const Algorithm& algorithm) {
    const auto curve = fields.text();
    const auto point = fields.string();
    const auto scalar = fields.string();
    if (curve != algorithm.curve || point.empty() || scalar.empty())
        return nullptr;
    return Parameters()
        .text(OSSL_PKEY_PARAM_GROUP_NAME, algorithm.group)
        .bytes(OSSL_PKEY_PARAM_PUB_KEY, point)
        .number(OSSL_PKEY_PARAM_PRIV_KEY, scalar)
        .make_key("EC");
}

// Of an RSA or ECDSA key.
Pkey make_key(ByteView fields) {
    wire::Reader reader(fields);
    const auto* algorithm = find_algorithm(reader.text());
    return algorithm->kind == Kind::rsa ? make_rsa_key(reader) : make_ecdsa_key(reader, *algorithm);
}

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
    return EVP_DigestVerifyInit_ex(context.get(), nullptr, digest, nullptr, nullptr, key, nullptr) > 0 &&
           EVP_DigestVerify(context.get(), signature.data(), signature.size(), message.data(),
                            message.size()) > 0;
}

void put_number(Bytes& out, const BIGNUM* number) {
    Bytes magnitude(BN_num_bytes(number));
    BN_bn2bin(number, magnitude.data());
    wire::put_integer(out, magnitude);
}

// SSH has the two numbers of an ECDSA signature without the frame that OpenSSL puts around them.
Bytes without_frame(ByteView framed) {
    const auto* at = framed.data();
    const EcdsaSignature signature(d2i_ECDSA_SIG(nullptr, &at, static_cast<long>(framed.size())));
    Bytes numbers;
    put_number(numbers, ECDSA_SIG_get0_r(signature.get()));
    put_number(numbers, ECDSA_SIG_get0_s(signature.get()));
    return numbers;
}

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
    const auto key_algorithm = reader.text();
    if (name == "ssh-ed25519" && key_algorithm == name)
        return signature_blob(name, Ed25519Fields(reader).key().sign(message));
    for (const auto& algorithm : signature_algorithms) {
        if (algorithm.name != name || algorithm.key != key_algorithm)
            continue;
        const auto key = make_key(fields);
        const auto signature = key ? sign_with(key.get(), algorithm.digest, message) : std::nullopt;
        if (!signature)
            return Fail(std::string("The key could not sign"));
        return signature_blob(name, algorithm.key == "ssh-rsa" ? *signature : without_frame(*signature));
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
        return parts.public_key.size() == 32 && parts.secret.size() == 64 &&
               std::ranges::equal(parts.public_key, parts.key().public_key()) &&
               std::ranges::equal(parts.public_key, parts.secret.last<32>());
    }
    if (kind == Kind::rsa || kind == Kind::ecdsa) {
        const auto key = make_key(fields);
        const auto message = as_bytes("velith");
        const auto signature = key ? sign_with(key.get(), "SHA256", message) : std::nullopt;
        return signature && fits(key.get(), "SHA256", message, *signature);
    }
    return true;
}

} // namespace velith::ssh::keys
