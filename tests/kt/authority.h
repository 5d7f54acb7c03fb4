/*
 * Builds keys, certificates and signed certificate timestamps with OpenSSL. A certificate begins
 * in draft, gets its extensions from add_extension and, for a leaf, its timestamps from
 * add_timestamps, and signed_by then signs it and returns the DER form. That order is needed: each
 * signature covers the certificate as it stands, so a later change would no longer match it. The
 * drafts are changed in place throughout.
 */
#pragma once

#include "crypto/primitives.h"
#include "kt/epoch/epoch.h"
#include "kt/epoch/x509.h"
#include "utils/base64.h"
#include "utils/hex.h"

#include <fmt/format.h>
#include <openssl/x509v3.h>

// Certificates for epochs, as a public authority and the Certificate Transparency logs would make them.
namespace velith::kt::epoch {

struct Key {
    // Returns the public key in DER. The first call only measures, and the second writes and moves
    // its pointer forward, so it gets a copy of the start address.
    Bytes info() const {
        Bytes der(i2d_PUBKEY(key.get(), nullptr));
        auto* out = der.data();
        i2d_PUBKEY(key.get(), &out);
        return der;
    }

    // The size asked for is the largest possible. An ECDSA signature varies by a few bytes, so the
    // buffer is cut to what was written.
    Bytes sign(ByteView message) const {
        const Owned<EVP_MD_CTX, EVP_MD_CTX_free> context(EVP_MD_CTX_new());
        Bytes signature(EVP_PKEY_get_size(key.get()));
        auto size = signature.size();
        EVP_DigestSignInit(context.get(), nullptr, EVP_sha256(), nullptr, key.get());
        EVP_DigestSign(context.get(), signature.data(), &size, message.data(), message.size());
        signature.resize(size);
        return signature;
    }

    // Shared, so that copies of a Key mean the same key pair and it is freed once. Each newly made
    // Key draws its own pair.
    std::shared_ptr<EVP_PKEY> key{EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", "P-256"), EVP_PKEY_free};
};

struct Party : Key {
    explicit Party(std::string name) : name(std::move(name)) {}

    std::string name;
};

inline void add_extension(X509& certificate, const char* name, const std::string& value) {
    const Owned<X509_EXTENSION, X509_EXTENSION_free> extension(
        X509V3_EXT_nconf(nullptr, nullptr, name, value.c_str()));
    // Throws if the value does not parse, so a test does not go on with a certificate that lacks
    // the extension. The certificate takes a copy, and the owned one is freed here.
    if (!extension || !X509_add_ext(&certificate, extension.get(), -1))
        throw std::runtime_error("no extension " + value);
}

inline Certificate draft(const Party& subject, const Party& issuer, std::int64_t not_before) {
    Certificate certificate(X509_new());
    X509_set_version(certificate.get(), X509_VERSION_3);
    ASN1_INTEGER_set(X509_get_serialNumber(certificate.get()), 7);
    // Both names are the certificate's own objects, so adding the entry changes it directly.
    for (const auto& [name, party] : {std::pair(X509_get_subject_name(certificate.get()), &subject),
                                      std::pair(X509_get_issuer_name(certificate.get()), &issuer)})
        X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_UTF8, as_bytes(party->name).data(), -1, -1, 0);
    ASN1_TIME_set(X509_getm_notBefore(certificate.get()), not_before);
    ASN1_TIME_set(X509_getm_notAfter(certificate.get()), not_before + 90 * 86'400);
    X509_set_pubkey(certificate.get(), subject.key.get());
    return certificate;
}

// Writes the signature into the certificate itself. It may be called again after a change, and
// then replaces the earlier signature.
inline Bytes signed_by(const Party& issuer, X509& certificate) {
    X509_sign(&certificate, issuer.key.get(), EVP_sha256());
    Bytes der(i2d_X509(&certificate, nullptr));
    auto* out = der.data();
    i2d_X509(&certificate, &out);
    return der;
}

inline Bytes authority_certificate(const Party& subject, const Party& issuer, std::int64_t not_before) {
    const auto certificate = draft(subject, issuer, not_before);
    add_extension(*certificate, "basicConstraints", "critical,CA:TRUE");
    return signed_by(issuer, *certificate);
}

// Cuts the Base64 into lines of 64: 100 bytes make 136 characters, in lines of 64, 64 and 8. These
// end in CRLF but the frame lines in LF, so a reader has to accept both.
inline std::string pem(ByteView der, std::string_view label = "CERTIFICATE") {
    const auto body = base64::encode(der);
    std::string text = fmt::format("-----BEGIN {}-----\n", label);
    for (std::size_t at = 0; at < body.size(); at += 64)
        text += body.substr(at, 64) + "\r\n";
    return text + fmt::format("-----END {}-----\n", label);
}

struct Timestamp {
    Key log;
    std::uint64_t time; // in milliseconds
    // Signs in place of the log, while the timestamp still carries the log's id, so the signature
    // does not match.
    std::optional<Key> forger = {};
};

// RFC 6962, section 3.2: the logs sign the certificate as it is before their timestamps go in.
inline void add_timestamps(X509& leaf, const Party& issuer, const std::vector<Timestamp>& timestamps) {
    // Signing fills in the signature algorithm, which is part of the bytes taken below. The result
    // is dropped, as the caller signs again once the timestamps are in. Other extensions must be
    // added before this, or the logs' signatures would not cover them.
    signed_by(issuer, leaf);
    Bytes tbs(i2d_re_X509_tbs(&leaf, nullptr));
    auto* out = tbs.data();
    i2d_re_X509_tbs(&leaf, &out);
    // Puts a two-byte length before the data: "abcd12" becomes "0003abcd12".
    const auto with_length = [](const std::string& hex) {
        return fmt::format("{:04x}{}", hex.size() / 2, hex);
    };
    std::string list;
    for (const auto& [log, time, forger] : timestamps) {
        // The certificate's length takes three bytes here, so "00" goes before the two from
        // with_length. This holds for less than 65'536 bytes.
        const auto data = fmt::format("0000{:016x}0001{}00{}0000", time,
                                      to_hex(crypto::sha256(issuer.info())), with_length(to_hex(tbs)));
        const auto signature = forger.value_or(log).sign(hex::decode(data).value());
        // One entry, with its own length: version, log id, time, no extensions, then SHA-256 with
        // RSA or ECDSA according to the key. The id is the hash of the log's public key, whoever
        // signs.
        list += with_length(fmt::format("00{}{:016x}000004{}{}", to_hex(crypto::sha256(log.info())), time,
                                        EVP_PKEY_is_a(log.key.get(), "RSA") ? "01" : "03",
                                        with_length(to_hex(signature))));
    }
    // The whole list gets a length too, and is wrapped in an octet string inside the extension.
    add_extension(leaf, "1.3.6.1.4.1.11129.2.4.2", "ASN1:FORMAT:HEX,OCTETSTRING:" + with_length(list));
}

} // namespace velith::kt::epoch
