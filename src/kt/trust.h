#pragma once

#include "crypto/types.h"
#include "utils/result.h"

#include <string>
#include <vector>

namespace velith::kt {

// A Certificate Transparency log (RFC 6962).
struct CtLog {
    std::string operator_name;
    Bytes key;                               // its SubjectPublicKeyInfo in DER
    crypto::Digest id;                       // the hash of that
    std::optional<std::uint64_t> retired_at; // in milliseconds since 1970
};

// The key transparency log of one of velith's own clouds.
struct CloudLog {
    std::string apiUrl;
    std::string vrfPublicKey; // hexadecimal; empty in a build that wasn't given the key
    std::optional<std::string> domain;
};
BOOST_DESCRIBE_STRUCT(CloudLog, (), (apiUrl, vrfPublicKey, domain))

// All that key transparency takes on trust. It comes with the program, never from a server, the system's
// certificate store or the environment.
struct Trust {
    std::vector<Bytes> anchors; // root certificates in DER
    std::vector<CtLog> ct_logs;
    std::vector<Bytes> distrusted_keys; // each the content of a SubjectPublicKeyInfo
    std::vector<CloudLog> cloud_logs;
};

// The tables of config/epoch-trust, read at the first use.
const Trust& built_in_trust();

// For tests: another whole Trust, from the JSON object {roots, ctLogs, distrustedKeys, cloudLogs}.
Result<Trust, std::string> read_trust(std::string_view json_text);

} // namespace velith::kt
