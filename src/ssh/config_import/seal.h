#pragma once

#include "error/refusal.h"
#include "key_manager/key_manager.h"
#include "ssh_keys/import.h"
#include "team_keys/team_key_manager.h"

#include <filesystem>

// From a key file to a sealed entry of the vault, without the private key ever reaching a page.
namespace velith::ssh::config_import {

struct SealKeyInput {
    std::string path;
    std::string expectedUserId;
    std::string label;
    std::optional<std::string> teamId;
    std::uint32_t schemaVersion = 1;
    std::optional<SecureString> passphrase;
    std::optional<std::string> personalWorkspaceId; // of no meaning for a team's entry
};
BOOST_DESCRIBE_STRUCT(SealKeyInput, (),
                      (path, expectedUserId, label, teamId, schemaVersion, passphrase, personalWorkspaceId))

struct SealedKey {
    std::string id;
    std::string label;
    keys::Kind keyType{};
    std::string fingerprint;
    std::string encryptedCek;
    std::string cekNonce;
    std::string encryptedPayload;
    std::string payloadNonce;
    std::string payloadAad;
};
BOOST_DESCRIBE_STRUCT(SealedKey, (),
                      (id, label, keyType, fingerprint, encryptedCek, cekNonce, encryptedPayload,
                       payloadNonce, payloadAad))

struct LoadedKey : keys::ImportedKey {
    // The certificate beside the key file, which ssh would use too: a server may know only the authority that
    // signs certificates.
    std::optional<SecureString> certificate;
};

// May take seconds, so hold no lock.
Result<LoadedKey, std::string> load_key(const std::filesystem::path& path,
                                        const std::optional<SecureString>& passphrase);

// Checks the account: it may have changed while the key was loaded.
Result<SealedKey, Refusal> seal_loaded(const key_manager::KeyManager& account,
                                       const teams::TeamKeyManager& teams, const SealKeyInput& input,
                                       const LoadedKey& key, std::int64_t now_ms);

} // namespace velith::ssh::config_import
