#include "ssh_keys/pem.h"

#include "ssh_keys/armour.h"
#include "ssh_keys/derivation_cost.h"
#include "ssh_keys/openssl_key.h"
#include "utils/base64.h"
#include "utils/text.h"

#include <algorithm>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/pkcs12.h>
#include <openssl/x509.h>

namespace velith::ssh::keys {

namespace {

using crypto::SecureBytes;

constexpr std::uint64_t most_pbkdf2_rounds = 10'000'000;
// The limits of scrypt, in blocks of 128 bytes: the memory that OpenSSL allows, and 16 passes over that much.
constexpr std::uint64_t most_scrypt_memory = 262'144;
constexpr std::uint64_t most_scrypt_work = 16 * most_scrypt_memory;
// The limits of DSA keys, in bytes with DER headers. A real exponent has 35, a real key less than 1,000.
constexpr int largest_dsa_exponent = 128;
constexpr int largest_dsa_key = 8192;

using Encrypted = std::unique_ptr<X509_SIG, Freed<X509_SIG_free>>;
using Pkcs8 = std::unique_ptr<PKCS8_PRIV_KEY_INFO, Freed<PKCS8_PRIV_KEY_INFO_free>>;

std::uint64_t number(const ASN1_INTEGER* integer) {
    std::uint64_t value = 0;
    return ASN1_INTEGER_get_uint64(&value, integer) ? value : UINT64_MAX;
}

template <class Parameters, auto free>
auto parameters_of(const X509_ALGOR* algorithm, const ASN1_ITEM* item) {
    return std::unique_ptr<Parameters, Freed<free>>(
        static_cast<Parameters*>(ASN1_TYPE_unpack_sequence(item, algorithm->parameter)));
}

bool is_too_much_work(const X509_ALGOR* derivation) {
    switch (OBJ_obj2nid(derivation->algorithm)) {
    case NID_pbes2: {
        const auto both = parameters_of<PBE2PARAM, PBE2PARAM_free>(derivation, ASN1_ITEM_rptr(PBE2PARAM));
        // PBES2 never contains PBES2, and thousands of them inside each other would use up the stack.
        return both && OBJ_obj2nid(both->keyfunc->algorithm) != NID_pbes2 && is_too_much_work(both->keyfunc);
    }
    case NID_id_pbkdf2: {
        const auto own =
            parameters_of<PBKDF2PARAM, PBKDF2PARAM_free>(derivation, ASN1_ITEM_rptr(PBKDF2PARAM));
        return own && number(own->iter) > most_pbkdf2_rounds;
    }
    case NID_id_scrypt: {
        const auto own =
            parameters_of<SCRYPT_PARAMS, SCRYPT_PARAMS_free>(derivation, ASN1_ITEM_rptr(SCRYPT_PARAMS));
        std::uint64_t memory = 0;
        std::uint64_t work = 0;
        return own && (__builtin_mul_overflow(number(own->costParameter), number(own->blockSize), &memory) ||
                       __builtin_mul_overflow(memory, number(own->parallelizationParameter), &work) ||
                       memory >= most_scrypt_memory || work > most_scrypt_work);
    }
    default: {
        const auto own = parameters_of<PBEPARAM, PBEPARAM_free>(derivation, ASN1_ITEM_rptr(PBEPARAM));
        return own && number(own->iter) > most_pbkdf2_rounds;
    }
    }
}

// A wrong passphrase, unless OpenSSL doesn't know the cipher any more.
OpeningFailure decryption_failure() {
    while (const auto fault = ERR_get_error())
        if (ERR_GET_LIB(fault) == ERR_LIB_EVP && ERR_GET_REASON(fault) == ERR_R_UNSUPPORTED)
            return {"The key's encryption is not supported", "Unsupported cipher"};
    return OpeningFailure::wrong_passphrase();
}

// OpenSSL works out the public half of a DSA or Diffie-Hellman key while it reads it: for hours, when the
// numbers are long enough. SSH has no Diffie-Hellman keys.
bool takes_too_long(const PKCS8_PRIV_KEY_INFO* info) {
    const ASN1_OBJECT* kind = nullptr;
    int exponent_size = 0;
    const unsigned char* exponent = nullptr;
    PKCS8_pkey_get0(&kind, &exponent, &exponent_size, nullptr, info);
    const int type = EVP_PKEY_type(OBJ_obj2nid(kind));
    return type == EVP_PKEY_DH || type == EVP_PKEY_DHX ||
           (type == EVP_PKEY_DSA && (exponent_size > largest_dsa_exponent ||
                                     i2d_PKCS8_PRIV_KEY_INFO(info, nullptr) > largest_dsa_key));
}

Result<Pkey, OpeningFailure> read_pkcs8(const Pkcs8& info) {
    if (takes_too_long(info.get()))
        return Fail(OpeningFailure::unsupported_kind());
    return Pkey(EVP_PKCS82PKEY(info.get()));
}

Result<Pkey, OpeningFailure> open_pkcs8(ByteView body, std::optional<std::string_view> passphrase) {
    const auto* at = body.data();
    const Encrypted encrypted(d2i_X509_SIG(nullptr, &at, static_cast<long>(body.size())));
    if (!encrypted)
        return Fail(OpeningFailure::damaged("Unreadable DER"));
    const X509_ALGOR* derivation = nullptr;
    X509_SIG_get0(encrypted.get(), &derivation, nullptr);
    if (is_too_much_work(derivation))
        return Fail(OpeningFailure{std::string(too_much_work), std::string(too_much_work)});
    if (!passphrase)
        return Fail(OpeningFailure::without_passphrase());
    const Pkcs8 info(
        PKCS8_decrypt(encrypted.get(), passphrase->data(), static_cast<int>(passphrase->size())));
    if (!info)
        return Fail(decryption_failure());
    return read_pkcs8(info);
}

// Old PEM files name their encryption in headers above the body. Without a passphrase OpenSSL would ask for
// one on the terminal, so this fails before.
Result<void, OpeningFailure> decrypt_body(std::string headers, SecureBytes& body,
                                          std::optional<std::string_view> passphrase) {
    EVP_CIPHER_INFO cipher{};
    if (!PEM_get_EVP_CIPHER_INFO(headers.data(), &cipher))
        return Fail(OpeningFailure::damaged("Unreadable headers"));
    if (!passphrase)
        return Fail(OpeningFailure::without_passphrase());
    const auto hand_over = [](char* buffer, int size, int, void* text) {
        const auto& passphrase = *static_cast<const std::string_view*>(text);
        if (passphrase.size() > static_cast<std::size_t>(size))
            return -1;
        return static_cast<int>(passphrase.copy(buffer, passphrase.size()));
    };
    auto size = static_cast<long>(body.size());
    if (!PEM_do_header(&cipher, body.data(), &size, hand_over, &*passphrase))
        return Fail(decryption_failure());
    body.resize(static_cast<std::size_t>(size));
    return {};
}

struct Body {
    std::string headers; // only when the body is encrypted in the older form
    SecureBytes bytes;
};

std::optional<Body> read_body(std::string_view inside) {
    Body body;
    inside = text::trim(inside);
    if (inside.starts_with("Proc-Type:")) {
        const auto end = std::min(inside.find("\n\n"), inside.size());
        body.headers = std::string(inside.substr(0, end)).append("\n");
        inside.remove_prefix(end);
    }
    auto bytes = base64::decode<SecureBytes>(squeeze(inside).view());
    if (!bytes)
        return std::nullopt;
    body.bytes = std::move(*bytes);
    return body;
}

Result<Pkey, OpeningFailure> read_plain(std::string_view label, ByteView body) {
    const auto* at = body.data();
    const auto size = static_cast<long>(body.size());
    // PKCS#8 is tried under every label: d2i_PrivateKey() below would read it too, but without the check for
    // long numbers.
    if (const Pkcs8 info{d2i_PKCS8_PRIV_KEY_INFO(nullptr, &at, size)})
        return read_pkcs8(info);
    if (label == "PRIVATE KEY")
        return Pkey();
    at = body.data();
    const int kind = label.starts_with("RSA")   ? EVP_PKEY_RSA
                     : label.starts_with("DSA") ? EVP_PKEY_DSA
                                                : EVP_PKEY_EC;
    return Pkey(d2i_PrivateKey(kind, nullptr, &at, size));
}

} // namespace

Result<ForeignKey, OpeningFailure> open_pem(std::string_view text,
                                            std::optional<std::string_view> passphrase) {
    ERR_clear_error();
    const auto armour = private_armour(text);
    auto body = armour ? read_body(armour->inside) : std::nullopt;
    if (!body)
        return Fail(OpeningFailure::damaged("Unreadable lines"));
    const bool is_encrypted_pkcs8 = armour->label == "ENCRYPTED PRIVATE KEY";
    const bool is_encrypted = is_encrypted_pkcs8 || !body->headers.empty();
    if (!body->headers.empty())
        TRY(decrypt_body(body->headers, body->bytes, passphrase));
    const auto key = TRY(is_encrypted_pkcs8 ? open_pkcs8(body->bytes, passphrase)
                                            : read_plain(armour->label, body->bytes));
    // A wrong passphrase may seem right by chance, and leaves bytes that are no key.
    if (!key)
        return Fail(is_encrypted ? OpeningFailure::wrong_passphrase()
                                 : OpeningFailure::damaged("Unreadable numbers"));
    auto fields = from_openssl(key.get());
    if (fields.empty())
        return Fail(OpeningFailure::unsupported_kind());
    auto parsed = ParsedKey::from_fields(std::move(fields));
    if (!parsed)
        return Fail(OpeningFailure::damaged(parsed.error()));
    return ForeignKey{std::move(*parsed), is_encrypted};
}

} // namespace velith::ssh::keys
