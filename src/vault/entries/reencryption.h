#pragma once

#include "vault/entries/loading.h"

#include <map>

namespace velith::vault {

// What a host signs in with.
enum class HostCredential : std::uint8_t { password, key, identity };
enum class CopyTitleStyle : std::uint8_t { copy_of, copy_suffix, keep };

struct ReencryptEntryInput {
    std::string encryptedCek;
    std::string cekNonce;
    std::string encryptedPayload;
    std::string payloadNonce;
    std::string payloadAad;
    std::optional<std::string> sourceTeamId; // an empty one is none
    std::optional<std::string> targetTeamId;
    std::string sourceEntryId;
    std::optional<std::string> entryType; // "ssh-key", "identity" or "ssh-host"
    std::string newEntryId;
    std::optional<std::map<std::string, std::string>> idMappings; // of entries copied along, from old to new
    json::Defaulted<bool> onlyMappedIds; // drops references that `idMappings` has no new id for
    std::optional<std::string> newTitle;
    json::Defaulted<bool> prefixWithCopy;
    std::optional<CopyTitleStyle> copyTitleStyle;
    json::Defaulted<std::vector<HostCredential>> dropHostCredentials;
    std::string expectedUserId;
    std::optional<std::string> sourcePersonalWorkspaceId;
    std::optional<std::string> targetPersonalWorkspaceId;
};
BOOST_DESCRIBE_STRUCT(ReencryptEntryInput, (),
                      (encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad, sourceTeamId,
                       targetTeamId, sourceEntryId, entryType, newEntryId, idMappings, onlyMappedIds,
                       newTitle, prefixWithCopy, copyTitleStyle, dropHostCredentials, expectedUserId,
                       sourcePersonalWorkspaceId, targetPersonalWorkspaceId))

// Seals a key, an identity or a host for another vault or workspace: to move it there, or to have a copy.
// Nothing is stored, and the original stays as it is.
Result<SealedFields, Refusal> reencrypt_entry(const Keyrings& keyrings, const ReencryptEntryInput& input);

} // namespace velith::vault

template <>
inline constexpr auto velith::json::words<velith::vault::HostCredential> =
    std::to_array<velith::json::Word<velith::vault::HostCredential>>(
        {{velith::vault::HostCredential::password, "password"},
         {velith::vault::HostCredential::key, "key"},
         {velith::vault::HostCredential::identity, "identity"}});

template <>
inline constexpr auto velith::json::words<velith::vault::CopyTitleStyle> =
    std::to_array<velith::json::Word<velith::vault::CopyTitleStyle>>(
        {{velith::vault::CopyTitleStyle::copy_of, "copyOf"},
         {velith::vault::CopyTitleStyle::copy_suffix, "copySuffix"},
         {velith::vault::CopyTitleStyle::keep, "keep"}});
