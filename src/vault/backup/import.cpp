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

#include <map>

namespace velith::vault::backup {

namespace {

using backup_file::damaged;

// Of two records with one id, references mean the later one.
class NewIds {
  public:
    void add(const std::string& old_id, const std::string& new_id) { ids_[old_id] = new_id; }

    std::optional<std::string> find(const std::optional<std::string>& old_id) const {
        const auto found = old_id ? ids_.find(*old_id) : ids_.end();
        return found == ids_.end() ? std::nullopt : std::optional(found->second);
    }

  private:
    std::unordered_map<std::string, std::string> ids_;
};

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

// The new ids of a document's entries.
struct Places {
    NewIds logins; // keys and identities
    NewIds hosts;
    std::map<std::string, NewIds> hosts_of_teams;

    // What the reference of an entry becomes, by the rule at `place_references`.
    std::optional<json::Value> of(const BackupEntry& entry, const Reference& reference,
                                  const json::Value& id) const {
        const auto old = json::text_of(&id);
        if (reference.kind != kinds::host)
            return logins.find(old);
        if (entry.teamId) {
            const auto of_team = hosts_of_teams.find(*entry.teamId);
            return of_team == hosts_of_teams.end() ? std::nullopt : of_team->second.find(old);
        }
        // The user's own host may use a jump host that the file lacks: a team's, which is still in the vault.
        const auto known = hosts.find(old);
        return known ? known : old;
    }
};

std::string label_of(const json::Value& payload) {
    return json::text_member(payload, payload.find("label") ? "label" : "name").value_or("");
}

Result<ImportedFingerprint, Refusal> fingerprint_of(const BackupEntry& entry, const NewIds& host_ids) {
    const auto record = fingerprints::parse_fingerprint_payload(entry.payload.view());
    if (!record)
        return Fail(damaged);
    return ImportedFingerprint{
        record->hostname, record->port,     record->fingerprint, record->algorithm,
        record->hostName, record->username, record->hostKeyType, host_ids.find(record->hostEntryId)};
}

} // namespace

Result<crypto::SecureBytes, Refusal> open_backup(const std::filesystem::path& path, SecureString password) {
    const auto content = read_regular_file(path, backup_file::most_file_bytes);
    if (!content && content.error().reason == UnreadFile::Reason::too_large)
        return Fail("This file is too large to be an velith backup");
    if (!content || !text::is_utf8(content->view()))
        return Fail("The backup file could not be read");
    return backup_file::open(content->view(), password);
}

Result<BackupImportResult, Refusal>
reseal_document(const key_manager::KeyManager& account, std::string_view user_id, std::string_view plaintext,
                const std::string& workspace_id, const PresentIds& present,
                const std::function<bool(const BackupEntry&)>& knows_secrets) {
    TRY(account.require_user(user_id));
    const auto document = TRY(read_document(plaintext));

    std::vector<std::pair<const BackupEntry*, std::string>> items;
    Places places;
    for (const auto& entry : document.entries) {
        if (!kinds::is_item(entry.kind))
            continue;
        // Such entries of teams are in files from before they were left out of backups.
        if (entry.teamId && !json::parse(entry.payload.view()))
            continue;
        const auto& new_id = items.emplace_back(&entry, id::generate()).second;
        const bool is_still_there = present.contains(entry.id);
        const auto& id = is_still_there ? entry.id : new_id;
        // Nothing signs in with a host. What a file calls so may be an identity here.
        if (entry.kind == kinds::host) {
            places.hosts.add(entry.id, id);
            if (entry.teamId)
                places.hosts_of_teams[*entry.teamId].add(entry.id, id);
        } else if (!is_still_there || !knows_secrets || knows_secrets(entry)) {
            places.logins.add(entry.id, id);
        }
    }
    auto plan = TRY(plan_folders(document, present));

    BackupImportResult result{.exportedAt = document.exportedAt};
    for (const auto& [entry, id] : items) {
        auto payload = json::parse(entry->payload.view());
        if (!payload)
            return Fail(damaged);
        if (auto* members = payload->object())
            place_references(*members, [&](const Reference& reference, const json::Value& id) {
                return places.of(*entry, reference, id);
            });
        payload->sort();
        ImportedItem item{.id = id,
                          .kind = entry->kind,
                          .favorite = entry->favorite,
                          .sortOrder = entry->sortOrder,
                          .label = label_of(*payload),
                          .fromTeam = entry->teamId.has_value(),
                          .isStillThere = present.contains(entry->id)};
        // Usually nobody wants a second copy of what is still there, so it must not make a folder for its
        // scope.
        const auto scope = item.isStillThere ? Scope() : Scope::of(*entry);
        if (entry->kind == kinds::host)
            item.folderId = plan.place(scope, entry->folderId);
        else
            item.folder = plan.place(scope, entry->folder);
        auto sealed = TRY(key_manager::create_vault_entry_with(
            account, SecureString(json::write_secret(*payload).view()), id, workspace_id));
        result.entries.push_back({std::move(item), std::move(sealed)});
    }
    for (const auto& entry : document.entries)
        if (entry.kind == kinds::fingerprint && !entry.teamId && !present.contains(entry.id))
            result.fingerprints.push_back(TRY(fingerprint_of(entry, places.hosts)));
    result.folders = std::move(plan.folders);
    return result;
}

} // namespace velith::vault::backup
