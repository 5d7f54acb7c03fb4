#include "agents/tools/target.h"

#include "utils/text.h"

#include <fmt/format.h>

namespace velith::agents::tools {

namespace {

struct ServerRow {
    std::string_view commands;
    std::string_view files;
    bool files_as_root;
    std::string hostname;
    std::string id;
    std::string name;
    std::uint16_t port;
    std::vector<std::string> rules;
    std::optional<std::string> team;
    std::optional<std::string> username;
};
BOOST_DESCRIBE_STRUCT(ServerRow, (),
                      (commands, files, files_as_root, hostname, id, name, port, rules, team, username))

struct ServerList {
    std::vector<ServerRow> servers;
};
BOOST_DESCRIBE_STRUCT(ServerList, (), (servers))

ServerRow row_of(const std::string& id, const HostShare& share) {
    constexpr std::string_view command_words[] = {"ask", "rules", "full"};
    constexpr std::string_view file_words[] = {"none", "read", "read_write"};
    const auto& label = share.label.value;
    return {
        .commands = command_words[std::to_underlying(share.commands.value)],
        .files = file_words[std::to_underlying(share.files.value)],
        .files_as_root = share.levels().allows_root(),
        .hostname = label.hostname,
        .id = id,
        .name = label.name,
        .port = label.port,
        .rules = share.commands == CommandLevel::allowlist ? share.rules.value : std::vector<std::string>(),
        .team = label.teamName,
        .username = label.username,
    };
}

Result<std::string, std::string> id_by_name(const Shares& shares, const std::string& server) {
    auto named = shares.resolved();
    std::erase_if(named, [&](const auto& host) {
        return !text::equal_ignoring_ascii_case(host.second.share.label.value.name, text::trim(server));
    });
    if (named.empty())
        return Fail("No shared server has that id or name. Call list_servers.");
    if (named.size() > 1)
        return Fail(
            fmt::format("Several shared servers are called \"{}\"; use the id from list_servers.", server));
    return named.begin()->first;
}

} // namespace

Result<Target, std::string> find_target(AgentsRuntime& runtime, const AgentIdentity& agent,
                                        const std::string& server) {
    const auto shares = TRY(runtime.still_valid(agent));
    const auto id = shares.resolved(server) ? server : TRY(id_by_name(shares, server));
    const auto resolved = *shares.resolved(id);
    const auto share = shares.effective(resolved);
    if (!shares.share_active(share))
        return Fail(team_forbids);
    return Target{id, share.label.value.name, share, resolved.leads_elsewhere,
                  ssh::find_destination(runtime.app(), id)};
}

bool Target::still_leads_there(const shell::App& app) const {
    const auto now = ssh::find_destination(app, id);
    return destination ? now && destination->agrees_with(*now) : !now;
}

std::string list_servers(const Shares& shares) {
    ServerList list;
    for (const auto& [id, share] : shares.effective_map())
        if (shares.share_active(share))
            list.servers.push_back(row_of(id, share));
    if (list.servers.empty())
        return "No servers are shared with AI agents. The user shares them in velith's host list: "
               "right-click a host or folder › AI agent.";
    return json::to_pretty_text(list);
}

} // namespace velith::agents::tools
