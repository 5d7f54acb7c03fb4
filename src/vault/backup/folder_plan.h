#pragma once

#include "vault/backup/document.h"

#include <map>
#include <unordered_map>

namespace velith::vault::backup {

struct ImportedFolder {
    std::string id;
    std::string name;
    std::optional<std::string> parentId;
    bool favorite = false;
    std::optional<std::int64_t> sortOrder;
};
BOOST_DESCRIBE_STRUCT(ImportedFolder, (), (id, name, parentId, favorite, sortOrder))

// Where an entry of a document belonged: to a team, or to a personal workspace, which it need not name.
struct Scope {
    bool is_team = false;
    std::optional<std::string> id;

    static Scope of(const BackupEntry& entry);

    auto operator<=>(const Scope&) const = default;
};

// The folders that an import makes: those of the document, in their tree, and root folders that keep apart
// what came from different teams and workspaces.
class FolderPlan {
  public:
    // The new folder of an entry that named this one. A folder that the document doesn't have may be one of
    // the vault, so its id stays unless the scope has a root.
    std::optional<std::string> place(const Scope& scope, const std::optional<std::string>& reference);

    std::vector<ImportedFolder> folders; // every parent before its children

  private:
    friend Result<FolderPlan, Refusal> plan_folders(const BackupDocument& document);

    explicit FolderPlan(const BackupDocument& document);

    // Made when it is first asked for.
    std::optional<std::string> root(const Scope& scope);

    std::unordered_map<std::string, std::string> folder_ids_; // old to new
    std::map<Scope, std::string> roots_;
    std::map<Scope, std::string> names_; // of teams and workspaces
    bool several_workspaces_ = false;
};

Result<FolderPlan, Refusal> plan_folders(const BackupDocument& document);

} // namespace velith::vault::backup
