/*
 * Tells which entries of a backup the vault already holds, by comparing keyed digests in place of
 * secrets. The constructor digests the vault's entries and notes the ids that the user's own name
 * in vain. same_as_in() digests the document's entries and pairs both sides, first by id, then by
 * content. References stay ids until whole() resolves them, which needs both sides.
 */
#include "vault/backup/present.h"

#include "crypto/primitives.h"
#include "hosts/payload.h"
#include "utils/random.h"

namespace velith::vault::backup {

namespace {

// Each member gets a digest of 32 bytes, so borders count: {"ab", "c"} and {"a", "bc"} differ. The
// key is drawn at the first call and kept until the program ends, so digests can be compared
// within one run but not stored for another.
std::string digest_of(std::initializer_list<std::string_view> members) {
    static const auto key = random::os_random<32>();
    std::string digest;
    for (const auto member : members)
        digest += as_text(crypto::hmac_sha256(key, as_bytes(member)));
    return digest;
}

std::string_view view_of(const std::optional<SecureString>& secret) {
    return secret ? secret->view() : std::string_view();
}

// Without a certificate that part stays empty, rather than the digest of an empty text, so that
// same_as_in() appends nothing for such a key.
Likeness likeness_of(const SshKey& key) {
    const auto secret = digest_of({view_of(key.private_key), key.key_handle.value_or("")});
    const auto certificate = view_of(key.certificate);
    return {secret, secret, certificate.empty() ? "" : digest_of({certificate}), {}};
}

// The key goes in by id, which may differ between backup and vault; whole() puts the key's digest
// in its place.
Likeness likeness_of(const Identity& identity) {
    Likeness likeness{.itself = digest_of({identity.username, view_of(identity.password)})};
    if (identity.ssh_key_id)
        likeness.named.push_back(*identity.ssh_key_id);
    return likeness;
}

std::optional<std::string> login_of(const hosts::DecryptedSshHost& host) {
    switch (host.authType) {
        using enum hosts::SshHostAuthType;
    case public_key: return host.sshKeyId;
    case identity: return host.identityId;
    case fido2_key: return host.fido2KeyId;
    default: return std::nullopt;
    }
}

// as_named leaves out the name, so a host behind a renamed jump host still matches.
Likeness likeness_of(const hosts::DecryptedSshHost& host) {
    const auto machine = digest_of({host.host, std::to_string(host.port), host.username});
    json::Value forwards(host.portForwards);
    forwards.sort(); // an import sorts their members, and the page doesn't
    // Tells a password host that has no password stored from one that logs in by key, as both
    // digest an empty password.
    const bool has_password = host.authType == hosts::SshHostAuthType::password;
    const auto rest = digest_of({host.name, has_password ? "password" : "", view_of(host.password),
                                 host.notes.value_or(""), json::write(forwards)});
    return {rest + machine, machine, {}, host.jumpHostIds, login_of(host)};
}

Likeness likeness_of(const DecryptedVaultEntry& entry) {
    return std::visit([](const auto& one) { return likeness_of(one); }, entry);
}

// Gives nothing if the payload can't be parsed. Kinds other than host and key are read as
// identities, so the caller checks is_item() first.
std::optional<Likeness> likeness_of(const BackupEntry& entry) {
    const auto likeness = [](const auto& parsed) {
        return parsed ? std::optional(likeness_of(*parsed)) : std::nullopt;
    };
    const auto payload = entry.payload.view();
    if (entry.kind == kinds::host)
        return likeness(hosts::parse_ssh_host_payload(payload));
    const auto value = json::parse(payload).value_or(json::Value());
    return likeness(entry.kind == kinds::key ? parse_ssh_key_payload(value) : parse_identity_payload(value));
}

const Likeness* find_in(const Likenesses& entries, const std::string& id) {
    const auto found = entries.find(id);
    return found == entries.end() ? nullptr : &found->second;
}

struct Whole {
    std::string text;
    std::string certificate;
};

// The likeness together with that of the named entries. Those that a backup lacks may be in the vault, and
// those that the vault has lost in the backup.
Whole whole(const Likeness& likeness, const Likenesses& beside, const Likenesses& elsewhere) {
    Whole whole{likeness.itself, likeness.certificate};
    for (const auto& id : likeness.named) {
        const auto* named = find_in(beside, id);
        if (!named)
            named = find_in(elsewhere, id);
        // An id unknown to both sides stands for itself, so entries that lost the same one can
        // still match. Jump hosts are appended in order, so swapping two different ones makes
        // another text.
        whole.text += named ? named->as_named : id;
        if (named)
            whole.certificate += named->certificate;
    }
    // An import drops a login that neither the backup nor the vault has.
    if (likeness.login && (find_in(beside, *likeness.login) || find_in(elsewhere, *likeness.login)))
        whole.text += "login";
    return whole;
}

} // namespace

Present::Present(const std::vector<std::string>& ids, const std::vector<std::string>& unreadable,
                 std::vector<PresentFolder> folders, const hosts::HostManager& hosts,
                 const VaultManager& vault)
    : ids_(ids.begin(), ids.end()), folders_(std::move(folders)) {
    const auto add = [&](const std::string& id, Likeness likeness,
                         const std::optional<std::string>& team_id) {
        const auto& entry = entries_[id] = std::move(likeness);
        // A team's entry can be matched by its id or serve as one that others name, but it isn't
        // found by content, which takes own_.
        if (team_id)
            return;
        own_.push_back(id);
        lost_.insert(entry.named.begin(), entry.named.end());
        if (entry.login)
            lost_.insert(*entry.login);
    };
    for (const auto& id : ids)
        if (const auto* entry = vault.find(id))
            add(id, likeness_of(entry->entry), entry->scope);
        else if (const auto host = hosts.hosts().find(id); host != hosts.hosts().end())
            add(id, likeness_of(host->second), host->second.teamId);
    for (const auto& folder : folders_)
        folder_ids_.insert(folder.id);
    // Comes after all entries are added, since any of them may name an id that is present.
    // Unreadable records aren't lost either.
    for (const auto* there : {&ids, &unreadable})
        for (const auto& id : *there)
            lost_.erase(id);
}

std::unordered_map<std::string, std::string> Present::same_as_in(const BackupDocument& document) const {
    Likenesses likenesses;
    for (const auto& entry : document.entries)
        if (auto likeness = kinds::is_item(entry.kind) ? likeness_of(entry) : std::nullopt) {
            // Hosts behind a jump host haven't changed when that has moved.
            if (const auto* present = find_in(entries_, entry.id); present && entry.kind == kinds::host)
                likeness->as_named = present->as_named;
            likenesses[entry.id] = std::move(*likeness);
        }
    // The ids of the user's own entries, by their whole likeness with and without the key's certificate. What
    // they name and have lost may be in the document.
    std::unordered_map<std::string, std::string> own_ids;
    for (const auto& id : own_) {
        const auto [text, certificate] = whole(entries_.at(id), entries_, likenesses);
        // A key with text T and certificate C is found under both T + C and T. A key of the same
        // text without a certificate takes T from it whichever comes first, since this line
        // overwrites and the next one only fills a gap.
        own_ids[text + certificate] = id;
        own_ids.try_emplace(text, id);
    }
    std::unordered_map<std::string, std::string> same;
    for (const auto& [id, likeness] : likenesses) {
        const auto [text, certificate] = whole(likeness, likenesses, entries_);
        const auto* present = find_in(entries_, id);
        // Its certificate may have been renewed since.
        if (present && whole(*present, entries_, likenesses).text == text)
            same[id] = id;
        else if (const auto own = own_ids.find(text + certificate); own != own_ids.end())
            same.try_emplace(id, own->second);
    }
    return same;
}

} // namespace velith::vault::backup
