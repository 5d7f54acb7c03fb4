/*
 * Turns tables of certificates, logs and keys, built in or given as JSON, into one Trust. Both
 * ways end in trust_in, which decodes the rows and brings them into one form. The first row that
 * can't be read fails the whole, so no partial Trust comes out.
 */
#include "kt/trust.h"

#include "config/cloud-logs.json.h"
#include "config/ct-logs.json.h"
#include "config/roots.pem.h"
#include "crypto/primitives.h"
#include "keychain/origins.h"
#include "kt/epoch/der.h"
#include "utils/base64.h"
#include "utils/fatal.h"
#include "utils/json.h"
#include "utils/map_error.h"

namespace velith::kt {

namespace {

struct CtLogRow {
    // The underscore is there because operator is a keyword of C++.
    std::string operator_;
    std::string key;
    std::optional<std::uint64_t> retiredAt;
};
BOOST_DESCRIBE_STRUCT(CtLogRow, (), (operator_, key, retiredAt))

struct TrustTables {
    std::string roots; // PEM
    std::vector<CtLogRow> ctLogs;
    std::vector<std::string> distrustedKeys;
    std::vector<CloudLog> cloudLogs;
};
BOOST_DESCRIBE_STRUCT(TrustTables, (), (roots, ctLogs, distrustedKeys, cloudLogs))

Result<Bytes, std::string> decode_key(std::string_view text) {
    return map_error(base64::decode(text), &CryptoError::display);
}

Result<Trust, std::string> trust_in(TrustTables tables) {
    auto roots = epoch::read_pem_certificates(tables.roots);
    if (!roots)
        return Fail(std::string("the roots are no PEM"));
    Trust trust{.anchors = std::move(*roots), .cloud_logs = std::move(tables.cloudLogs)};
    for (const auto& row : tables.ctLogs) {
        const auto key = TRY(decode_key(row.key));
        // The id is the SHA-256 of the decoded key, not of its base64 text. It is computed here,
        // so the table has no id that could disagree with its key.
        trust.ct_logs.push_back({row.operator_, key, crypto::sha256(key), row.retiredAt});
    }
    for (const auto& key : tables.distrustedKeys)
        trust.distrusted_keys.push_back(TRY(decode_key(key)));
    for (auto& log : trust.cloud_logs) {
        // Accounts are recorded with their server's URL in this form. A row with another form would match
        // none, and those accounts would count as having no log.
        log.apiUrl = TRY(keychain::session_origin(log.apiUrl));
        // An empty domain becomes a missing one, so that "no domain" has a single form.
        if (log.domain == "")
            log.domain.reset();
    }
    return trust;
}

Result<Trust, std::string> read_built_in() {
    return trust_in({.roots = std::string(config::roots_pem),
                     .ctLogs = TRY(json::read<std::vector<CtLogRow>>(config::ct_logs_json)),
                     .cloudLogs = TRY(json::read<std::vector<CloudLog>>(config::cloud_logs_json))});
}

} // namespace

const Trust& built_in_trust() {
    // Read once, even if several threads get here first, and kept until the program ends, so the
    // returned reference stays valid.
    static const auto trust = read_built_in();
    if (!trust)
        fatal("the built-in tables of key transparency can't be read: " + trust.error());
    return *trust;
}

Result<Trust, std::string> read_trust(std::string_view json_text) {
    return trust_in(TRY(json::read<TrustTables>(json_text)));
}

} // namespace velith::kt
