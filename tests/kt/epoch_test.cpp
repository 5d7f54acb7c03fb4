/*
 * Exercises the check that an epoch is committed by a certificate whose names spell out its chain
 * hash. Case starts as an epoch, a certificate chain and a trust list that fit together; a test
 * spoils a part, has make_leaf build the certificate from the fields, and gives it to verify,
 * which returns "committed" or the error's text. Changes to names, usage or timestamps have to
 * come before make_leaf, which signs them in. The remaining tests cover the trust list and the DER
 * helpers.
 */
#include "authority.h"
#include "kt/epoch/der.h"
#include "support/temporary_folder.h"

#include <fstream>
#include <gtest/gtest.h>
#include <openssl/err.h>

namespace velith::kt::epoch {
namespace {

constexpr std::int64_t issued = 1'800'000'000;
constexpr std::uint64_t issued_ms = issued * 1000;

CtLog log_of(const char* operator_name, const Key& key, std::optional<std::uint64_t> retired_at = {}) {
    return {operator_name, key.info(), crypto::sha256(key.info()), retired_at};
}

// An epoch that passes, with all that a row may change before its certificate is made.
struct Case {
    Case() {
        // The chain hash is SHA-256 over the 32 bytes of the previous chain hash followed by the
        // 32 of the root, so swapping the two fields breaks it.
        Bytes link(32, 1);
        link.insert(link.end(), 32, 2);
        epoch.previous_chain_hash.fill(1);
        epoch.root_hash.fill(2);
        epoch.chain_hash = crypto::sha256(link);
        // A DNS label holds at most 63 characters, so the 64 hex digits go into two labels. The
        // time, the id and the domain are written out again here and must stay in step with the
        // epoch below.
        const auto hash = to_hex(epoch.chain_hash);
        names = fmt::format("DNS:epoch.42.1.kt.example,DNS:{}.{}.1800000000.42.1.kt.example",
                            hash.substr(0, 32), hash.substr(32));
    }

    Bytes make_leaf() const {
        const auto certificate = draft(leaf, issuer, not_before);
        add_extension(*certificate, "extendedKeyUsage", usage);
        if (!names.empty())
            add_extension(*certificate, "subjectAltName", names);
        if (is_authority)
            add_extension(*certificate, "basicConstraints", "CA:TRUE");
        // SCTs sign the certificate's contents without the SCT list itself, so this extension
        // comes after the others; one added later would make the signatures wrong. The issuer's
        // signature covers the lot and comes last.
        if (!timestamps.empty())
            add_timestamps(*certificate, issuer, timestamps);
        return signed_by(issuer, *certificate);
    }

    std::string verify(const Bytes& leaf_der) {
        const auto text = chain(pem(leaf_der), pem(issuer_der));
        epoch.certificate = text;
        const auto verified = verify_committed_epoch(trust, epoch, "KT.example", now);
        // Refusals too must leave OpenSSL's error queue empty, or a later, unrelated call could
        // report a stale error.
        EXPECT_EQ(ERR_peek_error(), 0u);
        return verified ? "committed" : verified.error().display();
    }

    void distrust(const Key& key) {
        // Entries hold a key's info without its first two bytes, the size of a DER header for
        // content below 128 bytes. A 2048-bit RSA key has a longer header, so it cannot go through
        // here.
        const auto info = key.info();
        trust.distrusted_keys.emplace_back(info.begin() + 2, info.end());
    }

    // Members are initialised in this order: the parties and log keys have to come before the
    // certificates, trust and timestamps made from them.
    Party root{"Root"}, issuer{"Issuer"}, leaf{"epoch.42.1.kt.example"};
    Key first, second;
    Bytes issuer_der = authority_certificate(issuer, root, issued);
    Trust trust{.anchors = {authority_certificate(root, root, issued)},
                .ct_logs = {log_of("One", first), log_of("Two", second)}};
    CommittedEpoch epoch{.id = 42, .issuance_time = issued};
    std::string names;
    std::string usage = "serverAuth";
    bool is_authority = false;
    std::int64_t not_before = issued;
    std::uint64_t now = issued + 2 * 86'400;
    // These stand on both ends of the accepted hour: a millisecond earlier for the first, or later
    // for the second, and that SCT no longer counts. The hour runs from the issuance time, as
    // moving notBefore by a day leaves both valid.
    std::vector<Timestamp> timestamps{{first, issued_ms}, {second, issued_ms + 3'600'000}};
    std::function<std::string(std::string leaf, std::string issuer)> chain = std::plus();
};

TEST(Epochs, AreRefusedByTheFirstStepThatFails) {
    const std::string committed = "committed";
    // An insertion at 40 falls in the base64 body, as the BEGIN line and its newline take 28
    // characters. Text outside blocks and whole blocks with another label are passed over.
    const std::string no_pem = "the certificate does not decode: PEM";
    const std::string no_root = "the certificate's chain does not lead to a trusted root: ";
    // The DNS names must be the epoch's two, once and without others; letter case and a name of
    // another type do not matter. In the rows, replace(4, 5, ...) writes over "epoch", which
    // follows the four characters of "DNS:".
    const std::string names = "the certificate is not for this epoch's names";
    const std::string not_before = "the certificate's notBefore is not within a day of the issuance time";
    const std::string one_sct = "only 1 SCTs from different operators verify";
    // A retired log counts for an SCT made before its retirement: at issued_ms the first SCT is
    // too late, at issued_ms + 1 it is in time. If both logs have a retirement date, even one far
    // ahead, none counts.
    const std::string no_sct = "only 0 SCTs from different operators verify";
    const std::pair<void (*)(Case&), std::string> rows[] = {
        {[](Case&) {}, committed},
        {[](Case& c) { std::swap(c.epoch.root_hash, c.epoch.previous_chain_hash); },
         "the chain hash is not the previous one's with this root"},

        {[](Case& c) { c.chain = [](auto a, auto b) { return "text\n" + a + pem(Bytes(9), "KEY") + b; }; },
         committed},
        {[](Case& c) { c.chain = [](auto a, auto) { return a; }; },
         "the certificate does not decode: a chain needs the leaf and its issuer"},
        {[](Case& c) { c.chain = [](auto a, auto b) { return a.insert(40, " ") + b; }; }, no_pem},
        {[](Case& c) { c.chain = [](auto a, auto b) { return a + b + "-----BEGIN X-----\n"; }; }, no_pem},
        {[](Case& c) { c.chain = [](auto a, auto b) { return "-----BEGIN X\n-----END X\n" + a + b; }; },
         no_pem},
        {[](Case& c) { c.chain = [](auto a, auto b) { return a + pem(Bytes(9)) + b; }; },
         "the certificate does not decode: issuer"},

        {[](Case& c) { c.trust.anchors = built_in_trust().anchors; }, no_root},
        {[](Case& c) { // a root that the server offers is no anchor
             // The anchor is copied into the lambda before the next line clears the list.
             c.chain = [root = pem(c.trust.anchors[0])](auto a, auto b) { return a + b + root; };
             c.trust.anchors.clear();
         },
         no_root},
        {[](Case& c) { c.issuer_der = signed_by(c.root, *draft(c.issuer, c.root, issued)); }, no_root},
        {[](Case& c) { c.now = issued + 91 * 86'400; }, no_root},
        {[](Case& c) { c.usage = "clientAuth"; }, no_root},
        {[](Case& c) { c.is_authority = true; }, no_root},
        {[](Case& c) { c.distrust(c.leaf); }, no_root},
        {[](Case& c) { c.distrust(c.issuer); }, no_root},
        {[](Case& c) { c.distrust(c.root); }, no_root},
        {[](Case& c) { c.distrust(c.first); }, committed},

        {[](Case& c) { c.names.replace(4, 5, "EPOCH").append(",email:a@kt.example"); }, committed},
        {[](Case& c) { c.names.clear(); }, names},
        {[](Case& c) { c.names = "DNS:epoch.42.1.kt.example"; }, names},
        {[](Case& c) { c.names += ",DNS:epoch.42.1.kt.example"; }, names},
        {[](Case& c) { c.names += ",DNS:third.kt.example"; }, names},
        {[](Case& c) { c.names.replace(4, 5, "*"); }, names},
        {[](Case& c) { ++c.epoch.id; }, names},
        {[](Case& c) { ++c.epoch.issuance_time; }, names},

        {[](Case& c) { c.not_before = issued - 86'400; }, committed},
        {[](Case& c) { c.not_before = issued + 86'400; }, committed},
        {[](Case& c) { c.not_before = issued - 86'401; }, not_before},
        {[](Case& c) { c.not_before = issued + 86'401; }, not_before},

        {[](Case& c) { c.timestamps.clear(); }, no_sct},
        {[](Case& c) { --c.timestamps[0].time; }, one_sct},
        {[](Case& c) { ++c.timestamps[1].time; }, one_sct},
        {[](Case& c) { c.timestamps[1].forger = Key(); }, one_sct},
        {[](Case& c) { c.timestamps[1].log = Key(); }, one_sct},
        {[](Case& c) { c.trust.ct_logs[1].operator_name = "One"; }, one_sct},
        {[](Case& c) { c.trust.ct_logs[0].retired_at = issued_ms; }, one_sct},
        {[](Case& c) { c.trust.ct_logs[0].retired_at = issued_ms + 1; }, committed},
        {[](Case& c) { c.trust.ct_logs[0].retired_at = c.trust.ct_logs[1].retired_at = 2 * issued_ms; },
         no_sct},
        {[](Case& c) {
             // The key size is a variadic argument that OpenSSL reads as size_t, so a plain int
             // would be wrong here.
             const Key rsa{{EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", std::size_t{2048}), EVP_PKEY_free}};
             c.trust.ct_logs[1] = log_of("Two", c.timestamps[1].log = rsa);
         },
         committed},
    };
    for (const auto& row : rows) {
        Case c;
        row.first(c);
        const auto text = c.verify(c.make_leaf());
        EXPECT_TRUE(text.starts_with(row.second)) << "row " << &row - rows << ": " << text;
    }
}

TEST(Epochs, TakeNoLeafWithOneByteChanged) {
    Case c;
    const auto leaf = c.make_leaf();
    for (std::size_t i = 0; i < leaf.size(); ++i) {
        auto changed = leaf;
        // % binds tighter than <<, so byte i has bit i % 8 flipped; byte 10 gets bit 2.
        changed[i] ^= 1 << i % 8;
        EXPECT_NE(c.verify(changed), "committed") << i;
    }
}

TEST(Epochs, TakeNoRootFromTheEnvironment) {
    Case c;
    // OpenSSL's default paths take roots from the file that SSL_CERT_FILE names. It holds the very
    // root that is removed from the anchors, so a check that used those paths would pass.
    const support::TemporaryFolder folder;
    std::ofstream(folder / "roots.pem") << pem(c.trust.anchors[0]);
    ::setenv("SSL_CERT_FILE", (folder / "roots.pem").c_str(), 1);
    c.trust.anchors.clear();
    EXPECT_NE(c.verify(c.make_leaf()), "committed");
    ::unsetenv("SSL_CERT_FILE");
}

TEST(Trust, IsBuiltInWithFourRootsAndThePublicLogs) {
    const auto& trust = built_in_trust();
    std::set<std::string> roots;
    for (const auto& der : trust.anchors) {
        char name[80] = "";
        X509_NAME_get_text_by_NID(X509_get_subject_name(parse_certificate(der).get()), NID_commonName, name,
                                  80);
        roots.insert(name);
    }
    EXPECT_EQ(roots, (std::set<std::string>{"ISRG Root X1", "ISRG Root X2",
                                            "Sectigo Public Server Authentication Root E46",
                                            "Sectigo Public Server Authentication Root R46"}));
    EXPECT_EQ(trust.ct_logs.size(), 89u);
    EXPECT_EQ(
        std::ranges::count_if(trust.ct_logs, [](const auto& log) { return log.retired_at.has_value(); }), 3);
    EXPECT_EQ(trust.ct_logs[0].operator_name, "Google");
    EXPECT_EQ(trust.cloud_logs.size(), 3u);
}

TEST(Trust, IsReadFromAFileWithOriginsAsAccountsRecordThem) {
    // AQI= is the bytes 1 and 2. The origin loses its upper case, default port and slash, and an
    // empty domain becomes none.
    const auto trust =
        read_trust(R"({"roots":"","ctLogs":[],"distrustedKeys":["AQI="],"cloudLogs":[)"
                   R"({"apiUrl":"https://Cloud.example:443/","vrfPublicKey":"ab","domain":""}]})")
            .value();
    EXPECT_EQ(trust.distrusted_keys, (std::vector<Bytes>{{1, 2}}));
    EXPECT_EQ(trust.cloud_logs[0].apiUrl, "https://cloud.example");
    EXPECT_EQ(trust.cloud_logs[0].domain, std::nullopt);
    EXPECT_FALSE(read_trust(R"({"roots":""})"));
}

TEST(Der, IsCutAndPutTogetherWithItsLengths) {
    for (const std::size_t size : {0, 127, 128, 255, 256, 65'536}) {
        const auto element = wrap(sequence_tag, Bytes(size));
        // Below 128 the length takes one byte; from there on a first byte counts the length bytes
        // that follow. So the header is 1 + 2 bytes for 255, 1 + 3 for 256 and 1 + 4 for 65'536.
        EXPECT_EQ(element.size() - size, size < 128 ? 2u : size < 256 ? 3u : size < 65'536 ? 4u : 5u);
        EXPECT_EQ(content_of(element).value().size(), size);
    }
    for (const Bytes& broken :
         std::vector<Bytes>{{4}, {4, 1}, {4, 0x80, 0, 0}, {4, 0x82, 0}, {4, 0x84, 0, 0, 0, 0}})
        EXPECT_FALSE(children(broken));
}

} // namespace
} // namespace velith::kt::epoch
