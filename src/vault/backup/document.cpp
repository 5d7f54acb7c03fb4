#include "vault/backup/document.h"

#include "crypto/binding.h"
#include "fingerprints/opening.h"
#include "folders/opening.h"
#include "utils/json_members.h"
#include "utils/log.h"
#include "utils/text.h"
#include "vault/entries/references.h"

#include <array>
#include <fmt/format.h>
#include <set>
#include <unordered_map>
#include <unordered_set>

namespace velith::vault::backup {

namespace {

using teams::TeamKeyManager;
using teams::TeamRole;

// Whether the role is `least` or a higher one. Nobody reaches a word that is no role.
bool reaches(TeamRole role, std::string_view least) {
    using enum TeamRole;
    for (const TeamRole rank : {viewer, maintainer, admin, owner}) {
        if (json::word_of(rank) == least)
            return true;
        if (rank == role)
            return false;
    }
    return false;
}

// Which of the given rows go into the document. It keeps pointers to the rows.
class Selection {
  public:
    Selection(const BackupContents& contents, const TeamKeyManager& team_keys) : team_keys_(team_keys) {
        for (const auto& team : contents.teams.value)
            teams_[team.id] = &team;
        std::unordered_set<std::string_view> identities;
        for (const auto& entry : contents.entries) {
            if (entry.teamId)
                team_entries_.insert({*entry.teamId, entry.kind, entry.id});
            if (entry.kind == kinds::host && is_exportable(entry))
                hosts_.insert(entry.id);
            if (entry.kind == kinds::identity && is_exportable(entry))
                identities.insert(entry.id);
        }
        for (const auto& chosen : contents.hostOverrides.value)
            if (identities.contains(chosen.identityId))
                overrides_[chosen.hostId] = chosen.identityId;
    }

    bool is_exportable(const BackupEntryInput& entry) const {
        if (!entry.teamId)
            return true;
        const auto team = teams_.find(*entry.teamId);
        const auto* key = team_keys_.find(*entry.teamId);
        return entry.kind != kinds::fingerprint && team != teams_.end() && key &&
               reaches(key->role, team->second->personalMinRole);
    }

    bool has_host_of(std::string_view fingerprint_payload) const {
        const auto record = fingerprints::parse_fingerprint_payload(fingerprint_payload);
        return record && record->hostEntryId && hosts_.contains(*record->hostEntryId);
    }

    std::optional<std::string_view> override_of(const BackupEntryInput& entry) const {
        const auto found = overrides_.find(entry.id);
        if (!entry.teamId || entry.kind != kinds::host || found == overrides_.end())
            return std::nullopt;
        return found->second;
    }

    bool has_in_team(std::string_view team_id, std::string_view kind, std::string_view id) const {
        return team_entries_.contains({team_id, kind, id});
    }

    const std::string& team_name(std::string_view id) const { return teams_.at(id)->name; }

  private:
    const TeamKeyManager& team_keys_;
    std::unordered_map<std::string_view, const BackupTeamInput*> teams_;
    std::unordered_set<std::string_view> hosts_;
    std::unordered_map<std::string_view, std::string_view> overrides_;
    std::set<std::array<std::string_view, 3>> team_entries_; // the team's id, the entry's kind and its id
};

std::optional<WipedString> as_payload(const Result<crypto::SecureBytes, CryptoError>& opened) {
    if (!opened || !text::is_utf8(as_text(*opened)))
        return std::nullopt;
    return WipedString(as_text(*opened));
}

std::optional<WipedString> open_personal(const BackupEntryInput& entry, crypto::KeyView dek) {
    const auto parts = decode_record(entry);
    if (!parts)
        return std::nullopt;
    const auto cek = open_content_key(parts->cek, {dek, entry.id});
    return cek ? as_payload(open_payload(*parts, cek->key, entry.payloadAad)) : std::nullopt;
}

std::optional<WipedString> open_team_folder(const BackupEntryInput& entry, const TeamKeyManager& team_keys) {
    const auto folder = folders::decrypt_team_folder_entry(entry, team_keys, *entry.teamId);
    if (!folder)
        return std::nullopt;
    return json::write_secret(json::Object{{"createdAt", folder->createdAt},
                                           {"name", folder->name},
                                           {"schemaVersion", folder->schemaVersion.value}});
}

std::optional<WipedString> open_team_entry(const BackupEntryInput& entry, const TeamKeyManager& team_keys) {
    if (entry.kind == kinds::folder)
        return open_team_folder(entry, team_keys);
    if (!verify_team_entry_aad_binding(entry.payloadAad, entry.id, *entry.teamId, type_word(entry.kind)))
        return std::nullopt;
    auto parts = decode_record(entry);
    if (!parts)
        return std::nullopt;
    return as_payload(team_keys.decrypt_for_team(*entry.teamId, std::move(*parts), entry.payloadAad));
}

// A team's record can use only entries of its team. After the import its copy is the user's own and could use
// any entry, and a teammate may have written the id of one of the user's own passwords into it. Fails if the
// record is no JSON.
bool drop_entries_of_others(WipedString& payload, const Selection& selection, std::string_view team_id) {
    auto record = json::parse(payload.view());
    if (!record)
        return false;
    const auto in_team = [&](const Reference& reference, const json::Value& id) {
        const auto* text = id.text();
        const bool is_there = text && selection.has_in_team(team_id, reference.kind, text->view());
        return is_there ? std::optional(id) : std::nullopt;
    };
    if (record->object() && place_references(*record->object(), in_team)) {
        record->sort();
        payload = json::write_secret(*record);
    }
    return true;
}

// A teammate may also have written the id of one of the user's own folders into a team's record. Its copy
// must not lie there after the import, as if the user had put it there.
void leave_folder_of_others(BackupEntry& entry, const Selection& selection) {
    for (auto* folder : {&entry.folder, &entry.folderId})
        if (*folder && !selection.has_in_team(*entry.teamId, kinds::folder, **folder))
            folder->reset();
}

// Makes the copy of a team's host sign in with the identity that the user has chosen for this host.
void sign_in_with(WipedString& host_payload, std::string_view identity_id) {
    auto host = json::parse(host_payload.view());
    if (!host || !host->object())
        return;
    (*host->object())["authType"] = "identity";
    (*host->object())["identityId"] = identity_id;
    host->sort();
    host_payload = json::write_secret(*host);
}

BackupEntry entry_of(const BackupEntryInput& input, WipedString payload) {
    BackupEntry entry{
        .id = input.id,
        .kind = input.kind,
        .favorite = input.favorite,
        .folder = input.folder,
        .folderId = input.folderId,
        .sortOrder = input.sortOrder,
        .parentId = input.parentId,
        .teamId = input.teamId,
        .payload = std::move(payload),
    };
    if (!input.teamId && input.personalWorkspaceId != "")
        entry.personalWorkspaceId = input.personalWorkspaceId;
    return entry;
}

// Why the document lacks an entry.
enum class Lacking : std::uint8_t { left_to_its_team, unreadable, fingerprint_of_no_host };

Result<BackupEntry, Lacking> open_entry(const BackupEntryInput& entry, const Selection& selection,
                                        const TeamKeyManager& team_keys, crypto::KeyView dek,
                                        bool fingerprints_of_hosts_only) {
    if (!selection.is_exportable(entry))
        return Fail(Lacking::left_to_its_team);
    auto payload = entry.teamId ? open_team_entry(entry, team_keys) : open_personal(entry, dek);
    // A teammate can write what nobody can read. That must not keep the user's own entries from being backed
    // up or restored.
    if (entry.teamId && !(payload && drop_entries_of_others(*payload, selection, *entry.teamId))) {
        log::warn("[VaultBackup] {} of a team can't be read", entry.id);
        return Fail(Lacking::left_to_its_team);
    }
    if (!payload) {
        log::warn("[VaultBackup] {} can't be read", entry.id);
        return Fail(Lacking::unreadable);
    }
    if (const auto identity_id = selection.override_of(entry))
        sign_in_with(*payload, *identity_id);
    if (fingerprints_of_hosts_only && entry.kind == kinds::fingerprint &&
        !selection.has_host_of(payload->view()))
        return Fail(Lacking::fingerprint_of_no_host);
    auto copy = entry_of(entry, std::move(*payload));
    if (entry.teamId)
        leave_folder_of_others(copy, selection);
    return copy;
}

// Adds what entries name by their ids: the workspaces and the teams that they come from.
void add_origins(BackupDocument& document, const BackupContents& contents, const Selection& selection) {
    std::unordered_set<std::string_view> workspaces;
    std::set<std::string> teams;
    for (const auto& entry : document.entries) {
        if (entry.teamId)
            teams.insert(*entry.teamId);
        if (entry.personalWorkspaceId)
            workspaces.insert(*entry.personalWorkspaceId);
    }
    std::vector<BackupEntry> named;
    for (const auto& workspace : contents.workspaces.value)
        if (workspaces.contains(workspace.id))
            named.push_back({.id = workspace.id,
                             .kind = std::string(kinds::workspace),
                             .payload = json::write_secret(json::Object{{"name", workspace.name}})});
    std::ranges::move(named, std::back_inserter(document.entries));
    for (const auto& id : teams)
        document.teams.push_back({id, selection.team_name(id)});
}

// The room to reserve for the document's text: each time the text outgrew its room, all of it would be copied
// and wiped. An encrypted payload is Base64, a third longer than the plaintext, which leaves room for
// escapes.
std::size_t room_for(const BackupContents& contents) {
    constexpr std::size_t beside_payload = 384;
    std::size_t room = beside_payload;
    for (const auto& entry : contents.entries)
        room += entry.encryptedPayload.size() + beside_payload;
    return room;
}

} // namespace

Result<void, Refusal> check_entry_count(std::size_t count) {
    constexpr std::size_t most = 10'000;
    if (count > most)
        return Fail(fmt::format("A backup holds at most {} entries", most));
    return {};
}

Result<WrittenDocument, Refusal> build_document(const key_manager::KeyManager& account,
                                                const TeamKeyManager& team_keys, std::string_view user_id,
                                                const BackupContents& contents, std::int64_t exported_at) {
    TRY(account.require_user(user_id));
    TRY(check_entry_count(contents.entries.size() + contents.workspaces.value.size()));
    const auto dek = account.session()->dek.as_array();
    const Selection selection(contents, team_keys);

    BackupDocument document{.exportedAt = exported_at};
    document.entries.reserve(contents.entries.size() + contents.workspaces.value.size());
    WrittenDocument written;
    std::size_t left_out = 0;
    for (const auto& entry : contents.entries) {
        if (!kinds::is_record(entry.kind))
            return Fail("Unknown entry kind: " + entry.kind);
        auto opened = open_entry(entry, selection, team_keys, dek, contents.fingerprintsOfHostsOnly.value);
        if (opened)
            document.entries.push_back(std::move(*opened));
        else if (opened.error() == Lacking::unreadable)
            written.unreadable.push_back(entry.id);
        else if (opened.error() == Lacking::left_to_its_team)
            ++left_out;
    }

    written.count = document.entries.size();
    if (written.count == 0 && !written.unreadable.empty())
        return Fail("None of the entries could be read");
    add_origins(document, contents, selection);
    if (left_out > 0)
        log::info("[VaultBackup] {} team entries left out: their team keeps them", left_out);
    written.text.reserve(room_for(contents));
    json::write_value(written.text, document);
    return written;
}

} // namespace velith::vault::backup
