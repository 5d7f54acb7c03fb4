#pragma once

#include "vault/backup/present.h"

#include <map>

namespace velith::vault::backup {

struct ImportedFolder {
    std::string id;
    std::string name;
    std::optional<std::string> parentId;
    bool favorite = false;
    std::optional<std::int64_t> sortOrder;
    bool isMissing = false; // the user's own, empty, and no longer in the vault: it comes back by itself
};
BOOST_DESCRIBE_STRUCT(ImportedFolder, (), (id, name, parentId, favorite, sortOrder, isMissing))

// Where an entry of a document belonged: to a team, or to a personal workspace, whose id may be missing.
struct Scope {
    bool is_team = false;
    std::optional<std::string> id;

    static Scope of(const BackupEntry& entry);

    auto operator<=>(const Scope&) const = default;
};

// The folders that an import makes: those of the document that the vault lacks, in their tree, and root
// folders that keep apart what came from different teams and workspaces.
class FolderPlan {
  public:
    // The new folder of an entry that lay in the folder `reference`. If the document lacks that folder, the
    // entry goes into the scope's root folder. If the scope has none either, the entry keeps the old folder's
    // id, which may be that of a folder in the vault.
    std::optional<std::string> place(const Scope& scope, const std::optional<std::string>& reference);

    std::vector<ImportedFolder> folders; // every parent before its children

  private:
    friend Result<FolderPlan, Refusal> plan_folders(const BackupDocument& document, const Present& present);

    FolderPlan(const BackupDocument& document, const Present& present);

    // Gives the id of the folder of that name in that place, which the vault may have already.
    std::string add(ImportedFolder folder);

    // The scope's root folder, made when it is first asked for. Teams have one, and workspaces with an
    // id if the document has several workspaces. Nothing for any other scope.
    std::optional<std::string> root(const Scope& scope);

    using Place = std::pair<std::optional<std::string>, std::string>; // the parent's id, and the name

    std::map<Place, std::string> present_;
    std::unordered_map<std::string, std::string> folder_ids_; // from old to new
    std::map<Scope, std::string> roots_;
    std::map<Scope, std::string> names_; // of teams and workspaces
    bool several_workspaces_ = false;
};

Result<FolderPlan, Refusal> plan_folders(const BackupDocument& document, const Present& present);

} // namespace velith::vault::backup
