/*
 * Works out which share covers a host by climbing from it through its parent folders to the first
 * one with a grant, and keeps the record of hosts known to the user in step with grants and
 * folders. Everything rests on one walk up the tree, which both the lookups and the edits of
 * grants use. An edit first changes the grants and then drops the acknowledgements that the
 * changed grants no longer bear out, so the two steps can't be swapped. Without a tree, folder
 * grants reach no host.
 */
#include "agents/policy/tree.h"

#include <algorithm>

namespace velith::agents {

namespace {

// The most folders above a host that count. This limit also ends the walk through folders that name each
// other as parents.
constexpr std::size_t longest_chain = 32;

// The pointer leads into the map itself, so it must not be used after its entry is erased.
template <class T>
const T* find(const json::Defaulted<std::map<std::string, T>>& map, const std::string& id) {
    const auto found = map.value.find(id);
    return found == map.value.end() ? nullptr : &found->second;
}

// Folders count only while their team equals the given one, where no team matches just no team. An
// unknown folder ends the walk too, so grants above it don't reach the host. If a and b name each
// other as parents, the chain is a, b, a and so on up to 32 entries, so callers must bear repeats.
std::vector<std::string> walk_up(const Tree& tree, std::optional<std::string> next,
                                 const std::optional<std::string>& team_id) {
    std::vector<std::string> chain;
    while (next && chain.size() < longest_chain) {
        const auto* folder = find(tree.folders, *next);
        if (!folder || folder->teamId != team_id)
            break;
        chain.push_back(std::move(*next));
        next = folder->parentId;
    }
    return chain;
}

// A blocking grant counts as a find too, which is how it shuts out the folders above it.
std::optional<std::string> first_granted(const std::vector<std::string>& chain, const AgentGrants& grants) {
    for (const auto& id : chain)
        if (grants.folders.value.contains(id))
            return id;
    return std::nullopt;
}

// The acknowledged hosts are those of which the user knows that a folder's grant shares them. Forgets those
// for which that grant doesn't decide now: if somebody else moved such a host out of a lower folder that
// allows less, agents could do more there without the user's knowledge.
void forget_undecided(AgentGrants& grants, const Tree& tree) {
    // A host that the tree lacks stays acknowledged: it may just not be loaded yet.
    for (auto& [folder_id, seen] : grants.acknowledged.value)
        std::erase_if(seen, [&](const std::string& id) {
            // A host with no deciding folder at all is dropped as well, since an empty optional
            // differs from every id. The host's own share plays no part here, so an
            // acknowledgement outlasts it.
            return tree.hosts.value.contains(id) && tree.deciding_folder(id, grants) != folder_id;
        });
}

bool lies_below(const Tree& tree, const std::string& host_id, const std::string& folder_id) {
    return std::ranges::count(tree.chain(host_id), folder_id) > 0;
}

} // namespace

std::vector<std::string> Tree::chain(const std::string& host_id) const {
    const auto* host = find(hosts, host_id);
    return host ? walk_up(*this, host->folderId, host->label.teamId) : std::vector<std::string>();
}

std::set<std::string> Tree::hosts_below(const std::string& folder_id) const {
    std::set<std::string> below;
    for (const auto& [id, host] : hosts.value)
        if (lies_below(*this, id, folder_id))
            below.insert(id);
    return below;
}

std::optional<std::string> Tree::deciding_folder(const std::string& host_id,
                                                 const AgentGrants& grants) const {
    return first_granted(chain(host_id), grants);
}

std::optional<std::string> Tree::deciding_folder_above(const std::string& folder_id,
                                                       const AgentGrants& grants) const {
    const auto* folder = find(folders, folder_id);
    return folder ? first_granted(walk_up(*this, folder->parentId, folder->teamId), grants) : std::nullopt;
}

// The order sets the precedence: a blocked host gets nothing even if it has its own share, and its
// own share beats any folder's grant.
std::optional<Resolved> resolve(const std::string& host_id, const AgentAccess& access,
                                const AgentGrants& grants, const Tree* tree) {
    if (grants.blockedHosts.value.contains(host_id))
        return std::nullopt;
    if (const auto* own = find(access.hosts, host_id))
        return Resolved{*own, HostSource()};
    const auto folder_id = tree ? tree->deciding_folder(host_id, grants) : std::nullopt;
    if (!folder_id)
        return std::nullopt;
    // Neither this lookup nor that of the host below can give null: a deciding folder is by
    // definition in the grants, and a host that the tree lacks has an empty chain.
    const auto& grant = *find(grants.folders, *folder_id);
    if (grant.blocked)
        return std::nullopt;
    const auto* seen = find(grants.acknowledged, *folder_id);
    return Resolved{grant.share_for(find(tree->hosts, host_id)->label), FolderSource{*folder_id},
                    !seen || !seen->contains(host_id)};
}

std::map<std::string, Resolved> resolve_all(const AgentAccess& access, const AgentGrants& grants,
                                            const Tree* tree) {
    std::map<std::string, Resolved> all;
    const auto add = [&](const auto& hosts) {
        for (const auto& [id, host] : hosts)
            if (auto resolved = resolve(id, access, grants, tree))
                all.emplace(id, std::move(*resolved));
    };
    // A host may be in both maps. It resolves the same way both times, and emplace ignores the
    // second.
    add(access.hosts.value);
    if (tree)
        add(tree->hosts.value);
    return all;
}

std::vector<std::string> changed_hosts(const ShareMap& before, const ShareMap& after) {
    std::vector<std::string> changed;
    // Hosts that are only in the later map are not reported. Levels are compared as they take
    // effect, so a root flag without file access makes no difference.
    for (const auto& [id, share] : before) {
        const auto now = after.find(id);
        if (now == after.end() || now->second.levels() != share.levels() ||
            now->second.team() != share.team())
            changed.push_back(id);
    }
    return changed;
}

void apply_folder_grant(AgentGrants& grants, const Tree* tree, const std::string& folder_id,
                        std::optional<FolderGrant> grant) {
    auto& acknowledged = grants.acknowledged.value;
    const auto* earlier = find(grants.folders, folder_id);
    const auto below = tree ? tree->hosts_below(folder_id) : std::set<std::string>();
    if (!grant) {
        // Lifting a block exposes the hosts below to the grant above by the user's own act, so all
        // of them count as known. Otherwise just the acknowledged ones move up, and provisional
        // hosts stay provisional under the upper grant.
        auto seen = earlier && earlier->blocked ? below : acknowledged[folder_id];
        acknowledged.erase(folder_id);
        // The grant goes before the search for the next one, or folders that form a loop could
        // lead back to it.
        grants.folders.value.erase(folder_id);
        if (const auto above = tree ? tree->deciding_folder_above(folder_id, grants) : std::nullopt)
            acknowledged[*above].merge(seen);
    } else {
        // Changing a grant that already shares the folder matches neither case, so hosts that
        // still wait for the user aren't acknowledged by it.
        if (grant->blocked)
            acknowledged.erase(folder_id);
        else if (!earlier || earlier->blocked)
            acknowledged[folder_id] = below;
        grants.folders.value.insert_or_assign(folder_id, std::move(*grant));
    }
    // This also takes hosts away from an upper folder when a new grant below it now decides for
    // them, and from this folder when a lower one does.
    if (tree)
        forget_undecided(grants, *tree);
}

AgentGrants follow_tree(AgentGrants grants, const Tree& tree) {
    forget_undecided(grants, tree);
    // A folder that the tree lacks keeps its last known name.
    for (auto& [folder_id, grant] : grants.folders.value)
        if (const auto* folder = find(tree.folders, folder_id))
            grant.label.value.name = folder->name;
    return grants;
}

std::vector<std::string> acknowledge(AgentGrants& grants, const AgentAccess& access, const Tree& tree,
                                     const std::vector<std::string>& host_ids) {
    std::vector<std::string> added;
    for (const auto& id : host_ids)
        if (const auto resolved = resolve(id, access, grants, &tree); resolved && resolved->provisional) {
            // Only a folder's grant yields a provisional result, so the source holds a folder
            // here. The insertion takes effect at once: an id given twice is no longer provisional
            // the second time and is listed once.
            grants.acknowledged.value[std::get<FolderSource>(resolved->source).folderId].insert(id);
            added.push_back(id);
        }
    return added;
}

} // namespace velith::agents
