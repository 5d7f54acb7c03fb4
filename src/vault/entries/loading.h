#pragma once

#include "account_scope/key_manager.h"
#include "error/refusal.h"
#include "ssh/keys/preparse_ledger.h"
#include "teams/team_key_manager/team_key_manager.h"
#include "vault/entries/manager.h"
#include "vault/envelope.h"

#include <functional>

// Puts keys and identities where connections find them.
namespace velith::vault {

// Where entries go, and the keys that open them. Each is locked for itself.
struct Keyrings {
    VaultManagerState& vault;
    account_scope::KeyManagerState& account;
    teams::TeamKeyManagerState& teams;
};

struct BulkLoadResult {
    std::string entryId;
    bool success = false;
    std::optional<std::string> error;
    json::Omitted<EntryMetadata> metadata;
};
BOOST_DESCRIBE_STRUCT(BulkLoadResult, (), (entryId, success, error, metadata))

// How private keys are parsed, which tests do in their own way.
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
