/*
 * Checks that an epoch of the log was publicly committed to by a web certificate. The epoch's hash
 * must follow from the previous one and the new root, and a certificate chain must lead to one of
 * the given anchors. The leaf's DNS names must spell out that hash, its start must lie near the
 * issuance time, and its certificate timestamps must satisfy the rule on operators. The first
 * failed check ends the work and gives the error.
 */
#include "kt/epoch/epoch.h"

#include "crypto/primitives.h"
#include "kt/epoch/der.h"
#include "kt/epoch/scts.h"
#include "utils/text.h"

#include <ctime>
#include <fmt/core.h>
#include <openssl/err.h>
#include <openssl/x509v3.h>

namespace velith::kt::epoch {

namespace {

// Frees the certificates along with the stack, so a stack held this way owns what is pushed onto
// it.
void free_certificates(STACK_OF(X509) * certificates) {
    sk_X509_pop_free(certificates, X509_free);
}

using Certificates = Owned<STACK_OF(X509), free_certificates>;

bool is_distrusted(const Trust& trust, const X509& certificate) {
    const auto key_info = public_key_info(certificate);
    const auto key = content_of(key_info);
    // A key that can't be read counts as distrusted. The comparison covers the content of the key
    // info without its outer tag and length, so the distrusted keys must be given in that form.
    return !key || std::ranges::any_of(trust.distrusted_keys, [&](const Bytes& distrusted) {
        return std::ranges::equal(distrusted, *key);
    });
}

// Leaves out certificates with distrusted keys, so that OpenSSL finds another path where there is one.
Certificates usable(const Trust& trust, std::span<const Bytes> offered) {
    Certificates certificates(sk_X509_new_null());
    // A push returns 0 on failure. Ownership is released just after a push that worked; otherwise
    // the certificate is freed here. Those that don't parse are skipped, which can make the path
    // fail but can't make it pass.
    for (const auto& der : offered)
        if (auto certificate = parse_certificate(der); certificate && !is_distrusted(trust, *certificate) &&
                                                       sk_X509_push(certificates.get(), certificate.get()))
            certificate.release();
    return certificates;
}

// RFC 5280, as for a TLS server but without revocation.
Result<void, EpochError> verify_path(const Trust& trust, X509& leaf, std::span<const Bytes> intermediates,
                                     std::uint64_t now) {
    // The leaf isn't part of either filtered list, so it needs a check of its own.
    if (is_distrusted(trust, leaf))
        return Fail(EpochError::Chain("the leaf's key is distrusted"));
    if (X509_get_extension_flags(&leaf) & EXFLAG_CA)
        return Fail(EpochError::Chain("the leaf is a certification authority"));
    // Anchors are filtered as well: a distrusted key ends no path, even when it is listed as an
    // anchor.
    const auto anchors = usable(trust, trust.anchors);
    const auto offered = usable(trust, intermediates);
    // Without a store, nothing but the anchors is trusted: no file or folder of the system is looked at.
    const Owned<X509_STORE_CTX, X509_STORE_CTX_free> context(X509_STORE_CTX_new());
    if (!context || !X509_STORE_CTX_init(context.get(), nullptr, &leaf, offered.get()))
        return Fail(EpochError::Chain("out of memory"));
    // The context borrows both stacks without taking ownership. They are declared before it and so
    // are destroyed after it.
    X509_STORE_CTX_set0_trusted_stack(context.get(), anchors.get());
    auto* parameters = X509_STORE_CTX_get0_param(context.get());
    // Validity is judged at the caller's time, not by the system clock that OpenSSL would use by
    // default.
    X509_VERIFY_PARAM_set_time(parameters, static_cast<std::time_t>(now));
    X509_VERIFY_PARAM_set_purpose(parameters, X509_PURPOSE_SSL_SERVER);
    X509_VERIFY_PARAM_set_flags(parameters, X509_V_FLAG_PARTIAL_CHAIN); // an anchor needn't be self-signed
    X509_VERIFY_PARAM_set_auth_level(parameters, 2);                    // no SHA-1, no RSA below 2048 bits
    // Success is exactly 1. Both 0 and negative results are failures.
    if (X509_verify_cert(context.get()) != 1)
        return Fail(
            EpochError::Chain(X509_verify_cert_error_string(X509_STORE_CTX_get_error(context.get()))));
    return {};
}

// Collects the names in lower case, with repeated ones kept, so that verify_names notices a name
// that appears twice. Entries of other types, such as IP addresses, are passed over.
Result<std::multiset<std::string>, EpochError> dns_names(const X509& leaf) {
    const Owned<GENERAL_NAMES, GENERAL_NAMES_free> names(
        static_cast<GENERAL_NAMES*>(X509_get_ext_d2i(&leaf, NID_subject_alt_name, nullptr, nullptr)));
    // OpenSSL gives null when the extension is absent, appears more than once or can't be decoded.
    if (!names)
        return Fail(EpochError::Decode("SAN"));
    std::multiset<std::string> found;
    for (int i = 0; i < sk_GENERAL_NAME_num(names.get()); ++i)
        if (const auto* name = sk_GENERAL_NAME_value(names.get(), i); name->type == GEN_DNS)
            found.insert(text::ascii_lower(as_text(
                ByteView(ASN1_STRING_get0_data(name->d.dNSName), ASN1_STRING_length(name->d.dNSName)))));
    return found;
}

// Ties the certificate to this epoch through its names. With id 7 and the domain Example.org the
// base is 7.1.example.org. The names are then epoch.7.1.example.org and one that puts the two
// halves of the hash and the issuance time before the base.
Result<void, EpochError> verify_names(X509& leaf, const CommittedEpoch& epoch, std::string_view domain) {
    const auto base = fmt::format("{}.1.{}", epoch.id, text::ascii_lower(domain));
    const auto hash = to_hex(epoch.chain_hash);
    const auto epoch_name = "epoch." + base;
    // A label of a DNS name has room for only half of the hash.
    const auto commitment_name =
        fmt::format("{}.{}.{}.{}", hash.substr(0, 32), hash.substr(32), epoch.issuance_time, base);
    // The subject's common name is ignored. The comparison wants exactly these two DNS names, so
    // one more, one fewer or a repeated one fails.
    if (X509_check_host(&leaf, epoch_name.data(), epoch_name.size(), X509_CHECK_FLAG_NEVER_CHECK_SUBJECT,
                        nullptr) != 1 ||
        TRY(dns_names(leaf)) != std::multiset{commitment_name, epoch_name})
        return Fail(EpochError::Names());
    return {};
}

bool begins_within_a_day(const X509& leaf, std::uint64_t time) {
    std::tm not_before{};
    // Both times are seconds in UTC, and the start may lie on either side. For an issuance time of
    // 1,000,000, starts from 913,600 to 1,086,400 pass. The cast to a signed type lets the
    // difference go below zero.
    return ASN1_TIME_to_tm(X509_get0_notBefore(&leaf), &not_before) == 1 &&
           std::abs(::timegm(&not_before) - static_cast<std::int64_t>(time)) <= 86'400;
}

// Needs at least two certificates in the chain, the leaf and then its issuer.
// verify_committed_epoch makes sure of that before it calls.
Result<void, EpochError> verify_certificates(const Trust& trust, const CommittedEpoch& epoch,
                                             std::span<const Bytes> chain, std::string_view domain,
                                             std::uint64_t now) {
    const auto leaf = parse_certificate(chain[0]);
    if (!leaf)
        return Fail(EpochError::Chain("the leaf does not parse"));
    TRY(verify_path(trust, *leaf, chain.subspan(1), now));
    TRY(verify_names(*leaf, epoch, domain));
    if (!begins_within_a_day(*leaf, epoch.issuance_time))
        return Fail(EpochError::NotBefore());
    // The issuer goes along because the signature of an embedded timestamp also covers a hash of
    // the issuer's key (RFC 6962).
    const auto operators = sct_operators(trust, *leaf, chain[0], chain[1], epoch.issuance_time);
    if (!operators)
        return Fail(EpochError::Decode(operators.error()));
    if (operators->names.size() < 2)
        return Fail(EpochError::Scts(std::to_string(operators->names.size())));
    // Two operators aren't enough when none of the logs is current. The error then says 0,
    // whatever number of operators was found.
    if (!operators->has_current_log)
        return Fail(EpochError::Scts("0"));
    return {};
}

} // namespace

Result<void, EpochError> verify_committed_epoch(const Trust& trust, const CommittedEpoch& epoch,
                                                std::string_view domain, std::uint64_t now) {
    // The chain hash is SHA-256 over the previous chain hash followed by the root hash, in this
    // order. Each epoch thereby commits to the ones before it.
    Bytes link(epoch.previous_chain_hash.begin(), epoch.previous_chain_hash.end());
    link.insert(link.end(), epoch.root_hash.begin(), epoch.root_hash.end());
    if (crypto::sha256(link) != epoch.chain_hash)
        return Fail(EpochError::ChainHash());
    const auto chain = read_pem_certificates(epoch.certificate);
    if (!chain)
        return Fail(EpochError::Decode("PEM"));
    if (chain->size() < 2)
        return Fail(EpochError::Decode("a chain needs the leaf and its issuer"));
    // The result is kept instead of returned at once, so that the error queue is emptied after a
    // failure too.
    const auto verified = verify_certificates(trust, epoch, *chain, domain, now);
    // TLS may run on this thread next, and would take errors left in OpenSSL's queue for its own.
    ERR_clear_error();
    return verified;
}

} // namespace velith::kt::epoch
