#include "ssh/config_import/jump_hosts.h"

#include "ssh/config_import/config_line.h"
#include "ssh/jump/route.h"
#include "utils/text.h"

#include <algorithm>
#include <set>
#include <unordered_map>

namespace velith::ssh::config_import {

namespace {

constexpr std::size_t most_jump_hosts = 5000;
constexpr std::size_t longest_proxy_jump = 4096;

// It can name thousands, so only one more is read than a route can have: connecting is then refused, as it
// would be with all of them.
Result<std::vector<std::string>, std::string> jumps_of(const ResolvedHost& resolved) {
    const auto& options = resolved.host.options;
    const auto option = std::ranges::find(options, "proxyjump", &ScannedOption::key);
    if (option == options.end() || text::equal_ignoring_ascii_case(option->value, "none"))
        return {};
    const auto expanded = TRY(expand_proxy_jump(option->value, tokens_of(resolved), longest_proxy_jump));
    const auto all = text::split(expanded, ',');
    return std::vector<std::string>(all.begin(),
                                    all.begin() + std::min(all.size(), jump::MAX_JUMP_HOSTS + 1));
}

ResolvedHost as_jump_host(ResolvedHost resolved, const std::string& written, const Jump& jump) {
    auto& host = resolved.host;
    host.alias = written;
    host.port = jump.port.value_or(host.port);
    if (jump.user) {
        host.user = jump.user;
        host.userSource = UserSource::config;
    }
    // ssh only passes through it, and opens none of its forwards.
    std::erase_if(host.options, [](const ScannedOption& option) { return !tells_the_way(option.key); });
    return resolved;
}

} // namespace

Result<void, std::string> add_jump_hosts(std::vector<ResolvedHost>& hosts, const ResolveHost& resolve) {
    std::unordered_map<std::string, std::size_t> entries;
    for (std::size_t i = 0; i < hosts.size(); ++i)
        entries.emplace(hosts[i].name, i);
    const auto is_entry = [&](const Jump& jump) {
        const auto entry = entries.find(jump.name);
        if (entry == entries.end())
            return false;
        const auto& host = hosts[entry->second].host;
        return jump.port.value_or(host.port) == host.port && (!jump.user || jump.user == host.user);
    };

    std::set<std::string> added;
    // The list grows while it is walked: jump hosts can have their own.
    for (std::size_t i = 0; i < hosts.size(); ++i) {
        // A pattern can give each jump host another one without end. The last then leads to itself, which is
        // refused when connecting, as the whole way would be.
        if (hosts[i].depth > jump::MAX_JUMP_HOSTS) {
            hosts[i].host.jumps = {hosts[i].host.alias};
            continue;
        }
        for (auto& written : TRY(jumps_of(hosts[i]))) {
            // A token can stand for an IPv6 address, whose colons begin no port.
            const auto jump = read_jump(written).value_or(Jump{written});
            if (is_entry(jump)) {
                written = jump.name;
            } else if (added.insert(written).second) {
                if (added.size() > most_jump_hosts)
                    return too_much(fmt::format("names more than {} jump hosts", most_jump_hosts));
                hosts.push_back(as_jump_host(TRY(resolve(jump.name)), written, jump));
                hosts.back().depth = hosts[i].depth + 1;
            }
            hosts[i].host.jumps.push_back(std::move(written));
        }
    }
    return {};
}

} // namespace velith::ssh::config_import
