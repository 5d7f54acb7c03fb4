/*
 * Answers whether a window may call a command and whether an address may be requested or opened,
 * by matching labels and addresses with patterns. built_in turns two command tables into grants,
 * and an AccessAuthority then looks them up without changing them. What no grant or pattern allows
 * is refused, and a denial outweighs whatever allows the same thing.
 */
#include "shell/access.h"

#include "config/shell_commands.tsv.h"
#include "shell/command_table.h"
#include "utils/text.h"

#include <algorithm>

namespace velith::shell {
namespace {

constexpr std::string_view main_window = "main";
constexpr std::string_view detached_windows = "detached-*";

// "*" stands for any run of characters, the empty one included.
bool matches(std::string_view pattern, std::string_view text) {
    auto star = pattern.find('*');
    if (star == pattern.npos)
        return pattern == text;
    // The part before the first star must stand at the start of the text. For "detached-*" and
    // "detached-3" that leaves "3" and an empty pattern, which matches.
    if (!text.starts_with(pattern.substr(0, star)))
        return false;
    text.remove_prefix(star);
    pattern.remove_prefix(star + 1);
    if (pattern.empty())
        return true;
    // Tries the rest of the pattern at each position, as if the star had taken up the characters
    // before it.
    for (; !text.empty(); text.remove_prefix(1))
        if (matches(pattern, text))
            return true;
    // The star has now taken the whole text, so this succeeds only if the rest of the pattern can
    // match nothing, as a further "*" can.
    return matches(pattern, text);
}

// The pattern's scheme, host and port must be those of the address; "*" can stand in its path. A pattern
// without a path matches every path.
bool matches_address(std::string_view pattern, const Url& url) {
    // Searching behind "://" finds the slash that begins the path, not those of the scheme.
    // Without such a slash, min cuts at the end of the pattern and the path stays empty.
    auto slash = std::min(pattern.find('/', pattern.find("://") + 3), pattern.size());
    auto origin = Url::parse(pattern.substr(0, slash));
    auto path = pattern.substr(slash);
    // Both origins must exist before they are compared, so that an address without one matches no
    // pattern.
    return origin && url.origin() && origin->origin() == url.origin() &&
           (path.empty() || path == "/" || matches(path, url.path));
}

template <class Matches>
bool admits(const GrantScope& scope, Matches matches) {
    // An empty list of allowed patterns admits nothing, since any_of fails on an empty range.
    return std::ranges::none_of(scope.deny, matches) && std::ranges::any_of(scope.allow, matches);
}

} // namespace

CommandAccessTable CommandAccessTable::built_in() {
    CommandAccessTable table;
    for (const auto& row : command_table()) {
        auto& grants = table.allowed_grants[row.name];
        if (!row.is_for_main_only)
            grants.push_back({{detached_windows}});
        grants.push_back({{main_window}});
    }
    // Trimming the end keeps a final line break from adding an empty row, which would have no
    // second cell to read.
    for (auto line : text::split(text::trim_end(config::shell_commands_tsv), '\n')) {
        auto cells = text::split(line, '\t');
        // The cells "store" and "get" give "plugin:store|get".
        auto key = "plugin:" + std::string(cells[0]) + "|" + std::string(cells[1]);
        // Other words add no grant. A command with no known word gets no entry in the table, and
        // check refuses it in every window.
        for (auto windows : text::split(cells[3], ' '))
            if (windows == "both")
                table.allowed_grants[key].push_back({{detached_windows, main_window}});
            else if (windows == "main")
                table.allowed_grants[key].push_back({{main_window}});
    }
    return table;
}

Result<void, std::string> AccessAuthority::check(std::string_view key, const Caller& caller) const {
    auto allowed = table_.allowed_grants.find(key);
    // The order matters: the search result may be used only once it is known not to be the end of
    // the map.
    bool may_call = caller.is_local && !table_.denied_grants.contains(key) &&
                    allowed != table_.allowed_grants.end() &&
                    std::ranges::any_of(allowed->second, [&](const CommandGrant& grant) {
                        return std::ranges::any_of(grant.windows,
                                                   [&](auto label) { return matches(label, caller.label); });
                    });
    if (!may_call)
        return Fail("Command " + std::string(key) + " not allowed by ACL");
    return {};
}

Result<void, std::string> AccessAuthority::check_request(const Url& url) const {
    // at throws when the scope is missing, so the scopes given to the constructor must include
    // "http", and "opener" for check_opening.
    if (!admits(scopes_.at("http"),
                [&](const std::string& pattern) { return matches_address(pattern, url); }))
        return Fail("url not allowed on the configured scope: " + url.text());
    return {};
}

Result<void, std::string> AccessAuthority::check_opening(std::string_view url,
                                                         const std::optional<std::string>& program) const {
    if (program)
        return Fail("Not allowed to open url " + std::string(url) + " with " + *program);
    if (!admits(scopes_.at("opener"), [&](const std::string& pattern) { return matches(pattern, url); }))
        return Fail("Not allowed to open url " + std::string(url));
    return {};
}

} // namespace velith::shell
