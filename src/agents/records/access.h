#pragma once

#include "utils/json_set.h"

#include <boost/describe/class.hpp>

// What an account allows agents: as it is stored, and as the window sends and shows it.
namespace velith::json {

template <class T>
bool operator==(const Defaulted<T>& a, const Defaulted<T>& b) {
    return a.value == b.value;
}

} // namespace velith::json

namespace velith::agents {

// The values of both enums are ranked: a later one allows more.
enum class CommandLevel : std::uint8_t { ask, allowlist, full };
enum class FileAccess : std::uint8_t { none, read, read_write };

struct HostLabel {
    std::string name;
    std::string hostname;
    std::uint16_t port = 0;
    json::Omitted<std::string> username;
    json::Omitted<std::string> teamId;
    json::Omitted<std::string> teamName;

    bool operator==(const HostLabel&) const = default;
};
BOOST_DESCRIBE_STRUCT(HostLabel, (), (name, hostname, port, username, teamId, teamName))

struct FolderLabel {
    std::string name;
    json::Omitted<std::string> teamId;
    json::Omitted<std::string> teamName;

    bool operator==(const FolderLabel&) const = default;
};
BOOST_DESCRIBE_STRUCT(FolderLabel, (), (name, teamId, teamName))

// How much agents may do: the caps that a team sets, or the levels of one share.
struct Limits {
    CommandLevel commands = CommandLevel::ask;
    FileAccess files = FileAccess::none;
    json::Defaulted<bool> filesAsRoot;

    bool allows_root() const { return filesAsRoot && files != FileAccess::none; }

    bool operator==(const Limits&) const = default;
};
BOOST_DESCRIBE_STRUCT(Limits, (), (commands, files, filesAsRoot))

struct HostShare {
    json::Defaulted<CommandLevel> commands;
    json::Defaulted<FileAccess> files;
    json::Defaulted<std::vector<std::string>> rules;
    json::Defaulted<bool> filesAsRoot;
    json::Defaulted<HostLabel> label;

    const std::optional<std::string>& team() const { return label.value.teamId; }

    // File access as root counts only while files are shared at all.
    Limits levels() const { return {commands, files, {filesAsRoot && files != FileAccess::none}}; }

    bool operator==(const HostShare&) const = default;
};
BOOST_DESCRIBE_STRUCT(HostShare, (), (commands, files, rules, filesAsRoot, label))

struct FolderGrant {
    json::Defaulted<bool> blocked; // hosts in this folder don't get the shares of folders above it
    json::Defaulted<CommandLevel> commands;
    json::Defaulted<FileAccess> files;
    json::Defaulted<std::vector<std::string>> rules;
    json::Defaulted<bool> filesAsRoot;
    json::Defaulted<FolderLabel> label;

    HostShare share_for(const HostLabel& host) const {
        return {commands, files, rules, {filesAsRoot && files != FileAccess::none}, {host}};
    }

    bool operator==(const FolderGrant&) const = default;
};
BOOST_DESCRIBE_STRUCT(FolderGrant, (), (blocked, commands, files, rules, filesAsRoot, label))

struct AgentKey {
    std::string id;
    std::string name;
    std::string tokenHash; // the key's text itself is kept nowhere
    std::int64_t createdAt = 0;
    json::Omitted<std::int64_t> lastUsedAt;
};
BOOST_DESCRIBE_STRUCT(AgentKey, (), (id, name, tokenHash, createdAt, lastUsedAt))

struct AgentAccess {
    json::Defaulted<bool> enabled;
    json::Defaulted<std::uint16_t> port{47823};
    json::Defaulted<std::vector<AgentKey>> keys;
    json::Defaulted<std::map<std::string, HostShare>> hosts;
};
BOOST_DESCRIBE_STRUCT(AgentAccess, (), (enabled, port, keys, hosts))

struct ServerAddress {
    std::string hostname;
    std::uint16_t port = 0;
    std::string username;

    bool operator==(const ServerAddress&) const = default;
};
BOOST_DESCRIBE_STRUCT(ServerAddress, (), (hostname, port, username))

struct RouteStop {
    std::string hostname;
    std::uint16_t port = 0;
    std::optional<std::string> username; // absent while the user of the login isn't known

    bool operator==(const RouteStop&) const = default;
};
BOOST_DESCRIBE_STRUCT(RouteStop, (), (hostname, port, username))

// The jump hosts in the order in which they are passed, then the host itself.
using Route = std::vector<RouteStop>;
using Routes = std::map<std::string, Route>; // by the hosts to which they lead

struct AgentGrants {
    json::Defaulted<std::map<std::string, FolderGrant>> folders;
    json::Defaulted<std::set<std::string>> blockedHosts;
    // By folder, the hosts that the user knows to be shared by the folder's grant. The folder's other hosts
    // are provisional: agents can't use them before the user has confirmed them.
    json::Defaulted<std::map<std::string, std::set<std::string>>> acknowledged;
    // By host, the route that led to it when the user last shared the host or confirmed its route.
    json::Defaulted<Routes> routes;
    // The hosts that wait for the user to confirm them, and of which the user has been told.
    json::Defaulted<std::set<std::string>> toldOf;

    bool operator==(const AgentGrants&) const = default;
};
BOOST_DESCRIBE_STRUCT(AgentGrants, (), (folders, blockedHosts, acknowledged, routes, toldOf))

struct HostShareInput {
    CommandLevel commands = CommandLevel::ask;
    FileAccess files = FileAccess::none;
    json::Defaulted<std::vector<std::string>> rules;
    json::Defaulted<bool> filesAsRoot;
    HostLabel label;
};
BOOST_DESCRIBE_STRUCT(HostShareInput, (), (commands, files, rules, filesAsRoot, label))

struct FolderGrantInput {
    json::Defaulted<bool> blocked;
    json::Defaulted<CommandLevel> commands;
    json::Defaulted<FileAccess> files;
    json::Defaulted<std::vector<std::string>> rules;
    json::Defaulted<bool> filesAsRoot;
    FolderLabel label;
};
BOOST_DESCRIBE_STRUCT(FolderGrantInput, (), (blocked, commands, files, rules, filesAsRoot, label))

// A team that allows agents. Without limits it sets no caps.
struct TeamAgentPolicy {
    std::string id;
    std::optional<Limits> limits;
};
BOOST_DESCRIBE_STRUCT(TeamAgentPolicy, (), (id, limits))

} // namespace velith::agents

namespace velith {

template <>
inline constexpr auto json::words<agents::CommandLevel> = std::to_array<json::Word<agents::CommandLevel>>({
    {agents::CommandLevel::ask, "ask"},
    {agents::CommandLevel::allowlist, "allowlist"},
    {agents::CommandLevel::full, "full"},
});

template <>
inline constexpr auto json::words<agents::FileAccess> = std::to_array<json::Word<agents::FileAccess>>({
    {agents::FileAccess::none, "none"},
    {agents::FileAccess::read, "read"},
    {agents::FileAccess::read_write, "readWrite"},
});

} // namespace velith
