#pragma once

#include "vault/backup/document.h"

#include <map>
#include <unordered_map>
#include <unordered_set>

namespace velith::vault::backup {

struct ImportedFolder {
    std::string id;
    std::string name;
    std::optional<std::string> parentId;
    bool favorite = false;
    std::optional<std::int64_t> sortOrder;
};
BOOST_DESCRIBE_STRUCT(ImportedFolder, (), (id, name, parentId, favorite, sortOrder))

// The records that the vault has when a backup is imported.
using PresentIds = std::unordered_set<std::string>;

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
    friend Result<FolderPlan, Refusal> plan_folders(const BackupDocument& document,
                                                    const PresentIds& present);

    explicit FolderPlan(const BackupDocument& document);

    // The scope's root folder, made when it is first asked for. Teams have one, and workspaces with an
    // id if the document has several workspaces. Nothing for any other scope.
    std::optional<std::string> root(const Scope& scope);

    // Old to new. Nothing for a team's folder that is still there: a copy of the team's entry can't lie in
    // it.
    std::unordered_map<std::string, std::optional<std::string>> folder_ids_;
    std::map<Scope, std::string> roots_;
    std::map<Scope, std::string> names_; // of teams and workspaces
    bool several_workspaces_ = false;
};

Result<FolderPlan, Refusal> plan_folders(const BackupDocument& document, const PresentIds& present);

} // namespace velith::vault::backup
