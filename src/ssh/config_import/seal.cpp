/*
 * Brings a private key from a file into an encrypted entry in two steps. load_key reads and parses
 * the file and looks for a certificate next to it, without touching the account, so it can run
 * before any state is locked. seal_loaded then checks the account, builds a JSON payload from the
 * LoadedKey and the user's input, and encrypts it either for a team or for the account itself. The
 * SealedKey that comes out holds the label, kind and fingerprint in the clear, and the key
 * material only inside the encrypted payload.
 */
#include "ssh/config_import/seal.h"

#include "key_manager/vault_entry.h"
#include "ssh/config_import/config_fs.h"
#include "ssh_keys/certificate.h"
#include "utils/id.h"
#include "utils/json_writer.h"
#include "utils/log.h"
#include "utils/text.h"

namespace velith::ssh::config_import {

namespace {

constexpr char entry_type[] = "ssh-key";

struct KeyPayload {
    std::string type;
    std::string label;
    keys::Kind keyType{};
    std::string publicKey;
    SecureString privateKey;
    bool hasPassphrase = false;
    std::string fingerprint;
    std::int64_t createdAt = 0;
    std::uint32_t schemaVersion = 1;
    json::Omitted<SecureString> originalPrivateKey;
    json::Omitted<keys::Format> originalFormat;
    json::Omitted<SecureString> passphrase;
    json::Omitted<std::string> comment;
    json::Omitted<SecureString> certificate;
};
// Code that walks the struct through Boost.Describe sees only the members listed here, so a new
// field has to be added to this list as well.
BOOST_DESCRIBE_STRUCT(KeyPayload, (),
                      (type, label, keyType, publicKey, privateKey, hasPassphrase, fingerprint, createdAt,
                       schemaVersion, originalPrivateKey, originalFormat, passphrase, comment, certificate))

// Nothing when there is no certificate for this key.
std::optional<SecureString> certificate_beside(const std::filesystem::path& key_file,
                                               const std::string& public_key) {
    const auto found = keys::find_companion_certificate(key_file);
    // A failed search is logged and then treated like a missing certificate: the key can still be
    // imported without one.
    if (!found)
        log::warn("[SshConfigImport] seal_key: {}", found.error());
    if (!found || !*found)
        return std::nullopt;
    const auto& certificate = (*found)->content;
    // The certificate is kept only if it validates and belongs to this public key. One of another
    // key is dropped without an error.
    const auto validation = keys::validate_certificate(certificate, public_key);
    return validation && validation->matchesKey ? std::optional<SecureString>(certificate) : std::nullopt;
}

// The associated data names the team, the entry's id and its type, so the id must be final before
// the payload is encrypted.
Result<vault::SealedFields, Refusal> seal_for_team(const teams::TeamKeyManager& teams,
                                                   const std::string& team_id, const std::string& entry_id,
                                                   const SecureString& payload) {
    return TRY(teams.encrypt_for_team(team_id, as_bytes(payload.view()),
                                      TRY(teams::team_entry_aad(team_id, entry_id, entry_type))));
}

} // namespace

Result<LoadedKey, std::string> load_key(const std::filesystem::path& path,
                                        const std::optional<SecureString>& passphrase) {
    const auto text = read_capped(path);
    if (!text)
        return Fail("The key file could not be read: " + text.error());
    // Fills only the ImportedKey part. The certificate is added afterwards, because matching it
    // needs the public key that the import yields.
    LoadedKey key{
        TRY(keys::import_key(text->view(), passphrase ? std::optional(passphrase->view()) : std::nullopt))};
    key.certificate = certificate_beside(path, key.public_key);
    return key;
}

Result<SealedKey, Refusal> seal_loaded(const key_manager::KeyManager& account,
                                       const teams::TeamKeyManager& teams, const SealKeyInput& input,
                                       const LoadedKey& key, std::int64_t now_ms) {
    // Comes before anything is encrypted, so a key loaded for one user is not sealed for the next
    // one.
    TRY(account.require_user(input.expectedUserId));
    const std::string label(text::trim(input.label));
    // Tested after trimming, so a label of blanks alone is refused, and the trimmed form is what
    // gets stored and returned.
    if (label.empty())
        return Fail("The key needs a label");
    // An empty passphrase counts as none. The flag and the stored passphrase both follow from this
    // value and so can't contradict each other.
    const bool has_passphrase = input.passphrase && !input.passphrase->empty();
    const SecureString payload(
        json::to_secret_text(KeyPayload{
                                 .type = entry_type,
                                 .label = label,
                                 .keyType = key.key_type,
                                 .publicKey = key.public_key,
                                 .privateKey = key.private_key,
                                 .hasPassphrase = has_passphrase,
                                 .fingerprint = key.fingerprint,
                                 .createdAt = now_ms,
                                 .schemaVersion = input.schemaVersion,
                                 .originalPrivateKey = key.original_private_key,
                                 .originalFormat = key.original_format,
                                 .passphrase = has_passphrase ? input.passphrase : std::nullopt,
                                 .comment = key.comment,
                                 .certificate = key.certificate,
                             })
            .view());
    const auto id = id::generate();
    const auto sealed = TRY(
        input.teamId ? seal_for_team(teams, *input.teamId, id, payload)
                     : key_manager::create_vault_entry_with(account, payload, id, input.personalWorkspaceId));
    // The values are matched to the members by position. Nearly all are strings, so two in the
    // wrong order would still compile.
    return SealedKey{id,
                     label,
                     key.key_type,
                     key.fingerprint,
                     sealed.encryptedCek,
                     sealed.cekNonce,
                     sealed.encryptedPayload,
                     sealed.payloadNonce,
                     sealed.payloadAad};
}

} // namespace velith::ssh::config_import
