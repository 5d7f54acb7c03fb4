#include "agents/policy/shares.h"

#include "agents/policy/policy.h"

namespace velith::agents {

std::set<std::string> teams_losing_root(const TeamPolicies& before, const TeamPolicies& after) {
    const auto allows_root = [](const std::optional<Limits>& limits) {
        return !limits || limits->allows_root();
    };
    std::set<std::string> losing;
    for (const auto& [id, limits] : before)
        if (const auto now = after.find(id);
            now != after.end() && allows_root(limits) && !allows_root(now->second))
            losing.insert(id);
    return losing;
}

std::optional<Resolved> Shares::resolved(const std::string& host_id) const {
    return resolve(host_id, *access, *grants, tree.get());
}

std::map<std::string, Resolved> Shares::resolved() const {
    return resolve_all(*access, *grants, tree.get());
}

bool Shares::share_active(const HostShare& share) const {
    return !share.team() || teams.contains(*share.team());
}

HostShare Shares::effective_share(HostShare share) const {
    const auto team = share.team() ? teams.find(*share.team()) : teams.end();
    return team == teams.end() ? share : capped(std::move(share), team->second);
}

HostShare Shares::effective(const Resolved& resolved) const {
    constexpr Limits provisional_cap{CommandLevel::ask, FileAccess::none, {false}};
    return effective_share(resolved.provisional ? capped(resolved.share, provisional_cap) : resolved.share);
}

std::optional<HostShare> Shares::effective_on(const std::string& host_id) const {
    const auto share = resolved(host_id);
    return share ? std::optional(effective(*share)) : std::nullopt;
}

ShareMap Shares::effective_map() const {
    ShareMap map;
    for (const auto& [id, share] : resolved())
        map.emplace(id, effective(share));
    return map;
}

} // namespace velith::agents
