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

// An element of a ProxyJump: [user@]host[:port], or the same as an ssh URI.
struct Jump {
    std::string name;
    std::optional<std::string> user;
    std::optional<std::uint16_t> port;
};

Jump read_jump(std::string_view text) {
    Jump jump;
    constexpr std::string_view scheme = "ssh://";
    if (text::equal_ignoring_ascii_case(text.substr(0, scheme.size()), scheme)) {
        text.remove_prefix(scheme.size());
        text = text.substr(0, text.find('/'));
    }
    if (const auto at = text.rfind('@'); at != text.npos) {
        jump.user = text.substr(0, at);
        text.remove_prefix(at + 1);
    }
    const auto bracket = text.starts_with('[') ? text.find(']') : text.npos;
    const auto colon = text.find(':', bracket == text.npos ? 0 : bracket);
    if (colon != text.npos)
        jump.port = read_port(text.substr(colon + 1));
    jump.name = bracket == text.npos ? text.substr(0, colon) : text.substr(1, bracket - 1);
    return jump;
}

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
            auto jump = read_jump(written);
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
