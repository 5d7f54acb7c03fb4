#include "vault/backup/folder_plan.h"

#include "utils/id.h"
#include "utils/json_members.h"
#include "vault/backup/file.h"

#include <queue>
#include <set>

namespace velith::vault::backup {

namespace {

std::optional<std::string> name_of(const BackupEntry& entry) {
    return json::text_member(json::parse(entry.payload.view()).value_or(json::Value()), "name");
}

// Folders name each other by their places in the list of all folders.
struct Node {
    const BackupEntry* entry;
    std::string new_id;
    std::optional<std::size_t> parent;
    std::vector<std::size_t> children;
    bool holds_items = false;
    bool is_placed = false;
};

// A parent from another team or workspace doesn't count. If two folders have the parent's id, the later one
// is the parent.
std::vector<Node> folder_nodes(const BackupDocument& document) {
    std::vector<Node> nodes;
    std::unordered_map<std::string_view, std::size_t> places;
    for (const auto& entry : document.entries)
        if (entry.kind == kinds::folder) {
            places[entry.id] = nodes.size();
            nodes.emplace_back(&entry);
        }
    for (const auto& entry : document.entries)
        if (const auto& id = entry.kind == kinds::host ? entry.folderId : entry.folder)
            if (const auto folder = places.find(*id); folder != places.end())
                nodes[folder->second].holds_items = true;
    for (std::size_t place = 0; place < nodes.size(); ++place) {
        const auto& entry = *nodes[place].entry;
        if (!entry.parentId || *entry.parentId == entry.id)
            continue;
        const auto parent = places.find(*entry.parentId);
        if (parent == places.end() || Scope::of(*nodes[parent->second].entry) != Scope::of(entry))
            continue;
        nodes[place].parent = parent->second;
        nodes[parent->second].children.push_back(place);
    }
    return nodes;
}

// The document's order, but with every parent before its children. If the folders that are left lie in each
// other in a circle, the first of them loses its parent.
std::vector<std::size_t> parents_first(std::vector<Node>& nodes) {
    std::priority_queue<std::size_t, std::vector<std::size_t>, std::greater<>> ready;
    for (std::size_t place = 0; place < nodes.size(); ++place)
        if (!nodes[place].parent)
            ready.push(place);
    std::vector<std::size_t> order;
    for (std::size_t first_left = 0; order.size() < nodes.size();) {
        if (ready.empty()) {
            while (nodes[first_left].is_placed)
                ++first_left;
            nodes[first_left].parent.reset();
            ready.push(first_left);
        }
        auto& node = nodes[order.emplace_back(ready.top())];
        ready.pop();
        node.is_placed = true;
        for (const auto child : node.children)
            if (!nodes[child].is_placed)
                ready.push(child);
    }
    return order;
}

} // namespace

Scope Scope::of(const BackupEntry& entry) {
    return {entry.teamId.has_value(), entry.teamId ? entry.teamId : entry.personalWorkspaceId};
}

FolderPlan::FolderPlan(const BackupDocument& document, const Present& present) {
    for (const auto& folder : present.folders())
        present_[{folder.parentId, folder.name}] = folder.id;
    for (const auto& team : document.teams)
        names_[{true, team.id}] = team.name;
    std::set<Scope> workspaces;
    for (const auto& entry : document.entries) {
        if (!entry.teamId && (kinds::is_item(entry.kind) || entry.kind == kinds::folder))
            workspaces.insert(Scope::of(entry));
        if (auto name = entry.kind == kinds::workspace ? name_of(entry) : std::nullopt)
            names_[{false, entry.id}] = std::move(*name);
    }
    several_workspaces_ = workspaces.size() > 1;
}

std::optional<std::string> FolderPlan::place(const Scope& scope,
                                             const std::optional<std::string>& reference) {
    if (const auto known = reference ? folder_ids_.find(*reference) : folder_ids_.end();
        known != folder_ids_.end())
        return known->second;
    const auto of_scope = root(scope);
    return of_scope ? of_scope : reference;
}

std::string FolderPlan::add(ImportedFolder folder) {
    if (const auto found = present_.find({folder.parentId, folder.name}); found != present_.end())
        return found->second;
    folder.id = id::generate();
    return folders.emplace_back(std::move(folder)).id;
}

std::optional<std::string> FolderPlan::root(const Scope& scope) {
    if (!scope.is_team && !(scope.id && several_workspaces_))
        return std::nullopt;
    const auto [root, is_new] = roots_.try_emplace(scope);
    if (is_new) {
        const auto known = names_.find(scope);
        const auto name = known != names_.end() ? known->second
                          : scope.is_team       ? "a team"
                                                : "Personal workspace";
        root->second = add({.name = scope.is_team ? "From " + name : name});
    }
    return root->second;
}

Result<FolderPlan, Refusal> plan_folders(const BackupDocument& document, const Present& present) {
    FolderPlan plan(document, present);
    auto nodes = folder_nodes(document);
    for (const auto place : parents_first(nodes)) {
        auto& node = nodes[place];
        const auto& entry = *node.entry;
        auto name = name_of(entry);
        if (!name)
            return Fail(backup_file::damaged);
        // What comes in is the user's own, and can't lie in a team's folder. One that is there may have moved
        // into a team since.
        if (!entry.teamId && present.has_folder(entry.id)) {
            node.new_id = entry.id;
            continue;
        }
        // What lay in a folder may be elsewhere by now, as after a move into a team. Then nobody misses the
        // folder.
        const bool was_empty = node.children.empty() && !node.holds_items;
        auto parent_id =
            node.parent ? std::optional(nodes[*node.parent].new_id) : plan.root(Scope::of(entry));
        node.new_id = plan.add({.name = std::move(*name),
                                .parentId = std::move(parent_id),
                                .favorite = entry.favorite,
                                .sortOrder = entry.sortOrder,
                                .isMissing = was_empty && !entry.teamId && !present.has_id(entry.id)});
    }
    for (const auto& node : nodes)
        plan.folder_ids_[node.entry->id] = node.new_id;
    return plan;
}

} // namespace velith::vault::backup
