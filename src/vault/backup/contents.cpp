/*
 * Reduces the rows of a backup to one hash. Rows of all four lists and the flag become lines of
 * text, which are sorted, joined with newlines and hashed.
 */
#include "vault/backup/contents.h"

#include "crypto/primitives.h"

#include <algorithm>
#include <fmt/format.h>

namespace velith::vault::backup {

// An absent optional and an empty one give the same text, but a `sortOrder` of 0 gives "0" and an
// absent one nothing.
static std::string digest_line(const BackupEntryInput& entry) {
    return fmt::format("{}|{}|{}|{}|{}|{}|{}|{}|{}|{}|{}|{}", entry.kind, entry.id, entry.teamId.value_or(""),
                       entry.personalWorkspaceId.value_or(""), entry.favorite.value,
                       entry.folder.value_or(""), entry.folderId.value_or(""), entry.parentId.value_or(""),
                       entry.sortOrder ? std::to_string(*entry.sortOrder) : "", entry.encryptedCek,
                       entry.encryptedPayload, entry.payloadAad);
}

std::string contents_digest(const BackupContents& contents) {
    std::vector<std::string> lines;
    for (const auto& entry : contents.entries)
        lines.push_back(digest_line(entry));
    for (const auto& workspace : contents.workspaces.value)
        lines.push_back(fmt::format("workspace|{}|{}", workspace.id, workspace.name));
    for (const auto& team : contents.teams.value)
        lines.push_back(fmt::format("team|{}|{}|{}", team.id, team.name, team.personalMinRole));
    for (const auto& chosen : contents.hostOverrides.value)
        lines.push_back(fmt::format("connect-as|{}|{}", chosen.hostId, chosen.identityId));
    // This line is there even for empty contents, so `text` has a last newline for `pop_back` to
    // remove.
    lines.push_back(fmt::format("hosts-only|{}", contents.fingerprintsOfHostsOnly.value));
    std::ranges::sort(lines);

    // Counts a newline per line, so the appends below don't reallocate.
    std::size_t length = 0;
    for (const auto& line : lines)
        length += line.size() + 1;
    std::string text;
    text.reserve(length);
    for (const auto& line : lines)
        text.append(line).push_back('\n');
    text.pop_back();
    return to_hex(crypto::sha256(as_bytes(text)));
}

} // namespace velith::vault::backup
