/*
 * Checks a server or folder form and builds the record to store from it. Both pass their rules
 * through `checked_rules`, and the first failure ends the check with its text.
 */
#include "agents/policy/share_checks.h"

#include "agents/policy/policy.h"
#include "utils/text.h"

#include <fmt/format.h>

namespace velith::agents {

static Result<std::vector<std::string>, std::string> checked_rules(const std::vector<std::string>& typed,
                                                                   std::string_view holder) {
    std::vector<std::string> rules;
    std::set<std::string> seen;
    for (const auto& rule : typed) {
        auto normal = normalize_rule(rule);
        if (!normal)
            return Fail(fmt::format("\"{}\": {}", text::trim(rule), normal.error()));
        // Compared in normal form, so "ls  -l" and "ls -l" count as one rule, which keeps the
        // place of the first.
        if (seen.insert(*normal).second)
            rules.push_back(std::move(*normal));
    }
    // Counted without duplicates: 201 typed rules pass if two of them are the same.
    if (rules.size() > most_rules)
        return Fail(fmt::format("A {} holds at most {} rules.", holder, most_rules));
    return rules;
}

Result<HostShare, std::string> checked_share(HostShareInput input) {
    if (text::trim(input.label.name).empty() || text::trim(input.label.hostname).empty())
        return Fail("A shared server needs its name and address.");
    // Root access to files is stored only if files are shared at all, so the record can't hold it
    // beside `FileAccess::none`.
    return HostShare{
        .commands = {input.commands},
        .files = {input.files},
        .rules = {TRY(checked_rules(input.rules, "server"))},
        .filesAsRoot = {input.filesAsRoot && input.files != FileAccess::none},
        .label = {std::move(input.label)},
    };
}

Result<FolderGrant, std::string> checked_folder_grant(FolderGrantInput input) {
    if (text::trim(input.label.name).empty())
        return Fail("A shared folder needs its name.");
    return FolderGrant{
        .blocked = input.blocked,
        .commands = input.commands,
        .files = input.files,
        .rules = {TRY(checked_rules(input.rules, "folder"))},
        .filesAsRoot = {input.filesAsRoot && input.files != FileAccess::none},
        .label = {std::move(input.label)},
    };
}

} // namespace velith::agents
