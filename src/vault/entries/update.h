#pragma once

#include "vault/entries/loading.h"

namespace velith::vault {

struct UpdateEntryInput {
    std::string entryId;
    std::string encryptedCek;
    std::string cekNonce;
    std::string encryptedPayload;
    std::string payloadNonce;
    std::string payloadAad;
    std::optional<std::string> teamId;
    std::optional<std::string> entryType; // needed only for a team's entry
    SecureString updatesJson;
    std::string expectedUserId;
    std::optional<std::string> personalWorkspaceId;
    json::Defaulted<bool> rotateCek;
};
BOOST_DESCRIBE_STRUCT(UpdateEntryInput, (),
                      (entryId, encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad, teamId,
                       entryType, updatesJson, expectedUserId, personalWorkspaceId, rotateCek))

// Writes members into the payload of a key or identity and seals it again. The vault manager forgets the old
// entry even when that fails. A team's entry always gets a new content key, one's own only when asked for.
Result<SealedFields, Refusal> update_entry(const Keyrings& keyrings, const UpdateEntryInput& input);

} // namespace velith::vault
