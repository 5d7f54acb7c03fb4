#pragma once

#include "utils/json.h"

#include <boost/describe/class.hpp>
#include <optional>
#include <string>

namespace velith::fingerprints {

// A host key that the account or its team trusts, as servers and the cache keep it. They find it by a hash,
// and never learn the host's name.
struct EncryptedFingerprintRecord {
    std::string id;
    std::optional<std::string> userId;
    std::optional<std::string> teamId;
    std::string hostnameHash;
    std::string encryptedCek;
    std::string cekNonce;
    std::string encryptedPayload;
    std::string payloadNonce;
    std::string payloadAad;
    std::uint32_t cekVersion = 0;
    std::uint32_t dekVersion = 0;
    std::uint32_t schemaVersion = 0;

    bool operator==(const EncryptedFingerprintRecord&) const = default;
};
BOOST_DESCRIBE_STRUCT(EncryptedFingerprintRecord, (),
                      (id, userId, teamId, hostnameHash, encryptedCek, cekNonce, encryptedPayload,
                       payloadNonce, payloadAad, cekVersion, dekVersion, schemaVersion))

// What the record seals. Times are in milliseconds since 1970, 0 where nobody noted one.
struct DecryptedFingerprintPayload {
    std::string hostname;
    std::uint16_t port = 0;
    std::string fingerprint;
    std::string algorithm; // of the fingerprint: "SHA256"
    json::Omitted<std::string> hostName;
    json::Omitted<std::string> username;
    json::Omitted<std::string> hostKeyType; // "ssh-ed25519"
    json::Defaulted<std::int64_t> firstSeen;
    json::Defaulted<std::int64_t> lastSeen;
    json::Defaulted<std::uint64_t> seenCount{1};
    json::Omitted<std::string> hostEntryId;
    json::Defaulted<json::Array> history; // the keys that the host had before, in the format of the page
    // Members of the payload that a newer program wrote and this one doesn't understand. They are sealed
    // again as they were, and no page sees them.
    json::Object others;
};
BOOST_DESCRIBE_STRUCT(DecryptedFingerprintPayload, (),
                      (hostname, port, fingerprint, algorithm, hostName, username, hostKeyType, firstSeen,
                       lastSeen, seenCount, hostEntryId, history))

struct FingerprintPlace {
    std::string id;
    json::Omitted<std::string> teamId;
};
BOOST_DESCRIBE_STRUCT(FingerprintPlace, (), (id, teamId))

struct FingerprintInfo : FingerprintPlace, DecryptedFingerprintPayload {};
BOOST_DESCRIBE_STRUCT(FingerprintInfo, (FingerprintPlace, DecryptedFingerprintPayload), ())

} // namespace velith::fingerprints
