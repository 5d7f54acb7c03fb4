#pragma once

#include "error/refusal.h"
#include "fingerprints/types.h"
#include "folders/types.h"
#include "hosts/types.h"
#include "key_manager/key_manager.h"
#include "team_keys/team_key_manager.h"
#include "vault/entries/entry.h"

// The page keeps copies of records that could not be stored in the vault. Before it offers to restore one, it
// asks what is in it.
namespace velith::vault {

// A secret of the record, which is named but not shown.
struct WithheldField {
    std::string label;
    std::string reason;
    json::Omitted<std::size_t> length; // in characters
};
BOOST_DESCRIBE_STRUCT(WithheldField, (), (label, reason, length))

using WithheldFields = std::vector<WithheldField>;

struct InspectedHost {
    hosts::SshHostMetadata metadata;
    WithheldFields withheld;
};
BOOST_DESCRIBE_STRUCT(InspectedHost, (), (metadata, withheld))

struct InspectedFolder {
    folders::FolderMetadata metadata;
    WithheldFields withheld;
};
BOOST_DESCRIBE_STRUCT(InspectedFolder, (), (metadata, withheld))

struct InspectedEntry {
    EntryMetadata metadata;
    WithheldFields withheld;
};
BOOST_DESCRIBE_STRUCT(InspectedEntry, (), (metadata, withheld))

struct InspectedFingerprint {
    fingerprints::FingerprintInfo metadata;
    WithheldFields withheld;
};
BOOST_DESCRIBE_STRUCT(InspectedFingerprint, (), (metadata, withheld))

struct ParkedHost {
    InspectedHost data;
};
BOOST_DESCRIBE_STRUCT(ParkedHost, (), (data))

struct ParkedFolder {
    InspectedFolder data;
};
BOOST_DESCRIBE_STRUCT(ParkedFolder, (), (data))

struct ParkedEntry {
    InspectedEntry data;
};
BOOST_DESCRIBE_STRUCT(ParkedEntry, (), (data))

struct ParkedFingerprint {
    InspectedFingerprint data;
};
BOOST_DESCRIBE_STRUCT(ParkedFingerprint, (), (data))

using InspectedPayload = std::variant<ParkedHost, ParkedFolder, ParkedEntry, ParkedFingerprint>;

struct ParkedRecord {
    std::string entity_type; // "host", "folder", "vault_key", "identity" or "fingerprint"
    std::string entity_id;
    std::string payload;                // the record's JSON, as it was stored
    std::optional<std::string> team_id; // counts only when the payload names no team
};

// Opens the copy with the keys of the signed-in account, if any, and of its teams.
Result<InspectedPayload, Refusal>
inspect_parked_payload(const ParkedRecord& parked, const std::optional<key_manager::KeySession>& session,
                       const teams::TeamKeyManager& teams);

} // namespace velith::vault

template <>
inline constexpr velith::json::Tags<4> velith::json::tags<velith::vault::InspectedPayload> = {
    "InspectedPayload", "kind", {"host", "folder", "vaultEntry", "fingerprint"}};
