#pragma once

#include "hosts/manager.h"
#include "vault/backup/document.h"
#include "vault/entries/manager.h"

#include <unordered_map>
#include <unordered_set>

// What the vault has already when a backup is imported. A record is still there if its id is. But on another
// computer a restored backup has given all entries new ids, so the user's own also count if they are the
// same: a key with the same private key (and certificate, if the one in the backup has any), an identity with
// the same user, password and key, a host with the same name, address, port, login, notes, port forwards and
// jump hosts, and a folder of the same name in the same place.
namespace velith::vault::backup {

struct PresentFolder {
    std::string id;
    std::string name;
    std::optional<std::string> parentId;
};
BOOST_DESCRIBE_STRUCT(PresentFolder, (), (id, name, parentId))

// By what entries are compared. It doesn't reveal their secrets.
struct Likeness {
    std::string itself;
    std::string as_named;                  // by this the entries that name it are compared
    std::string certificate;               // of a key, empty if it has none
    std::vector<std::string> named;        // the ids of a host's jump hosts, or of an identity's key
    std::optional<std::string> login = {}; // the id of a host's key or identity
};

using Likenesses = std::unordered_map<std::string, Likeness>; // by the entries' ids

class Present {
  public:
    Present() = default;
    // All records that the user can read, the user's own that can't be read, and the folders of the workspace
    // into which the backup comes.
    Present(const std::vector<std::string>& ids, const std::vector<std::string>& unreadable,
            std::vector<PresentFolder> folders, const hosts::HostManager& hosts, const VaultManager& vault);

    bool has_id(const std::string& id) const { return ids_.contains(id); }

    // Whether entries of the user's own still name one of this id, which isn't there any more.
    bool has_lost(const std::string& id) const { return lost_.contains(id); }

    const std::vector<PresentFolder>& folders() const { return folders_; }

    bool has_folder(const std::string& id) const { return folder_ids_.contains(id); }

    // The vault's ids of the document's keys, identities and hosts, by their ids in the document. One that
    // has another secret by now isn't the same.
    std::unordered_map<std::string, std::string> same_as_in(const BackupDocument& document) const;

  private:
    std::unordered_set<std::string> ids_;
    std::unordered_set<std::string> lost_;
    std::vector<PresentFolder> folders_;
    std::unordered_set<std::string> folder_ids_;
    Likenesses entries_;
    std::vector<std::string> own_; // the ids of the user's own entries
};

} // namespace velith::vault::backup
