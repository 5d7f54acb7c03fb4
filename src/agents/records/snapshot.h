#pragma once

#include "agents/records/access.h"
#include "agents/records/approval.h"

// The state of the bridge for AI agents, as the window shows it.
namespace velith::agents {

struct KeyInfo {
    std::string id;
    std::string name;
    std::int64_t createdAt = 0;
    json::Omitted<std::int64_t> lastUsedAt;

    static KeyInfo of(const AgentKey& key) { return {key.id, key.name, key.createdAt, key.lastUsedAt}; }
};
BOOST_DESCRIBE_STRUCT(KeyInfo, (), (id, name, createdAt, lastUsedAt))

struct HostSource {};
BOOST_DESCRIBE_STRUCT(HostSource, (), ())

struct FolderSource {
    std::string folderId;
};
BOOST_DESCRIBE_STRUCT(FolderSource, (), (folderId))

// Where the share of a host comes from.
using Source = std::variant<HostSource, FolderSource>;

struct ResolvedInfo {
    Source source;
    bool provisional = false;
    json::Omitted<Route> leadsTo; // where the host leads now, while the user has yet to confirm that
    bool active = false;          // false when its team doesn't allow agents
    HostShare effective;
};
BOOST_DESCRIBE_STRUCT(ResolvedInfo, (), (source, provisional, leadsTo, active, effective))

struct TerminalInfo {
    std::string terminalId;
    std::string sessionId;
    std::string hostId;
    std::string hostName;
    std::string agentId;
    std::string agentName;
    bool takenOver = false;
};
BOOST_DESCRIBE_STRUCT(TerminalInfo, (),
                      (terminalId, sessionId, hostId, hostName, agentId, agentName, takenOver))

struct AgentsSnapshot {
    bool enabled = false;
    std::uint16_t port = 0;
    bool running = false;
    json::Omitted<std::string> listenError;
    std::vector<KeyInfo> keys;
    std::map<std::string, HostShare> hosts;
    std::map<std::string, FolderGrant> folders;
    std::set<std::string> blockedHosts;
    std::map<std::string, ResolvedInfo> resolved;
    bool treeLoaded = false;
    std::vector<TerminalInfo> terminals;
    std::vector<ApprovalRequest> approvals;
    std::vector<std::string> suggestedRules;
};
BOOST_DESCRIBE_STRUCT(AgentsSnapshot, (),
                      (enabled, port, running, listenError, keys, hosts, folders, blockedHosts, resolved,
                       treeLoaded, terminals, approvals, suggestedRules))

} // namespace velith::agents

template <>
inline constexpr velith::json::Tags<2> velith::json::tags<velith::agents::Source> = {
    "Source", "kind", {"host", "folder"}};
