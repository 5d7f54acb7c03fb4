#include "vault/backup/import.h"

#include "fingerprints/opening.h"
#include "key_manager/vault_entry.h"
#include "utils/exact_number.h"
#include "utils/files.h"
#include "utils/id.h"
#include "utils/json_members.h"
#include "utils/text.h"
#include "vault/backup/file.h"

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

void rewrite_references(json::Object& payload, const NewIds& ids, const NewIds& host_ids) {
    for (const auto* key : {"sshKeyId", "identityId", "fido2KeyId"}) {
        auto* reference = payload.find(key);
        if (!reference || reference->is_null())
            continue;
        if (const auto id = ids.find(json::text_of(reference)))
            *reference = *id;
        else
            payload.erase(key);
    }

    auto* route = payload.find("jumpHostIds");
    if (!route || route->is_null())
        return;
    // A jump host that the file lacks stays named. It may still be in the vault, as one of a team's is. If it
    // isn't, the host can't be reached: without the jump host, its password would go to whatever has its
    // address here.
    json::Array hops;
    if (const auto* old_hops = route->array())
        for (const auto& hop : *old_hops)
            if (const auto id = json::text_of(&hop))
                hops.emplace_back(host_ids.find(id).value_or(*id));
    if (hops.empty())
        payload.erase("jumpHostIds");
    else
        *route = std::move(hops);
}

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
    NewIds item_ids;
    NewIds host_ids;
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
        if (entry.kind == kinds::host)
            host_ids.add(entry.id, id);
        else if (!is_still_there || !knows_secrets || knows_secrets(entry))
            item_ids.add(entry.id, id);
    }
    auto plan = TRY(plan_folders(document, present));

    BackupImportResult result{.exportedAt = document.exportedAt};
    for (const auto& [entry, id] : items) {
        auto payload = json::parse(entry->payload.view());
        if (!payload)
            return Fail(damaged);
        if (auto* members = payload->object())
            rewrite_references(*members, item_ids, host_ids);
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
            result.fingerprints.push_back(TRY(fingerprint_of(entry, host_ids)));
    result.folders = std::move(plan.folders);
    return result;
}

} // namespace velith::vault::backup
