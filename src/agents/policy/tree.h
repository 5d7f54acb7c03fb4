#pragma once

#include "agents/records/snapshot.h"

// Which share applies to a host: its own, or the grant of the nearest folder above it that has one.
namespace velith::agents {

struct TreeHost {
    HostLabel label;
    std::optional<std::string> folderId;
};
BOOST_DESCRIBE_STRUCT(TreeHost, (), (label, folderId))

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

    // The folders above a host, the nearest first. It ends before one of another team, and after 32.
    std::vector<std::string> chain(const std::string& host_id) const;
    std::set<std::string> hosts_below(const std::string& folder_id) const;
    std::optional<std::string> deciding_folder(const std::string& host_id, const AgentGrants& grants) const;
    // The one that would decide for a folder's hosts if the folder had no grant.
    std::optional<std::string> deciding_folder_above(const std::string& folder_id,
                                                     const AgentGrants& grants) const;
};
BOOST_DESCRIBE_STRUCT(Tree, (), (hosts, folders))

// A share before any cap.
struct Resolved {
    HostShare share;
    Source source;
    bool provisional = false;     // the host came into the folder, and the user hasn't seen that yet
    bool leads_elsewhere = false; // than when the user shared it, by somebody else's change
};

using ShareMap = std::map<std::string, HostShare>;

// Without a tree only hosts with a share of their own resolve.
std::optional<Resolved> resolve(const std::string& host_id, const AgentAccess& access,
                                const AgentGrants& grants, const Tree* tree);
std::map<std::string, Resolved> resolve_all(const AgentAccess& access, const AgentGrants& grants,
                                            const Tree* tree);

// Those that came or went, or have other levels or another team. Rules and names don't count.
std::vector<std::string> changed_hosts(const ShareMap& before, const ShareMap& after);

// A new grant acknowledges the hosts that are below the folder now. Without a grant the folder is no longer
// shared.
void apply_folder_grant(AgentGrants& grants, const Tree* tree, const std::string& folder_id,
                        std::optional<FolderGrant> grant);
// Hosts for which a folder's grant no longer decides lose their acknowledgement there, and grants take their
// folders' names.
AgentGrants follow_tree(AgentGrants grants, const Tree& tree);
// Gives those that weren't acknowledged before.
std::vector<std::string> acknowledge(AgentGrants& grants, const AgentAccess& access, const Tree& tree,
                                     const std::vector<std::string>& host_ids);

} // namespace velith::agents
