#pragma once

#include "crypto/envelope.h"
#include "error/refusal.h"
#include "key_manager/key_manager.h"
#include "ssh_keys/preparse_ledger.h"
#include "team_keys/team_key_manager.h"
#include "vault/entries/manager.h"

#include <functional>

// Loads keys and identities into the vault manager, where connections find them.
namespace velith::vault {

// The manager that keeps the opened entries, and the two that hold the keys to open them. Each has its own
// lock.
struct Keyrings {
    VaultManagerState& vault;
    key_manager::KeyManagerState& account;
    teams::TeamKeyManagerState& teams;
};

struct BulkLoadResult {
    std::string entryId;
    bool success = false;
    std::optional<std::string> error;
    json::Omitted<EntryMetadata> metadata;
};
BOOST_DESCRIBE_STRUCT(BulkLoadResult, (), (entryId, success, error, metadata))

// The parser of private keys, which tests replace.
struct KeyParsing {
    std::function<Result<ssh::keys::ParsedKey, std::string>(std::string_view key,
                                                            std::optional<std::string_view> passphrase)>
        parse;
    std::function<void(std::size_t count, const std::function<void(std::size_t)>& work)> parallel;
    Guarded<ssh::keys::TeamPreparseLedger>& ledger;
    const Clock& clock;

    static KeyParsing usual();
};

// Parses the private keys as well, on all processors, so that the first connection needn't. One result for
// each record, not in their order. Fails with a text for people when nothing was loaded.
Result<std::vector<BulkLoadResult>, std::string>
load_key_entries(const Keyrings& keyrings, const std::vector<EncryptedRecord>& records, bool skip_parsing,
                 const KeyParsing& parsing = KeyParsing::usual());
std::vector<BulkLoadResult> load_identity_entries(const Keyrings& keyrings,
                                                  const std::vector<EncryptedRecord>& records);

Result<EntryMetadata, Refusal> load_key_entry(const Keyrings& keyrings, const EncryptedRecord& record);
Result<EntryMetadata, Refusal> load_identity_entry(const Keyrings& keyrings, const EncryptedRecord& record);

} // namespace velith::vault
