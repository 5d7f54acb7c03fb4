/*
 * Tells which log operators have vouched for a certificate through the timestamps embedded in it.
 * sct_operators rebuilds the bytes the logs signed: it takes the leaf's DER apart, leaves out the
 * extension with the timestamps, and wraps the rest again. Each timestamp is then matched to a
 * known log by id, held against the issuance time, and verified with that log's key. One that
 * fails is skipped without an error, so the caller has to judge whether the operators returned are
 * enough.
 */
#include "kt/epoch/scts.h"

#include "crypto/primitives.h"
#include "kt/epoch/der.h"

#include <openssl/ct.h>
#include <openssl/x509v3.h>

namespace velith::kt::epoch {

namespace {

constexpr std::uint8_t extensions_tag = 0xa3;
// 1.3.6.1.4.1.11129.2.4.2
constexpr std::uint8_t sct_list_oid[] = {0x06, 0x0a, 0x2b, 0x06, 0x01, 0x04,
                                         0x01, 0xd6, 0x79, 0x02, 0x04, 0x02};

void append(Bytes& out, ByteView bytes) {
    out.insert(out.end(), bytes.begin(), bytes.end());
}

std::optional<std::vector<ByteView>> sequence_of(ByteView element) {
    return content_of(element).and_then(children);
}

// Leaving the list out shortens both the outer tag's content and the SEQUENCE inside it, so both
// get new lengths. The other extensions are copied byte for byte and in order, as the signature
// covers their exact encoding.
std::optional<Bytes> without_sct_list(ByteView extensions_element) {
    const auto extensions = content_of(extensions_element, extensions_tag).and_then(sequence_of);
    if (!extensions)
        return std::nullopt;
    Bytes kept;
    for (const auto extension : *extensions) {
        const auto fields = sequence_of(extension);
        if (!fields || fields->empty())
            return std::nullopt;
        // The first field is the whole OID element, which is why sct_list_oid starts with a tag
        // and a length.
        if (!std::ranges::equal(fields->front(), sct_list_oid))
            append(kept, extension);
    }
    return wrap(extensions_tag, wrap(sequence_tag, kept));
}

// What the public logs signed (RFC 6962, section 3.2): the TBSCertificate before their timestamps were added.
std::optional<Bytes> precertificate_tbs(ByteView certificate) {
    // The TBSCertificate is the first element; the signature algorithm and the signature after it
    // are not part of what the logs signed.
    const auto parts = sequence_of(certificate);
    const auto fields = parts && !parts->empty() ? sequence_of(parts->front()) : std::nullopt;
    if (!fields)
        return std::nullopt;
    Bytes content;
    for (const auto field : *fields) {
        const auto kept =
            field[0] == extensions_tag ? without_sct_list(field) : Bytes(field.begin(), field.end());
        if (!kept)
            return std::nullopt;
        append(content, *kept);
    }
    return wrap(sequence_tag, content);
}

// Adapts OpenSSL's get0 functions, which lend a pointer into the SCT. The view is valid only as
// long as the SCT is.
ByteView bytes_of(const SCT& sct, std::size_t (*get)(const SCT*, unsigned char**)) {
    unsigned char* data = nullptr;
    const auto size = get(&sct, &data);
    return {data, size};
}

// The layout must match what the log signed to the byte, so the casts here fix the width of each
// number.
Bytes signed_data(const SCT& sct, const crypto::Digest& issuer_key_hash, ByteView tbs) {
    Bytes data{0, 0}; // version 1, signature type: certificate timestamp
    append_big_endian(data, std::uint64_t{SCT_get_timestamp(&sct)});
    append_big_endian(data, std::uint16_t{1}); // entry type: precertificate
    append(data, issuer_key_hash);
    // This length takes three bytes: 70,000 is 0x011170, so 0x01 goes first and 0x1170 follows.
    data.push_back(static_cast<std::uint8_t>(tbs.size() >> 16));
    append_big_endian(data, static_cast<std::uint16_t>(tbs.size()));
    append(data, tbs);
    const auto extensions = bytes_of(sct, SCT_get0_extensions);
    append_big_endian(data, static_cast<std::uint16_t>(extensions.size()));
    append(data, extensions);
    return data;
}

// The SCT names the algorithm, but OpenSSL picks the scheme from the key. Without this check, an
// SCT could name one algorithm and be verified with another.
bool fits_algorithm(const EVP_PKEY& key, int algorithm) {
    if (algorithm == NID_sha256WithRSAEncryption)
        return EVP_PKEY_is_a(&key, "RSA") && EVP_PKEY_get_bits(&key) >= 2048 &&
               EVP_PKEY_get_bits(&key) <= 8192;
    char curve[32] = "";
    return algorithm == NID_ecdsa_with_SHA256 &&
           EVP_PKEY_get_group_name(&key, curve, sizeof curve, nullptr) &&
           curve == std::string_view(SN_X9_62_prime256v1);
}

bool is_signed_by(const SCT& sct, const CtLog& log, ByteView data) {
    // d2i_PUBKEY moves the pointer it is given, so it gets a local one.
    const auto* der = log.key.data();
    const Owned<EVP_PKEY, EVP_PKEY_free> key(d2i_PUBKEY(nullptr, &der, static_cast<long>(log.key.size())));
    const Owned<EVP_MD_CTX, EVP_MD_CTX_free> context(EVP_MD_CTX_new());
    const auto signature = bytes_of(sct, SCT_get0_signature);
    // The null checks must come before the key is dereferenced. OpenSSL returns 1 for success and
    // may return negative numbers for errors, so the results are compared with 1.
    return key && context && fits_algorithm(*key, SCT_get_signature_nid(&sct)) &&
           EVP_DigestVerifyInit(context.get(), nullptr, EVP_sha256(), nullptr, key.get()) == 1 &&
           EVP_DigestVerify(context.get(), signature.data(), signature.size(), data.data(), data.size()) == 1;
}

// Timestamps and retired_at are in milliseconds, issuance_time in seconds. An issuance time of
// 1,000 admits 1,000,000 to 4,600,000, both included; a timestamp at the very moment of retirement
// no longer counts.
bool counts_at(const CtLog& log, std::uint64_t timestamp, std::uint64_t issuance_time) {
    return (!log.retired_at || timestamp < *log.retired_at) && timestamp >= issuance_time * 1000 &&
           timestamp <= (issuance_time + 3600) * 1000;
}

} // namespace

Result<SctOperators, const char*> sct_operators(const Trust& trust, const X509& leaf, ByteView leaf_der,
                                                ByteView issuer_der, std::uint64_t issuance_time) {
    const auto issuer = parse_certificate(issuer_der);
    if (!issuer)
        return Fail("issuer");
    const auto issuer_key_hash = crypto::sha256(public_key_info(*issuer));
    const auto tbs = precertificate_tbs(leaf_der);
    if (!tbs)
        return Fail("TBS");
    // Null when the certificate has no such extension or it doesn't decode. sk_SCT_num then gives
    // -1, the loop doesn't run, and the result has no operators.
    const Owned<STACK_OF(SCT), SCT_LIST_free> scts(
        static_cast<STACK_OF(SCT)*>(X509_get_ext_d2i(&leaf, NID_ct_precert_scts, nullptr, nullptr)));
    SctOperators operators;
    for (int i = 0; i < sk_SCT_num(scts.get()); ++i) {
        const SCT& sct = *sk_SCT_value(scts.get(), i);
        const auto id = crypto::as_fixed<crypto::Digest>(bytes_of(sct, SCT_get0_log_id));
        const auto log = id ? std::ranges::find(trust.ct_logs, *id, &CtLog::id) : trust.ct_logs.end();
        // The test against end() must stay first, as the other two dereference the log.
        if (log == trust.ct_logs.end() || !counts_at(*log, SCT_get_timestamp(&sct), issuance_time) ||
            !is_signed_by(sct, *log, signed_data(sct, issuer_key_hash, *tbs)))
            continue;
        // A set, so two logs of one operator count once.
        operators.names.insert(log->operator_name);
        operators.has_current_log |= !log->retired_at;
    }
    return operators;
}

} // namespace velith::kt::epoch
