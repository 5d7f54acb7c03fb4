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
        .name = shown_name(label.name, id),
        .port = label.port,
        .rules = share.commands == CommandLevel::allowlist ? share.rules.value : std::vector<std::string>(),
        .team = label.teamName ? std::optional(shown_name(*label.teamName, "a team")) : std::nullopt,
        .username = label.username,
    };
}

// A server that waits for the user's word is meant only if no other has the name.
Result<std::string, std::string> id_by_name(const Shares& shares, const std::string& server) {
    const auto name = shown_name(server, "");
    std::vector<std::string> known, waiting;
    for (const auto& [id, one] : shares.resolved())
        if (text::equal_ignoring_ascii_case(shown_name(one.share.label.value.name, id), name))
            (one.waits() ? waiting : known).push_back(id);
    if (known.size() > 1)
        return Fail(
            fmt::format("Several shared servers are called \"{}\"; use the id from list_servers.", server));
    if (known.empty() && waiting.empty())
        return Fail(shares.are_incomplete() ? still_starting
                                            : "No shared server has that id or name. Call list_servers.");
    return known.empty() ? waiting.front() : known.front();
}

} // namespace

Result<Target, std::string> find_target(AgentsRuntime& runtime, const AgentIdentity& agent,
                                        const std::string& server) {
    const auto shares = TRY(runtime.still_valid(agent));
    const auto id = shares.resolved(server) ? server : TRY(id_by_name(shares, server));
    const auto share = TRY(shares.usable(id));
    return Target{id, shown_name(share.label.value.name, id), share,
                  ssh::find_destination(runtime.app(), id)};
}

bool Target::still_leads_there(const shell::App& app) const {
    const auto now = ssh::find_destination(app, id);
    return destination ? now && destination->agrees_with(*now) : !now;
}

Result<std::string, std::string> list_servers(const Shares& shares) {
    ServerList list;
    for (const auto& [id, share] : shares.usable())
        list.servers.push_back(row_of(id, share));
    if (list.servers.empty() && shares.are_incomplete())
        return Fail(still_starting);
    if (list.servers.empty())
        return "No servers are shared with AI agents. The user shares them in velith's host list: "
               "right-click a host or folder › AI agent.";
    return json::to_pretty_text(list);
}

} // namespace velith::agents::tools
