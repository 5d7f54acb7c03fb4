#pragma once

#include "kt/epoch/x509.h"
#include "kt/trust.h"

#include <set>

// Signed certificate timestamps (RFC 6962): the promises of public logs, embedded in a certificate, that they
// have published it.
namespace velith::kt::epoch {

struct SctOperators {
    std::set<std::string> names;  // the operators whose logs have signed
    bool has_current_log = false; // whether one of these logs isn't retired
};

// Counts only timestamps from the hour after `issuance_time`. Fails with what didn't decode: "issuer" or
// "TBS".
Result<SctOperators, const char*> sct_operators(const Trust& trust, const X509& leaf, ByteView leaf_der,
                                                ByteView issuer_der, std::uint64_t issuance_time);

} // namespace velith::kt::epoch
