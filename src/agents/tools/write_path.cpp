/*
 * Looks at a path part by part with lstat, from the top down, and refuses it at the first link.
 * The early check passes over errors, while the two later ones share check_way, which reports
 * them. For a write as root, check_way also asks at each folder whether the signed-in account
 * could swap the next part, using the user and group IDs that the server reports for that account.
 */
#include "agents/tools/write_path.h"

#include "sftp/elevation/run_script.h"
#include "sftp/paths/paths.h"
#include "utils/number.h"
#include "utils/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace velith::agents::tools {

namespace {

using Done = Result<void, std::string>;
using sftp::Attributes;

struct Account {
    std::string name;
    std::uint32_t uid = 0;
    std::vector<std::uint32_t> gids;

    // Whether the account can put something else in the entry's place. Access control lists aren't
    // considered.
    bool can_replace(const Attributes& entry, const Attributes& folder) const {
        // An entry whose owner is unknown counts as owned by the account, so missing facts lead to
        // a refusal.
        const auto owns = [&](const Attributes& one) { return !one.owner || one.owner->uid == uid; };
        if (uid == 0)
            return false; // no danger: root can write to every file anyway
        // The owner of a folder can give itself write permission at any time, so its current mode
        // doesn't matter. Past this line both the owner and the permissions of the folder are
        // known, and the lines below read them unchecked.
        if (owns(folder) || !folder.permissions)
            return true;
        const auto mode = *folder.permissions;
        const bool can_write =
            (mode & S_IWOTH) || ((mode & S_IWGRP) && std::ranges::count(gids, folder.owner->gid) > 0);
        // In a sticky folder, such as one with mode 1777, write permission alone isn't enough to
        // rename or delete an entry: it takes the owner of the entry or of the folder, and the
        // latter was handled above.
        return can_write && (!(mode & S_ISVTX) || owns(entry));
    }
};

Result<Account, std::string> account_of(AgentConnection& connection) {
    const auto output =
        sftp::elevation::run_script(connection.ssh(), nullptr, "id -u; id -G", sftp::elevation::probe_limits);
    // The user ID comes first, then the groups: "1000" and "1000 27" give uid 1000 and gids 1000
    // and 27. A failed script counts as empty output and ends in the refusal below.
    std::vector<std::uint32_t> ids;
    for (const auto word : text::split_words(output.value_or("")))
        if (const auto id = text::read_number<std::uint32_t>(word))
            ids.push_back(*id);
    if (ids.size() < 2)
        return Fail(
            fmt::format("Could not learn which groups {} is in; nothing was written.", connection.username));
    return Account{connection.username, ids[0], {ids.begin() + 1, ids.end()}};
}

// "/srv/app" gives "/", "/srv" and "/srv/app". None but the root ends with a slash: asked about "/srv/", a
// server would follow a link of that name instead of reporting it.
std::vector<std::string> parts_of(const std::string& path) {
    std::vector<std::string> parts;
    if (path.starts_with('/'))
        parts.emplace_back("/");
    // Repeated slashes stay inside a part but make no part of their own: "/srv//app/" gives "/",
    // "/srv" and "/srv//app". An empty path gives no parts.
    for (std::size_t end = 0, begin; (begin = path.find_first_not_of('/', end)) != path.npos;) {
        end = std::min(path.find('/', begin), path.size());
        parts.push_back(path.substr(0, end));
    }
    return parts;
}

std::string link_refusal(const SharedSftp& sftp, const std::string& link, const std::string& path,
                         const std::stop_token& stop) {
    return fmt::format(
        "Nothing was written: {} is a link, and the user was not shown where it leads. Give the "
        "path without links: {}",
        link, sftp->real_path(path, stop).value_or("(unknown)"));
}

// Fails when the path leads through a link, or when the given account could still put one there after this
// check.
Done check_way(AgentConnection& connection, const SharedSftp& sftp, const std::string& path,
               const std::optional<Account>& account, const std::stop_token& stop) {
    std::string folder;
    Attributes in_folder;
    for (const auto& part : parts_of(path)) {
        const auto found = sftp->lstat(part, stop);
        const bool is_missing = !found && found.error().is(sftp::StatusCode::no_such_file);
        // With any error but a missing file, a link can't be ruled out, so the write is refused.
        if (!found && !is_missing) {
            connection.forget_if_gone(sftp, found.error());
            return Fail(fmt::format("Could not open {}: {}", path, found.error().text));
        }
        if (found && found->is_link())
            return Fail(link_refusal(sftp, part, path, stop));
        // The first part has no folder before it to judge. This stands before the return for a
        // missing part, because whoever can write to the folder could still create a link under
        // the free name.
        if (account && !folder.empty() && account->can_replace(found.value_or(Attributes()), in_folder))
            return Fail(
                fmt::format("Nothing was written: {} can change {}, and could lead root to another "
                            "file from there. Write there without as_root, or run a command with sudo.",
                            account->name, folder));
        if (is_missing)
            return {}; // what doesn't exist is no link, and nothing is behind it
        folder = part;
        in_folder = *found;
    }
    return {};
}

} // namespace

Done refuse_visible_links(const SharedSftp& sftp, const std::string& path, const std::stop_token& stop) {
    for (const auto& part : parts_of(path)) {
        const auto found = sftp->lstat(part, stop);
        // Any error ends the look without a refusal, even a lack of permission: this session may
        // see less than the one that writes.
        if (!found)
            break;
        if (found->is_link())
            return Fail(link_refusal(sftp, part, path, stop));
    }
    return {};
}

Done refuse_links(AgentConnection& connection, const SharedSftp& sftp, const std::string& path,
                  const std::stop_token& stop) {
    return check_way(connection, sftp, path, std::nullopt, stop);
}

Done refuse_links_as_root(AgentConnection& connection, const SharedSftp& root_sftp, const std::string& path,
                          const std::stop_token& stop) {
    // Asked over the connection's own SSH session, not through root_sftp, since the check is about
    // the account that signed in.
    const auto account = TRY(account_of(connection));
    // A relative path is put behind the folder where the root session starts, so that the folders
    // above it are checked as well.
    const auto home = path.starts_with('/') ? "" : root_sftp->real_path(".", stop).value_or("");
    return check_way(connection, root_sftp, home.empty() ? path : sftp::remote_child_path(home, path),
                     account, stop);
}

} // namespace velith::agents::tools
