#pragma once

#include "cache/connection/database.h"

#include <boost/describe/class.hpp>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// After a full sync the page hands over a snapshot: all that the server has of an account's vault, or of one
// team's part of it. The snapshot replaces the cache's rows from the server. Its entries stay sealed.
namespace velith::cache {

// A record of any kind. Each member goes into the column of its name, if the kind's table has one.
struct FullSyncSnapshotEntry {
    std::string id;
    std::optional<std::string> userId;
    std::optional<std::string> teamId;
    std::optional<std::string> personalWorkspaceId;
    std::optional<std::string> folder;
    std::optional<std::string> folderId;
    std::optional<std::string> parentId;
    std::optional<bool> favorite;
    std::optional<std::int64_t> sortOrder;
    std::optional<std::string> hostnameHash;
    std::string encryptedCek;
    std::string cekNonce;
    std::string encryptedPayload;
    std::string payloadNonce;
    std::string payloadAad;
    std::int64_t cekVersion = 0;
    std::int64_t dekVersion = 0;
    std::int64_t schemaVersion = 0;
    std::int64_t createdAt = 0;
    std::int64_t updatedAt = 0;
    std::optional<std::int64_t> syncedAt;
    std::optional<std::int64_t> lastUsedAt;
};
BOOST_DESCRIBE_STRUCT(FullSyncSnapshotEntry, (),
                      (id, userId, teamId, personalWorkspaceId, folder, folderId, parentId, favorite,
                       sortOrder, hostnameHash, encryptedCek, cekNonce, encryptedPayload, payloadNonce,
                       payloadAad, cekVersion, dekVersion, schemaVersion, createdAt, updatedAt, syncedAt,
                       lastUsedAt))

// Whether the text can be the hash by which a host key is found: 64 lower-case hexadecimal digits.
bool is_lookup_hash(const std::optional<std::string>& text);

// Fits the entry to its table's columns: a reference names something or is NULL, and a column with a default
// is never NULL.
void tidy(FullSyncSnapshotEntry& entry);

// A team's key, wrapped for the account.
struct FullSyncSnapshotTeamKey {
    std::string teamId;
    std::optional<std::string> role;
    std::string encryptedTek;
    std::string tekNonce;
    std::int64_t tekVersion = 0;
    std::optional<std::string> encryptedPayload;
    std::optional<std::string> payloadNonce;
    std::optional<std::string> inviteStatus; // "accepted" when absent
};
BOOST_DESCRIBE_STRUCT(FullSyncSnapshotTeamKey, (),
                      (teamId, role, encryptedTek, tekNonce, tekVersion, encryptedPayload, payloadNonce,
                       inviteStatus))

struct FullSyncSnapshotPayload {
    std::string userId;
    std::optional<std::string> teamId; // the whole vault when there is none
    std::int64_t syncTimestamp = 0;
    std::optional<std::int64_t> snapshotCursor;
    std::optional<std::string> syncHealth; // "healthy" when absent
    std::vector<FullSyncSnapshotEntry> vaultKeys;
    std::vector<FullSyncSnapshotEntry> identities;
    std::vector<FullSyncSnapshotEntry> hosts;
    std::vector<FullSyncSnapshotEntry> folders;
    std::vector<FullSyncSnapshotEntry> fingerprints;
    std::vector<FullSyncSnapshotTeamKey> teamKeys;
    // The entries whose rows in the cache stay as they are, such as those with changes that aren't sent yet.
    std::optional<std::vector<std::string>> keepLocalIds;

    // The team whose entries the snapshot holds. A blank id names no team.
    std::optional<std::string> scope_team() const;
    std::string describe_scope() const; // for the log
};
BOOST_DESCRIBE_STRUCT(FullSyncSnapshotPayload, (),
                      (userId, teamId, syncTimestamp, snapshotCursor, syncHealth, vaultKeys, identities,
                       hosts, folders, fingerprints, teamKeys, keepLocalIds))

struct FullSyncSnapshotApplyResult {
    std::string scope;
    std::optional<std::string> scopeId;
    std::int64_t syncTimestamp = 0;
    std::optional<std::int64_t> snapshotCursor;
    std::uint64_t vaultKeysWritten = 0;
    std::uint64_t identitiesWritten = 0;
    std::uint64_t hostsWritten = 0;
    std::uint64_t foldersWritten = 0;
    std::uint64_t fingerprintsWritten = 0;
    std::uint64_t teamKeysWritten = 0;
    std::uint64_t syncStateRowsWritten = 0;
};
BOOST_DESCRIBE_STRUCT(FullSyncSnapshotApplyResult, (),
                      (scope, scopeId, syncTimestamp, snapshotCursor, vaultKeysWritten, identitiesWritten,
                       hostsWritten, foldersWritten, fingerprintsWritten, teamKeysWritten,
                       syncStateRowsWritten))

// Removes other users' personal entries from the snapshot, and gives their number.
std::size_t drop_foreign_personal_rows(FullSyncSnapshotPayload& snapshot);

// Applies the snapshot in one transaction. Rows that exist only on this device stay.
Result<FullSyncSnapshotApplyResult, CacheError>
apply_full_sync_snapshot_to_connection(Database& database, FullSyncSnapshotPayload snapshot);

} // namespace velith::cache
