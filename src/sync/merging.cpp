#include "sync/merging.h"

#include "cache/files/salvage.h"

#include <algorithm>
#include <map>

namespace velith::sync {

namespace {

std::string_view vault_of(const Record& record) {
    return record.teamId ? std::string_view(*record.teamId) : std::string_view();
}

// Takes records out of folders of other vaults. A teammate's host could otherwise lie in somebody's own
// folder, and be changed or moved along with it.
void leave_strange_folders(cache::FullSyncSnapshotPayload& snapshot, const Table& known_folders) {
    std::map<std::string_view, std::string_view> vaults;
    for (const Record& folder : snapshot.folders)
        vaults[folder.id] = vault_of(folder);
    for (const Row& folder : known_folders.rows)
        vaults[folder.id] = vault_of(folder);
    const auto leave = [&](std::optional<std::string>& place, const Record& record) {
        const auto folder = place ? vaults.find(*place) : vaults.end();
        if (folder != vaults.end() && folder->second != vault_of(record))
            place.reset();
    };
    for (Record& host : snapshot.hosts)
        leave(host.folderId, host);
    for (Record& folder : snapshot.folders)
        leave(folder.parentId, folder);
}

// The cache skips other people's records, and host keys without a valid hash of their address.
bool is_wanted(const Kind& kind, const Record& record, const std::string& owner) {
    return (!vault_of(record).empty() || record.userId == owner) &&
           (kind.records != &cache::FullSyncSnapshotPayload::fingerprints ||
            cache::is_lookup_hash(record.hostnameHash));
}

// Whether the server's record is this row, or a later version of it that can be opened. The same content is
// the same version whatever its stamp: a server could else lower the stamps in each answer, and have copies
// made without end.
bool follows(const Kind& kind, const Record& record, const Row& row, const Opens& opens) {
    if (has_same_content(record, row))
        return is_in_same_vault(record, row);
    return record.syncedAt.value_or(0) >= *row.syncedAt && opens(kind.entity_type, record);
}

// The merge of all records of one kind, in four passes.
struct KindMerge {
    const Kind& kind;
    const Table& table;
    const Trust& trust;
    const Opens& opens;
    std::vector<Record>& records;
    std::set<std::string>& kept; // ids of rows that stay as they are
    Merged& merged;

    // Drops what isn't to reach the cache, and sorts the rest.
    void drop_untrusted() {
        // Only a verified team's records are taken. A team that was refused keeps the rows that it had.
        std::erase_if(records, [&](const Record& record) {
            return !vault_of(record).empty() && !trust.verified.contains(*record.teamId);
        });
        // What can't be opened takes the place of no version that can, and doesn't come in as a new entry: no
        // backup could be made, and backups are what helps against a server that loses or withholds entries.
        std::erase_if(records, [&](const Record& record) {
            const Row* row = table.find(record.id);
            const bool is_own = vault_of(record).empty() && is_wanted(kind, record, trust.owner);
            const bool is_known = row && has_same_content(record, *row) && is_in_same_vault(record, *row);
            if (!is_own || is_known || opens(kind.entity_type, record))
                return false;
            kept.insert(record.id);
            ++merged.unreadable;
            return true;
        });
        std::ranges::sort(records, {}, &Record::id);
    }

    Record* find_served(const Row& row) const {
        const auto found = std::ranges::lower_bound(records, row.id, {}, &Record::id);
        return found != records.end() && found->id == row.id && is_wanted(kind, *found, trust.owner)
                   ? &*found
                   : nullptr;
    }

    // Keeps the rows that the server has never had, and those of refused teams.
    void keep_own_rows() {
        for (const Row& row : table.rows) {
            if (!row.is_synced)
                continue;
            auto* record = find_served(row);
            if (record)
                record->lastUsedAt = row.lastUsedAt;
            if ((!row.syncedAt && !record) || (row.teamId && trust.refused.contains(*row.teamId)))
                kept.insert(row.id);
        }
    }

    // Notes the rows that the server has lost or holds in an earlier version.
    void note_lost_versions(const std::set<std::string, std::less<>>& deleted) {
        for (const Row& row : table.rows) {
            if (!row.is_synced || !row.syncedAt.value_or(0) || kept.contains(row.id))
                continue;
            const auto* record = find_served(row);
            // Few copies are kept of a team's entries: when the row may hold a change that was never sent,
            // and when the server has the entry in another vault. It may have been moved to the team after
            // the backup.
            if (row.teamId && row.syncedAt != cache::beyond_any_stamp &&
                (!record || record->teamId == row.teamId))
                continue;
            if (record ? !follows(kind, *record, row, opens) : !deleted.contains(row.id))
                merged.behind.push_back({std::string(kind.table), row.id});
        }
    }

    // Drops what the cache has already, and adds its ids to the list.
    void drop_up_to_date(std::vector<std::string>& up_to_date) {
        std::ranges::for_each(records, cache::tidy);
        std::erase_if(records, [&](const Record& record) {
            const auto* row = table.find(record.id);
            if (!row || !row->is_synced || kept.contains(record.id) || !table.is_up_to_date(*row, record))
                return false;
            up_to_date.push_back(record.id);
            return true;
        });
    }
};

} // namespace

Merged merge(ServedVault served, const Tables& tables, const Trust& trust, std::set<std::string> waiting,
             const Opens& opens) {
    Merged merged;
    auto& snapshot = merged.snapshot = std::move(served.snapshot);
    auto& kept = waiting;
    // The server may mend a record that can't be read, and until then this device's version of it stays.
    kept.insert(served.unreadable.begin(), served.unreadable.end());
    static_assert(kinds[0].records == &cache::FullSyncSnapshotPayload::folders);
    leave_strange_folders(snapshot, tables[0]);

    std::vector<std::string> up_to_date;
    for (std::size_t i = 0; i < tables.size(); ++i) {
        KindMerge one{kinds[i], tables[i], trust, opens, snapshot.*kinds[i].records, kept, merged};
        one.drop_untrusted();
        one.keep_own_rows();
        one.note_lost_versions(served.deleted);
        one.drop_up_to_date(up_to_date);
    }
    merged.is_complete = kept.empty();
    snapshot.userId = trust.owner;
    snapshot.keepLocalIds = std::move(up_to_date);
    snapshot.keepLocalIds->insert(snapshot.keepLocalIds->end(), kept.begin(), kept.end());
    return merged;
}

} // namespace velith::sync
