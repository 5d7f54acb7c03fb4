/*
 * Converts keys between SSH's private fields and OpenSSL's EVP_PKEY. Towards OpenSSL, the name at
 * the front chooses the layout, the fields are checked and collected in a Parameters list, and
 * make_key() builds the key from it. In the other direction, the type of the key decides which
 * numbers are fetched by name and written out in SSH's order. Failure shows as a null key one way
 * and as empty bytes the other.
 */
#include "ssh_keys/openssl_key.h"

#include "ssh_keys/algorithm.h"
#include "ssh_keys/fields.h"

#include <openssl/core_names.h>
#include <openssl/objects.h>
#include <openssl/params.h>
#include <openssl/rsa.h>
#include <vector>

namespace velith::ssh::keys {

namespace {

using crypto::SecureBytes;

// Nobody has larger keys, and signing with one would take minutes.
constexpr std::size_t largest_number = 16384 / 8;

// Collects named values for EVP_PKEY_fromdata(). The list holds pointers, not copies: numbers_
// owns the reversed numbers, but what text() and bytes() are given must live until make_key() has
// run.
class Parameters {
  public:
    Parameters& number(const char* name, ByteView magnitude) {
        // OpenSSL takes the lowest byte first.
        auto& reversed = numbers_.emplace_back(magnitude);
        // A leading zero byte ends up last and changes nothing: 00 c5 becomes c5 00, still 197.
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

    // Comes last and only once, since it closes the list with the end marker. Null when OpenSSL
    // refuses the values.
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
    // Asks for OpenSSL's constant-time path, because the private exponent is secret.
    BN_set_flags(whole.get(), BN_FLG_CONSTTIME);
    // With the exponent 7 and the prime 3 this is 7 mod 2 = 1. A prime of 1 makes the modulus 0,
    // which BN_mod() refuses.
    if (!BN_sub_word(modulus.get(), 1) || !BN_mod(small.get(), whole.get(), modulus.get(), context.get()))
        return {};
    // A remainder of zero has no bytes, so it looks like a failure, and make_rsa_key() refuses
    // both.
    SecureBytes bytes(BN_num_bytes(small.get()));
    BN_bn2bin(small.get(), bytes.data());
    return bytes;
}

// OpenSSL refuses a long public exponent beside a long modulus only when it verifies, which is after it has
// signed for seconds. And the factors of a key are never longer than their product.
bool takes_too_long(ByteView modulus, ByteView exponent, ByteView p, ByteView q) {
    const auto bits = [](ByteView magnitude) { return BN_num_bits(number(magnitude).get()); };
    const int size = bits(modulus);
    // The product of two numbers has as many bits as both together, or one less, hence the 1 to
    // spare: 3 (2 bits) times 5 (3 bits) is 15 (4 bits), and 2 + 3 is just allowed.
    return (size > OPENSSL_RSA_SMALL_MODULUS_BITS && bits(exponent) > OPENSSL_RSA_MAX_PUBEXP_BITS) ||
           bits(exponent) > size || bits(p) + bits(q) > size + 1;
}

Pkey make_rsa_key(wire::Reader& fields) {
    ByteView numbers[6];
    for (auto& number : numbers) {
        number = fields.string();
        // An empty field is zero and a set top bit means a negative number; an RSA key has
        // neither. The extra byte leaves room for the zero in front of a 2048-byte number whose
        // top bit is set. This comes before the arithmetic below, which takes longer the longer
        // the numbers are.
        if (number.empty() || number[0] >= 0x80 || number.size() > largest_number + 1)
            return nullptr;
    }
    const auto [n, e, d, coefficient, p, q] = numbers;
    if (takes_too_long(n, e, p, q))
        return nullptr;
    // SSH's form lacks the two reduced exponents, so they are worked out from d.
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
    // The curve is named twice, by the algorithm and by this field, and both must agree.
    if (curve != algorithm.curve || point.empty() || scalar.empty())
        return nullptr;
    return Parameters()
        .text(OSSL_PKEY_PARAM_GROUP_NAME, algorithm.group)
        .bytes(OSSL_PKEY_PARAM_PUB_KEY, point)
        .number(OSSL_PKEY_PARAM_PRIV_KEY, scalar)
        .make_key("EC");
}

// With zeros in front, the highest byte first. Zero when the key has no such number, or too large a one.
SecureBytes number_of(const EVP_PKEY* key, const char* name) {
    SecureBytes bytes(largest_number);
    OSSL_PARAM wanted[] = {OSSL_PARAM_construct_BN(name, bytes.data(), bytes.size()), OSSL_PARAM_END};
    EVP_PKEY_get_params(key, wanted);
    std::ranges::reverse(bytes);
    return bytes;
}

// Writes the numbers in the order of `names`, which must be that of the SSH form. One missing
// number empties the whole result, so a public key, or an RSA key without its factors, gives
// nothing.
SecureBytes fields_of_numbers(const EVP_PKEY* key, std::string_view algorithm,
                              std::initializer_list<const char*> names) {
    auto fields = make_fields(algorithm, {});
    for (const auto* name : names) {
        const auto number = number_of(key, name);
        if (std::ranges::all_of(number, [](std::uint8_t byte) { return byte == 0; }))
            return {};
        wire::put_integer(fields, number);
    }
    return fields;
}

SecureBytes fields_of_ecdsa_key(const EVP_PKEY* key) {
    char group[80];
    if (!EVP_PKEY_get_group_name(key, group, sizeof group, nullptr))
        return {};
    for (const auto& algorithm : algorithms) {
        // Numeric ids are compared because a curve can have several names: P-256 is also
        // prime256v1.
        if (algorithm.kind != Kind::ecdsa || EC_curve_nist2nid(algorithm.group) != OBJ_txt2nid(group))
            continue;
        // Bits rounded up to bytes: 521 gives 528 / 8 = 66, so a P-521 point takes 1 + 2 * 66 =
        // 133 bytes. Both coordinates keep this width, zeros in front included.
        const auto size = static_cast<std::size_t>(EVP_PKEY_get_bits(key) + 7) / 8;
        Bytes point{4}; // this first byte says that both coordinates follow
        for (const auto* name : {OSSL_PKEY_PARAM_EC_PUB_X, OSSL_PKEY_PARAM_EC_PUB_Y})
            wire::put(point, ByteView(number_of(key, name)).last(size));
        auto fields = make_fields(algorithm.name, {as_bytes(algorithm.curve), point});
        wire::put_integer(fields, number_of(key, OSSL_PKEY_PARAM_PRIV_KEY));
        return fields;
    }
    return {};
}

// A key that holds just the public half has no seed to give, and the result is empty.
SecureBytes fields_of_ed25519_key(const EVP_PKEY* key) {
    SecureBytes seed(32);
    auto size = seed.size();
    return EVP_PKEY_get_raw_private_key(key, seed.data(), &size) ? make_ed25519_fields(seed.as_array())
                                                                 : SecureBytes();
}

} // namespace

Pkey to_openssl(ByteView fields) {
    wire::Reader reader(fields);
    const auto* algorithm = find_algorithm(reader.text());
    // Whatever is not RSA is read with the ECDSA layout.
    return algorithm->kind == Kind::rsa ? make_rsa_key(reader) : make_ecdsa_key(reader, *algorithm);
}

SecureBytes from_openssl(const EVP_PKEY* key) {
    switch (EVP_PKEY_get_base_id(key)) {
    case EVP_PKEY_RSA:
        // The coefficient stands before the factors, the order in which make_rsa_key() reads them
        // back.
        return fields_of_numbers(key, "ssh-rsa",
                                 {OSSL_PKEY_PARAM_RSA_N, OSSL_PKEY_PARAM_RSA_E, OSSL_PKEY_PARAM_RSA_D,
                                  OSSL_PKEY_PARAM_RSA_COEFFICIENT1, OSSL_PKEY_PARAM_RSA_FACTOR1,
                                  OSSL_PKEY_PARAM_RSA_FACTOR2});
    case EVP_PKEY_DSA:
        return fields_of_numbers(key, "ssh-dss",
                                 {OSSL_PKEY_PARAM_FFC_P, OSSL_PKEY_PARAM_FFC_Q, OSSL_PKEY_PARAM_FFC_G,
                                  OSSL_PKEY_PARAM_PUB_KEY, OSSL_PKEY_PARAM_PRIV_KEY});
    case EVP_PKEY_EC: return fields_of_ecdsa_key(key);
    case EVP_PKEY_ED25519: return fields_of_ed25519_key(key);
    default: return {};
    }
}

} // namespace velith::ssh::keys
