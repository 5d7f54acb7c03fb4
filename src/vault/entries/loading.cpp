/*
 * Opens encrypted records and stores them in the vault manager, singly or in bulk. For a bulk load
 * of keys, open_keys decrypts, parse_keys parses in parallel what the budget allows, and
 * store_keys caches everything under one lock. The vault lock isn't held while records are
 * decrypted or keys are parsed, so the account or an entry may change meanwhile. Opened entries
 * therefore carry the owner epoch, and in bulk key loads also a drop count, which are checked when
 * they are stored.
 */
#include "vault/entries/loading.h"

#include "error/app_error.h"
#include "ssh_keys/derivation_cost.h"
#include "ssh_keys/parse.h"
#include "utils/log.h"
#include "vault/entries/opening.h"

#include <algorithm>
#include <fmt/chrono.h>
#include <thread>
#include <unistd.h>

namespace velith::vault {

namespace {

using Milliseconds = std::chrono::milliseconds;

struct OpenedEntry {
    std::string id;
    EntryScope scope;
    // Read under the same lock as the key that opened the record, so both belong to the same
    // account. The manager refuses the entry if its own epoch differs by the time of storing.
    std::uint64_t epoch;
    DecryptedVaultEntry entry;
    std::optional<ssh::keys::ParsedKey> parsed_key = {};
    // Set only by open_keys. Other loads leave it at 0 and don't compare it.
    std::uint64_t drops = 0; // when it was opened

    // Throws std::bad_variant_access if the entry is an identity, so call it only for records
    // opened as SSH keys.
    const SshKey& key() const { return std::get<SshKey>(entry); }

    // The entry must have a private key, since an empty optional is dereferenced here without a
    // check. open_keys ensures this by keeping keys without one in a separate list. The view
    // points into the entry and mustn't outlive it.
    std::string_view private_key() const { return key().private_key->view(); }

    std::optional<std::string_view> passphrase() const {
        return key().passphrase ? std::optional(key().passphrase->view()) : std::nullopt;
    }
};

using OpenedEntries = std::vector<OpenedEntry>;

// The error is empty when nobody is signed in.
Result<OpenedEntry, std::optional<VaultError>> open_entry(const Keyrings& keyrings, RecordKind kind,
                                                          const EncryptedRecord& record) {
    if (record.teamId) {
        // The lock is held until the epoch has been read. If it were released after decryption,
        // the account could change in between, and an entry of the old one would carry the epoch
        // of the new one.
        const auto teams = keyrings.teams.lock();
        auto entry =
            TRY(decrypt_entry(kind, record, TeamVault{teams->get_tek(*record.teamId), *record.teamId}));
        return OpenedEntry{record.id, record.teamId, teams->owner_epoch(), std::move(entry)};
    }
    const auto account = keyrings.account.lock();
    const auto& session = account->session();
    if (!session)
        return Fail(std::optional<VaultError>());
    auto entry = TRY(decrypt_entry(kind, record, PersonalVault{session->dek, session->user_id}));
    return OpenedEntry{record.id, {}, account->owner_epoch(), std::move(entry)};
}

// An entry that has moved to another vault since it was loaded has to be loaded again, since a host may only
// use the entries of its own vault.
const CachedEntry* find_loaded(const VaultManager& manager, const EncryptedRecord& record) {
    const auto* cached = manager.find(record.id);
    return cached && cached->scope == record.teamId ? cached : nullptr;
}

// Asks for the parsed key as well as the entry. A key that was cached without parsing, because
// parsing was skipped or the budget was spent, is thus opened again by the next load and gets
// another chance to be parsed. The pointer is good only while the manager stays locked.
const CachedEntry* find_loaded_with_key(const VaultManager& manager, const EncryptedRecord& record) {
    return manager.get_parsed_key(record.id) ? find_loaded(manager, record) : nullptr;
}

BulkLoadResult loaded(const std::string& id, EntryMetadata metadata) {
    return {id, true, std::nullopt, std::move(metadata)};
}

BulkLoadResult not_loaded(const std::string& id, std::string error) {
    return {id, false, std::move(error), std::nullopt};
}

// An empty error stands for a missing session and becomes the usual text for that. For other
// errors the log gets the detailed text and the result the one meant for users.
BulkLoadResult not_opened(std::string_view task, std::string_view noun, const std::string& id,
                          const std::optional<VaultError>& error) {
    if (!error)
        return not_loaded(id, AppError::NotLoggedIn().display());
    log::warn("[VaultManager] {}: Failed to decrypt {} {}: {}", task, noun, id, error->display());
    return not_loaded(id, error->user_message());
}

Result<EntryMetadata, std::string> store(VaultManager& manager, OpenedEntry opened) {
    // Built first, because the next call moves the entry away.
    auto metadata = build_entry_metadata(opened.id, opened.entry);
    // The entry goes in before its parsed key. Loading an entry with a changed private key removes
    // the parsed key cached under that ID, so in the opposite order the fresh one would be lost,
    // or be compared with the public key of the old entry.
    TRY(manager.load_entry_for_owner(opened.epoch, std::move(opened.scope), opened.id,
                                     std::move(opened.entry)));
    if (opened.parsed_key)
        TRY(manager.store_parsed_key_for_owner(opened.epoch, opened.id, std::move(*opened.parsed_key)));
    return metadata;
}

BulkLoadResult store_for_bulk(VaultManager& manager, OpenedEntry opened) {
    // Copied because opened is moved from before the result is made.
    const auto id = opened.id;
    auto metadata = store(manager, std::move(opened));
    return metadata ? loaded(id, std::move(*metadata)) : not_loaded(id, metadata.error());
}

// An entry may have been changed or deleted while its key was parsed. It stays as it is then.
BulkLoadResult store_unless_dropped(VaultManager& manager, OpenedEntry opened) {
    // An entry of another epoch goes on to the manager, which refuses it, so the result reports a
    // failure. With the same epoch but a changed count, say 2 at opening and 3 now, nothing is
    // written. The load still counts as successful and describes the entry cached now or, if there
    // is none, the one that was opened.
    if (opened.epoch != manager.owner_epoch() || opened.drops == manager.drops_of(opened.id))
        return store_for_bulk(manager, std::move(opened));
    const auto* now = manager.find(opened.id);
    return loaded(opened.id, build_entry_metadata(opened.id, now ? now->entry : opened.entry));
}

// Opens a record for a command that loads only this one.
Result<OpenedEntry, Refusal> open_one(std::string_view task, std::string_view noun, const Keyrings& keyrings,
                                      RecordKind kind, const EncryptedRecord& record) {
    if (record.teamId)
        log::debug("[VaultManager] {}: Using TEK for team {} (team: {})", task, noun, *record.teamId);
    else
        log::debug("[VaultManager] {}: Using DEK for personal {}", task, noun);
    auto opened = open_entry(keyrings, kind, record);
    if (opened)
        return std::move(*opened);
    // A filled error is passed on as it is. An empty one means that there is no session, which is
    // reported below as not being logged in.
    if (opened.error())
        return Fail(*opened.error());
    log::error("[VaultManager] {}: Not logged in", task);
    return Fail(AppError::NotLoggedIn());
}

std::size_t count_loaded(const std::vector<BulkLoadResult>& results) {
    return std::ranges::count(results, true, &BulkLoadResult::success);
}

// Whoever made a key chose how much work it takes to decrypt it: another member of its team, or somebody who
// gave the user a backup with thousands of keys. This takes out the keys that go beyond the budget: they
// aren't parsed before a connection needs them.
OpenedEntries take_out_costly(OpenedEntries& keys, const KeyParsing& parsing, VaultManagerState& vault) {
    constexpr std::chrono::seconds window{600};
    constexpr std::uint64_t window_budget = 4096; // for the keys of teams
    constexpr std::uint64_t call_budget = 2048;   // for these in one call
    constexpr std::uint64_t own_budget = 2048;    // for the user's own, however many calls load them

    // The vault is locked before the ledger. Code that needs both locks has to take them in this
    // order, or two threads could wait for each other for ever.
    const auto manager = vault.lock();
    const auto ledger = parsing.ledger.lock();
    const auto now = parsing.clock.monotonic();
    // The window doesn't slide: the first call that comes 600 seconds or more after its start
    // opens a new one with nothing spent.
    if (now - ledger->window_start >= window) {
        ledger->window_start = now;
        ledger->spent = 0;
    }
    // The inner min keeps the unsigned subtraction from wrapping if more than the window's budget
    // was spent. With 3000 spent, 1096 remain and are the limit for this call. With 1000 spent,
    // 3096 remain, but the call gets only 2048.
    auto team_budget = std::min(call_budget, window_budget - std::min(window_budget, ledger->spent));
    OpenedEntries affordable;
    OpenedEntries costly;
    // A key that doesn't fit uses up nothing, so cheaper ones after it may still fit. With 1096
    // left and team keys that cost 1000, 200 and 50, the first and the third are parsed and 46
    // remains.
    for (auto& key : keys) {
        // Keys of teams are priced by the ledger, which parse_key also tells of failed attempts.
        // The user's own keys are priced from the key alone.
        const auto cost = key.scope ? ledger->cost(key.private_key(), key.passphrase())
                                    : ssh::keys::kdf_cost(key.private_key(), key.passphrase().has_value());
        // spent_on_own_keys grows here only by costs that fit, so this subtraction can't go below
        // zero.
        const bool fits = cost <= (key.scope ? team_budget : own_budget - manager->spent_on_own_keys);
        if (fits && key.scope) {
            team_budget -= cost;
            ledger->spent += cost;
        } else if (fits) {
            manager->spent_on_own_keys += cost;
        }
        (fits ? affordable : costly).push_back(std::move(key));
    }
    keys = std::move(affordable);
    return costly;
}

Milliseconds since(std::chrono::steady_clock::time_point start, const Clock& clock) {
    return std::chrono::duration_cast<Milliseconds>(clock.monotonic() - start);
}

// Runs on several threads at once. Each call changes only its own element of the list, so the list
// needs no lock, while the shared ledger is locked for a failure. A key that can't be parsed keeps
// an empty parsed_key and is stored all the same.
void parse_key(OpenedEntry& key, const KeyParsing& parsing) {
    log::info("[VaultManager] vm_load_key_entries: Parsing {} on thread {}", key.id, ::gettid());
    const auto start = parsing.clock.monotonic();
    // An exception from one bad key must not end the parsing of the others.
    const auto parsed = [&]() -> Result<ssh::keys::ParsedKey, std::string> {
        try {
            return parsing.parse(key.private_key(), key.passphrase());
        } catch (const std::exception& fault) {
            return Fail(std::string(fault.what()));
        }
    }();
    log::info("[VaultManager] vm_load_key_entries: Parsed {} in {} on thread {}", key.id,
              since(start, parsing.clock), ::gettid());
    if (parsed) {
        key.parsed_key = *parsed;
        return;
    }
    log::warn("[VaultManager] vm_load_key_entries: Failed to pre-parse {}: {}", key.id, parsed.error());
    if (key.scope)
        parsing.ledger.lock()->record_failure(key.private_key(), key.passphrase());
}

// Announces which keys are being parsed, so that others wait for them, and tells those others when it is
// over, however the caller returns.
class Announcement {
  public:
    Announcement(VaultManagerState& vault, const OpenedEntries& keys) : vault_(vault) {
        std::vector<std::string> ids;
        for (const auto& key : keys)
            ids.push_back(key.id);
        // Keeps only the IDs that weren't announced yet. A parse that another load has announced
        // isn't ended by this object's destructor.
        if (!ids.empty())
            ids_ = vault_.lock()->register_parsing(ids);
    }

    // A copy would end the same parses a second time.
    Announcement(const Announcement&) = delete;

    ~Announcement() {
        if (ids_.empty())
            return;
        // Takes the vault lock, so an announcement that hasn't ended mustn't be destroyed by a
        // thread that holds this lock.
        const auto manager = vault_.lock();
        for (const auto& id : ids_)
            manager->complete_parsing(id);
    }

    // For use once the manager has ended the parses itself. Otherwise the destructor would end
    // them again later, when another load may have announced the same IDs.
    void has_ended() { ids_.clear(); }

  private:
    VaultManagerState& vault_;
    std::vector<std::string> ids_;
};

struct KeyLoad {
    std::vector<BulkLoadResult> results; // in the end one for each key
    OpenedEntries on_security_keys;
    OpenedEntries keys;
};

// Sorts the records three ways. Those already loaded or impossible to open get their result at
// once, keys with a private part wait for parsing, and keys on a security key are only stored.
KeyLoad open_keys(std::string_view task, const Keyrings& keyrings,
                  const std::vector<EncryptedRecord>& records) {
    KeyLoad load;
    auto& [results, on_security_keys, keys] = load;
    for (const auto& record : records) {
        std::uint64_t drops = 0;
        {
            const auto manager = keyrings.vault.lock();
            if (const auto* cached = find_loaded_with_key(*manager, record)) {
                log::debug("[VaultManager] {}: Key {} already loaded, skipping", task, record.id);
                results.push_back(loaded(record.id, build_entry_metadata(record.id, cached->entry)));
                continue;
            }
            // Read before decryption starts. If it were read afterwards, a change made during
            // decryption would go unnoticed and the outdated entry would be stored.
            drops = manager->drops_of(record.id);
        }
        auto opened = open_entry(keyrings, RecordKind::ssh_key, record);
        if (opened)
            opened->drops = drops;
        if (!opened) {
            results.push_back(not_opened(task, "key", record.id, opened.error()));
        } else if (opened->key().private_key) {
            keys.push_back(std::move(*opened));
        } else {
            log::debug(
                "[VaultManager] {}: FIDO2 key {} (type: {}) - no private key to parse, storing directly",
                task, record.id, opened->key().key_type);
            on_security_keys.push_back(std::move(*opened));
        }
    }
    log::info("[VaultManager] {}: Phase 1 complete - {} keys to parse in parallel", task, keys.size());
    return load;
}

// Gives the time that it took. The announcement lasts until the keys are stored.
Result<Milliseconds, std::string> parse_keys(std::string_view task, const Keyrings& keyrings,
                                             OpenedEntries& keys, const KeyParsing& parsing,
                                             std::optional<Announcement>& announcement) {
    // Costly keys are taken out before the announcement, so that nobody waits for a parse that
    // isn't going to happen.
    auto costly = take_out_costly(keys, parsing, keyrings.vault);
    if (!costly.empty())
        log::info("[VaultManager] {}: {} keys over the key-derivation budget, parsed on first use", task,
                  costly.size());
    // Lives in the caller's variable, so it outlasts this function. If it ended here, waiting
    // connections would wake before the parsed keys are in the cache.
    announcement.emplace(keyrings.vault, keys);
    log::info("[VaultManager] {}: worker thread pool - {} threads available", task,
              std::thread::hardware_concurrency());
    const auto start = parsing.clock.monotonic();
    try {
        // The workers hold references to elements of keys, so the vector mustn't grow or shrink
        // until this call returns.
        parsing.parallel(keys.size(), [&](std::size_t i) { parse_key(keys[i], parsing); });
    } catch (const std::exception& fault) {
        // The caller returns before it stores anything, so the entries opened by this call are
        // lost too, and the announcement ends through its destructor.
        return Fail(fmt::format("Parallel parsing task failed: {}", fault.what()));
    }
    const auto parse_time = since(start, parsing.clock);
    log::info("[VaultManager] {}: Phase 2 complete - parsed {} keys in {} (parallel)", task, keys.size(),
              parse_time);
    // The costly keys come back without a parsed key, so that their entries are still cached and
    // connections can find them.
    std::ranges::move(costly, std::back_inserter(keys));
    return parse_time;
}

void store_keys(const Keyrings& keyrings, KeyLoad& load, std::optional<Announcement>& announcement) {
    // One lock covers both storing the keys and ending the announcement, so whoever was waiting
    // finds the parsed keys when it gets the lock.
    const auto manager = keyrings.vault.lock();
    for (auto* entries : {&load.on_security_keys, &load.keys})
        for (auto& entry : *entries)
            load.results.push_back(store_unless_dropped(*manager, std::move(entry)));
    // Empty if parsing was skipped, as nothing was announced then.
    if (announcement) {
        manager->end_all_parsing();
        announcement->has_ended();
    }
}

} // namespace

// Uses the ledger shared by the whole program, so that the budget for team keys holds across
// calls.
KeyParsing KeyParsing::usual() {
    return {ssh::keys::parse_private_key, tasks::parallel, ssh::keys::TeamPreparseLedger::global(),
            system_time()};
}

Result<std::vector<BulkLoadResult>, std::string> load_key_entries(const Keyrings& keyrings,
                                                                  const std::vector<EncryptedRecord>& records,
                                                                  bool skip_parsing,
                                                                  const KeyParsing& parsing) {
    constexpr std::string_view task = "vm_load_key_entries";
    log::info("[VaultManager] {}: Bulk loading {} SSH keys (parsing: {})", task, records.size(),
              skip_parsing ? "skipped" : "enabled");
    auto load = open_keys(task, keyrings, records);
    // Declared out here so that it lasts through store_keys and also ends on an early return.
    std::optional<Announcement> announcement;
    Milliseconds parse_time{0};
    if (skip_parsing)
        log::info("[VaultManager] {}: Phase 2 skipped (skip_parsing=true, {} keys decrypt-only)", task,
                  load.keys.size());
    else
        parse_time = TRY(parse_keys(task, keyrings, load.keys, parsing, announcement));
    store_keys(keyrings, load, announcement);
    log::info("[VaultManager] {}: Bulk load complete ({}/{} successful, parse time: {})", task,
              count_loaded(load.results), load.results.size(), parse_time);
    // Cached and failed records come first, then keys on security keys, then the rest, with the
    // costly ones last. Callers have to match results by entryId.
    return std::move(load.results);
}

std::vector<BulkLoadResult> load_identity_entries(const Keyrings& keyrings,
                                                  const std::vector<EncryptedRecord>& records) {
    constexpr std::string_view task = "vm_load_identity_entries";
    log::info("[VaultManager] {}: Bulk loading {} identities", task, records.size());
    std::vector<BulkLoadResult> results;
    for (const auto& record : records) {
        // The lock ends with this if statement, so the vault is free while the identity is
        // decrypted below.
        if (const auto manager = keyrings.vault.lock(); const auto* cached = find_loaded(*manager, record)) {
            log::debug("[VaultManager] {}: Identity {} already loaded, skipping", task, record.id);
            results.push_back(loaded(record.id, build_entry_metadata(record.id, cached->entry)));
            continue;
        }
        auto opened = open_entry(keyrings, RecordKind::identity, record);
        results.push_back(opened ? store_for_bulk(*keyrings.vault.lock(), std::move(*opened))
                                 : not_opened(task, "identity", record.id, opened.error()));
    }
    log::info("[VaultManager] {}: Bulk load complete ({}/{} successful)", task, count_loaded(results),
              results.size());
    return results;
}

Result<EntryMetadata, Refusal> load_key_entry(const Keyrings& keyrings, const EncryptedRecord& record) {
    constexpr std::string_view task = "vm_load_key_entry";
    log::info("[VaultManager] {}: Loading SSH key {} (team: {})", task, record.id, log::shown(record.teamId));
    // An entry cached without a parsed key isn't enough here: the record is then decrypted and
    // stored again.
    if (const auto manager = keyrings.vault.lock();
        const auto* cached = find_loaded_with_key(*manager, record)) {
        log::info("[VaultManager] {}: SSH key {} already loaded with pre-parsed key, skipping", task,
                  record.id);
        return build_entry_metadata(record.id, cached->entry);
    }
    auto opened = TRY(open_one(task, "key", keyrings, RecordKind::ssh_key, record));
    log::debug("[VaultManager] {}: Skipping pre-parse for {} (will parse on-demand or via bulk load)", task,
               record.id);
    // No parsed key is handed over. One already cached under this ID stays if the private key and
    // passphrase are unchanged.
    auto metadata = TRY(store(*keyrings.vault.lock(), std::move(opened)));
    log::info("[VaultManager] {}: SSH key {} loaded successfully (team: {})", task, record.id,
              log::shown(record.teamId));
    return metadata;
}

Result<EntryMetadata, Refusal> load_identity_entry(const Keyrings& keyrings, const EncryptedRecord& record) {
    constexpr std::string_view task = "vm_load_identity_entry";
    log::info("[VaultManager] {}: Loading identity {} (team: {})", task, record.id,
              log::shown(record.teamId));
    // Unlike the bulk load, this doesn't look in the cache first, so it also replaces an identity
    // that is already loaded.
    auto opened = TRY(open_one(task, "identity", keyrings, RecordKind::identity, record));
    auto metadata = TRY(store(*keyrings.vault.lock(), std::move(opened)));
    log::info("[VaultManager] {}: Identity {} loaded successfully (team: {})", task, record.id,
              log::shown(record.teamId));
    return metadata;
}

} // namespace velith::vault
