#pragma once

#include "crypto/envelope.h"
#include "utils/json_text.h"

#include <string>
#include <vector>

// What the page hands over to be backed up: its rows, sealed as they are stored.
namespace velith::vault::backup {

struct BackupEntryInput : EncryptedRecord {
    std::string kind;
    json::Defaulted<bool> favorite;
    std::optional<std::string> folder;   // of a key or an identity
    std::optional<std::string> folderId; // of a host
    std::optional<std::int64_t> sortOrder;
    std::optional<std::string> parentId; // of a folder
};
BOOST_DESCRIBE_STRUCT(BackupEntryInput, (EncryptedRecord),
                      (kind, favorite, folder, folderId, sortOrder, parentId))

// A personal workspace other than the default one.
struct BackupWorkspaceInput {
    std::string id;
    std::string name;
};
BOOST_DESCRIBE_STRUCT(BackupWorkspaceInput, (), (id, name))

struct BackupTeamInput {
    std::string id;
    std::string name;
    std::string personalMinRole; // the lowest role that may copy the team's entries
};
BOOST_DESCRIBE_STRUCT(BackupTeamInput, (), (id, name, personalMinRole))

// The user's own identity, which signs in to a team's host in place of the team's credentials.
struct BackupHostOverrideInput {
    std::string hostId;
    std::string identityId;
};
BOOST_DESCRIBE_STRUCT(BackupHostOverrideInput, (), (hostId, identityId))

struct BackupContents {
    std::vector<BackupEntryInput> entries;
    json::Defaulted<std::vector<BackupWorkspaceInput>> workspaces;
    json::Defaulted<std::vector<BackupTeamInput>> teams;
    json::Defaulted<std::vector<BackupHostOverrideInput>> hostOverrides;
    json::Defaulted<bool> fingerprintsOfHostsOnly;
};
BOOST_DESCRIBE_STRUCT(BackupContents, (),
                      (entries, workspaces, teams, hostOverrides, fingerprintsOfHostsOnly))

// SHA-256 in hexadecimal. It changes with anything that a backup would carry, but not with the order of the
// rows. It is taken of the sealed rows, so no key is needed.
std::string contents_digest(const BackupContents& contents);

} // namespace velith::vault::backup
