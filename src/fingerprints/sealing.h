#pragma once

#include "error/refusal.h"
#include "fingerprints/types.h"
#include "key_manager/key_manager.h"
#include "team_keys/team_key_manager.h"
#include "utils/clock.h"

namespace velith::fingerprints {

struct FingerprintEncryptInput {
    std::string expectedUserId;
    std::optional<std::string> id; // none for a new record
    std::optional<std::string> teamId;
    std::string hostname;
    std::uint16_t port = 0;
    std::string fingerprint;
    std::string algorithm;
    std::optional<std::string> hostName;
    std::optional<std::string> username;
    std::optional<std::string> hostKeyType;
    std::optional<std::int64_t> firstSeen; // the current time if absent
    std::optional<std::int64_t> lastSeen;
    std::optional<std::uint64_t> seenCount;
    std::optional<std::string> hostEntryId;
    std::optional<json::Array> history;
};
BOOST_DESCRIBE_STRUCT(FingerprintEncryptInput, (),
                      (expectedUserId, id, teamId, hostname, port, fingerprint, algorithm, hostName, username,
                       hostKeyType, firstSeen, lastSeen, seenCount, hostEntryId, history))

// Seals a host key for the signed-in account or for one of its teams. The caller has checked that the right
// account is signed in. `others` are the members of the record's old payload that this program doesn't
// understand.
Result<EncryptedFingerprintRecord, Refusal> encrypt_fingerprint(const key_manager::KeyManager& account,
                                                                const teams::TeamKeyManager& teams,
                                                                const FingerprintEncryptInput& input,
                                                                json::Object others = {},
                                                                const Clock& clock = system_time());

} // namespace velith::fingerprints
