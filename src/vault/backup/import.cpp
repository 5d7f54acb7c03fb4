#include "vault/backup/import.h"

#include "fingerprints/opening.h"
#include "key_manager/vault_entry.h"
#include "utils/exact_number.h"
#include "utils/files.h"
#include "utils/id.h"
#include "utils/json_members.h"
#include "utils/text.h"
#include "vault/backup/file.h"
#include "vault/entries/references.h"

namespace velith::vault::backup {

namespace {

using backup_file::damaged;

Result<BackupDocument, Refusal> read_document(std::string_view plaintext) {
    auto document = json::read<BackupDocument>(plaintext);
    if (!document)
        return Fail(damaged);
    TRY(check_entry_count(document->entries.size()));
    for (auto& entry : document->entries) {
        if (!kinds::is_record(entry.kind) && entry.kind != kinds::workspace)
            return Fail("Unknown entry kind in backup: " + entry.kind);
        // Rounded by a page, it would no longer be an integer in the cache, which then would read no host at
        // all.
        if (entry.sortOrder < -most_exact || entry.sortOrder > most_exact)
            entry.sortOrder.reset();
    }
    return std::move(*document);
}

using Ids = std::unordered_map<std::string, std::string>; // from old to new

std::optional<std::string> find_in(const Ids& ids, const std::optional<std::string>& old_id) {
    const auto found = old_id ? ids.find(*old_id) : ids.end();
    return found == ids.end() ? std::nullopt : std::optional(found->second);
}

// A key, an identity or a host of the document.
struct Item {
    const BackupEntry* entry;
    std::string new_id;
    bool is_same_there; // the vault has it, and references lead there
};

class Items {
  public:
    Items(const BackupDocument& document, const Present& present, const std::string& workspace_id)
        : present_(present) {
        const auto same = present.same_as_in(document);
        for (const auto& entry : document.entries) {
            // Such entries of teams are in files from before they were left out of backups.
            if (!kinds::is_item(entry.kind) || (entry.teamId && !json::parse(entry.payload.view())))
                continue;
            // What the vault's entries still name comes back as what they name. In a file of another account
            // the id is that account's, and the server would refuse it here.
            const bool is_lost = !entry.teamId && entry.personalWorkspaceId == workspace_id &&
                                 present.has_lost(entry.id) && returning_.insert(entry.id).second;
            const auto there = is_lost ? std::nullopt : find_in(same, entry.id);
            const auto& item =
                all.emplace_back(&entry, is_lost ? entry.id : id::generate(), there.has_value());
            // A host of the vault stays the one that is meant, whatever has become of it.
            const bool is_host = entry.kind == kinds::host;
            const auto& id = is_host && present.has_id(entry.id) ? entry.id : there ? *there : item.new_id;
            // Nothing signs in with a host. What a file calls so may be an identity here. Of two entries with
            // one id, references mean the later one.
            (is_host ? hosts : logins_)[entry.id] = id;
            if (is_host && entry.teamId)
                hosts_of_teams_[*entry.teamId][entry.id] = id;
        }
    }

    // Whether somebody who wants only what is missing can do without the item. The vault may have the same
    // identity or key with another secret by now. Then the earlier one is missing if something that comes
    // back signs in with it, so ask about hosts first, then about identities, then about keys.
    bool is_still_there(const Item& item) const {
        return item.is_same_there || (present_.has_id(item.entry->id) && !needed_.contains(item.entry->id));
    }

    // What the reference of an item becomes, by the rule at `place_references`.
    std::optional<json::Value> place(const Item& item, const Reference& reference, const json::Value& id) {
        const auto old = json::text_of(&id);
        if (reference.kind != kinds::host) {
            if (old && !is_still_there(item))
                needed_.insert(*old);
            return find_in(logins_, old);
        }
        if (const auto& team_id = item.entry->teamId) {
            const auto of_team = hosts_of_teams_.find(*team_id);
            return of_team == hosts_of_teams_.end() ? std::nullopt : find_in(of_team->second, old);
        }
        // The user's own host may use a jump host that the file lacks: a team's, which is still in the vault.
        const auto known = find_in(hosts, old);
        return known ? known : old;
    }

    std::vector<Item> all; // in the document's order
    Ids hosts;

  private:
    const Present& present_;
    Ids logins_; // keys and identities
    std::unordered_set<std::string> returning_;
    std::unordered_map<std::string, Ids> hosts_of_teams_;
    std::unordered_set<std::string> needed_;
};

std::string label_of(const json::Value& payload) {
    return json::text_member(payload, payload.find("label") ? "label" : "name").value_or("");
}

Result<ImportedFingerprint, Refusal> fingerprint_of(const BackupEntry& entry, const Ids& host_ids) {
    const auto record = fingerprints::parse_fingerprint_payload(entry.payload.view());
    if (!record)
        return Fail(damaged);
    return ImportedFingerprint{
        record->hostname, record->port,     record->fingerprint, record->algorithm,
        record->hostName, record->username, record->hostKeyType, find_in(host_ids, record->hostEntryId)};
}

Result<ImportedEntry, Refusal> reseal(const Item& item, Items& items, FolderPlan& plan,
                                      const key_manager::KeyManager& account,
                                      const std::string& workspace_id) {
    const auto& entry = *item.entry;
    auto payload = json::parse(entry.payload.view());
    if (!payload)
        return Fail(damaged);
    if (auto* members = payload->object())
        place_references(*members, [&](const Reference& reference, const json::Value& id) {
            return items.place(item, reference, id);
        });
    payload->sort();
    ImportedItem imported{.id = item.new_id,
                          .kind = entry.kind,
                          .favorite = entry.favorite,
                          .sortOrder = entry.sortOrder,
                          .label = label_of(*payload),
                          .fromTeam = entry.teamId.has_value(),
                          .isStillThere = items.is_still_there(item),
                          .hasChanged = items.is_still_there(item) && !item.is_same_there};
    if (entry.kind == kinds::host)
        imported.folderId = plan.place(Scope::of(entry), entry.folderId);
    else
        imported.folder = plan.place(Scope::of(entry), entry.folder);
    auto sealed = TRY(key_manager::create_vault_entry_with(
        account, SecureString(json::write_secret(*payload).view()), item.new_id, workspace_id));
    return ImportedEntry{std::move(imported), std::move(sealed)};
}

} // namespace

Result<crypto::SecureBytes, Refusal> open_backup(const std::filesystem::path& path, SecureString password) {
    const auto content = read_regular_file(path, backup_file::most_file_bytes);
    if (!content && content.error().reason == UnreadFile::Reason::too_large)
        return Fail("This file is too large to be a velith backup");
    if (!content || !text::is_utf8(content->view()))
        return Fail("The backup file could not be read");
    return backup_file::open(content->view(), password);
}

Result<BackupImportResult, Refusal> reseal_document(const key_manager::KeyManager& account,
                                                    std::string_view user_id, std::string_view plaintext,
                                                    const std::string& workspace_id, const Present& present) {
    TRY(account.require_user(user_id));
    const auto document = TRY(read_document(plaintext));
    Items items(document, present, workspace_id);
    auto plan = TRY(plan_folders(document, present));

    BackupImportResult result{.exportedAt = document.exportedAt};
    result.entries.resize(items.all.size());
    for (const auto kind : {kinds::host, kinds::identity, kinds::key})
        for (std::size_t i = 0; i < items.all.size(); ++i)
            if (const auto& item = items.all[i]; item.entry->kind == kind)
                result.entries[i] = TRY(reseal(item, items, plan, account, workspace_id));
    for (const auto& entry : document.entries)
        if (entry.kind == kinds::fingerprint && !entry.teamId && !present.has_id(entry.id))
            result.fingerprints.push_back(TRY(fingerprint_of(entry, items.hosts)));
    result.folders = std::move(plan.folders);
    return result;
}

} // namespace velith::vault::backup
