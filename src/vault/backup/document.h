#pragma once

#include "error/refusal.h"
#include "key_manager/key_manager.h"
#include "team_keys/team_key_manager.h"
#include "vault/backup/contents.h"

// The plaintext of a backup: every record opened, with its folder and its place there. Records name each
// other by the ids of the vault that they came from.
namespace velith::vault::backup {

namespace kinds {
inline constexpr std::string_view host = "host";
inline constexpr std::string_view folder = "folder";
inline constexpr std::string_view key = "ssh-key";
inline constexpr std::string_view identity = "identity";
inline constexpr std::string_view fingerprint = "fingerprint";
inline constexpr std::string_view workspace = "personal_workspace"; // an entry that only names a workspace

// The kinds that the user sees in lists and can put into folders.
constexpr bool is_item(std::string_view kind) {
    return kind == host || kind == key || kind == identity;
}

// The kinds of records that the vault stores.
constexpr bool is_record(std::string_view kind) {
    return is_item(kind) || kind == folder || kind == fingerprint;
}
} // namespace kinds

struct BackupEntry {
    std::string id;
    std::string kind;
    bool favorite = false;
    std::optional<std::string> folder;
    std::optional<std::string> folderId;
    std::optional<std::int64_t> sortOrder;
    json::Omitted<std::string> parentId;
    json::Omitted<std::string> personalWorkspaceId;
    json::Omitted<std::string> teamId;
    WipedString payload;
};
BOOST_DESCRIBE_STRUCT(BackupEntry, (),
                      (id, kind, favorite, folder, folderId, sortOrder, parentId, personalWorkspaceId, teamId,
                       payload))

struct BackupTeam {
    std::string id;
    std::string name;
};
BOOST_DESCRIBE_STRUCT(BackupTeam, (), (id, name))

struct BackupDocument {
    std::int64_t exportedAt = 0; // in milliseconds since 1970
    std::vector<BackupEntry> entries;
    json::OmittedWhenEmpty<std::vector<BackupTeam>> teams;
};
BOOST_DESCRIBE_STRUCT(BackupDocument, (), (exportedAt, entries, teams))

// One limit for writing and reading, so that what was written can be read.
Result<void, Refusal> check_entry_count(std::size_t count);

struct WrittenDocument {
    WipedString text;
    std::size_t count = 0; // of the vault's records in it
    std::vector<std::string> unreadable;
};

// The user's own records that can't be opened are left out and named in `unreadable`. Whoever stores the
// document has to tell the user, who would take it for whole. It fails when not one record can be opened. Of
// teams' entries, those are left out that can't be read, or that their team doesn't let the user copy.
Result<WrittenDocument, Refusal> build_document(const key_manager::KeyManager& account,
                                                const teams::TeamKeyManager& team_keys,
                                                std::string_view user_id, const BackupContents& contents,
                                                std::int64_t exported_at);

} // namespace velith::vault::backup
