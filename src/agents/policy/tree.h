#pragma once

#include "agents/records/snapshot.h"

// Which share applies to a host: its own, or the grant of the nearest folder above it that has one.
namespace velith::agents {

struct TreeHost {
    HostLabel label;
    std::optional<std::string> folderId;
    // The user of the login that this device remembers for the host in place of the one in its record.
    std::optional<std::string> signsInAs;
};
BOOST_DESCRIBE_STRUCT(TreeHost, (), (label, folderId, signsInAs))

struct TreeFolder {
    std::string name;
    std::optional<std::string> parentId;
    std::optional<std::string> teamId;
};
BOOST_DESCRIBE_STRUCT(TreeFolder, (), (name, parentId, teamId))

// The hosts and folders as the window knows them.
struct Tree {
    json::Defaulted<std::map<std::string, TreeHost>> hosts;
    json::Defaulted<std::map<std::string, TreeFolder>> folders;

    // The folders above a host, the nearest first. The list ends before a folder of another team, and after
    // 32 folders.
    std::vector<std::string> chain(const std::string& host_id) const;
    std::set<std::string> hosts_below(const std::string& folder_id) const;
    std::optional<std::string> deciding_folder(const std::string& host_id, const AgentGrants& grants) const;
    // The folder whose grant would decide for this folder's hosts if this one had no grant.
    std::optional<std::string> deciding_folder_above(const std::string& folder_id,
                                                     const AgentGrants& grants) const;
};
BOOST_DESCRIBE_STRUCT(Tree, (), (hosts, folders))

// The share that applies to a host, before any cap lowers it.
struct Resolved {
    HostShare share;
    Source source;
    bool provisional = false;     // the host came into the folder, and the user hasn't seen that yet
    bool leads_elsewhere = false; // it leads elsewhere than when the user last confirmed it

    // Whether agents can't use the host before the user confirms it.
    bool waits() const { return provisional || leads_elsewhere; }
};

using ShareMap = std::map<std::string, HostShare>;

// Without a tree only hosts with a share of their own resolve.
std::optional<Resolved> resolve(const std::string& host_id, const AgentAccess& access,
                                const AgentGrants& grants, const Tree* tree);
std::map<std::string, Resolved> resolve_all(const AgentAccess& access, const AgentGrants& grants,
                                            const Tree* tree);

// The hosts whose share went, or has other levels or another team now. Rules and names don't count.
std::vector<std::string> changed_hosts(const ShareMap& before, const ShareMap& after);

// Shares a folder, or without a grant no longer shares it. With a new grant, the hosts that are below the
// folder now count as acknowledged by the user.
void apply_folder_grant(AgentGrants& grants, const Tree* tree, const std::string& folder_id,
                        std::optional<FolderGrant> grant);
// Fits the grants to a new tree: they take their folders' present names, and the user no longer counts as
// knowing of the hosts for which they don't decide any more.
AgentGrants follow_tree(AgentGrants grants, const Tree& tree);
// Notes that the user knows that their folders' grants share these hosts. Gives those that are newly noted.
std::vector<std::string> acknowledge(AgentGrants& grants, const AgentAccess& access, const Tree& tree,
                                     const std::vector<std::string>& host_ids);

} // namespace velith::agents
