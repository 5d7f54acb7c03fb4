#pragma once

#include "vault/backup/folder_plan.h"

#include <filesystem>

// An import stores nothing: it answers with new records for the page to store beside those it has. Records
// that the vault still has are marked, so that somebody who has deleted one entry gets this one back and no
// second copies of all others.
namespace velith::vault::backup {

struct ImportedItem {
    std::string id;
    std::string kind;
    bool favorite = false;
    std::optional<std::string> folder;   // of a key or an identity
    std::optional<std::string> folderId; // of a host
    std::optional<std::int64_t> sortOrder;
    std::string label;
    bool fromTeam = false;
    bool isStillThere = false; // the vault has it, or another state of it
    bool hasChanged = false;   // it is another state, which may lack a password that this one has
};
BOOST_DESCRIBE_STRUCT(ImportedItem, (),
                      (id, kind, favorite, folder, folderId, sortOrder, label, fromTeam, isStillThere,
                       hasChanged))

struct ImportedEntry : ImportedItem, SealedFields {};
BOOST_DESCRIBE_STRUCT(ImportedEntry, (ImportedItem, SealedFields), ())

struct ImportedFingerprint {
    std::string hostname;
    std::uint16_t port = 0;
    std::string fingerprint;
    std::string algorithm;
    std::optional<std::string> hostName;
    std::optional<std::string> username;
    std::optional<std::string> hostKeyType;
    std::optional<std::string> hostEntryId;
};
BOOST_DESCRIBE_STRUCT(ImportedFingerprint, (),
                      (hostname, port, fingerprint, algorithm, hostName, username, hostKeyType, hostEntryId))

struct BackupImportResult {
    std::int64_t exportedAt = 0;
    std::vector<ImportedEntry> entries;
    std::vector<ImportedFolder> folders;
    std::vector<ImportedFingerprint> fingerprints;
};
BOOST_DESCRIBE_STRUCT(BackupImportResult, (), (exportedAt, entries, folders, fingerprints))

// Decrypts the document in a file. The header sets how long that takes, so call it without any lock held.
Result<crypto::SecureBytes, Refusal> open_backup(const std::filesystem::path& path, SecureString password);

// Gives every record a new id and seals it for the account. Only what this account has lost and still names
// keeps its id. References between records get the new ids, or lead to the same record in the vault. Those to
// records that the document lacks are dropped, unless they name a jump host. An empty workspace id binds the
// records to none.
//
// An identity in the vault is used only if the file holds its password too: whoever made the file could have
// written the identity's id into a host of theirs, which would then get the password.
Result<BackupImportResult, Refusal> reseal_document(const key_manager::KeyManager& account,
                                                    std::string_view user_id, std::string_view plaintext,
                                                    const std::string& workspace_id, const Present& present);

} // namespace velith::vault::backup
