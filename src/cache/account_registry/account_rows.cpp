/*
 * Deletes the rows of one account and decides how much a wipe may delete. Both go through
 * owned_tables: the purge deletes from each table in turn, and wipe_scope collects the owners
 * found in all of them. The purge does its work in one transaction, so that an account never stays
 * behind in half of the tables.
 */
#include "cache/account_registry/account_rows.h"

#include "cache/connection/checkpoint.h"
#include "cache/connection/transaction.h"
#include "cache/files/pending_note.h"
#include "utils/log.h"

#include <algorithm>
#include <fmt/format.h>
#include <vector>

namespace velith::cache {

namespace {

struct OwnedTable {
    std::string_view name;
    std::string_view owner = "cacheOwnerUserId";
};

// A table with rows of accounts has to be listed here. Otherwise a purge leaves its rows behind,
// and wipe_scope can answer "everything" while another account still has rows in it.
constexpr OwnedTable owned_tables[] = {
    {"cache_personal_workspace"},
    {"cache_encrypted_folder"},
    {"cache_user_folder_favorites"},
    {"cache_user_host_auth_overrides"},
    {"cache_encrypted_keys"},
    {"cache_encrypted_identity"},
    {"cache_encrypted_host"},
    {"cache_encrypted_fingerprint"},
    {"cache_team_keys"},
    {"cache_shared_entry"},
    {"sync_queue"},
    {"dead_letter_queue"},
    {"sync_state"},
    {"sync_quarantine"},
    {"offline_sessions", "userId"},
    {"remembered_sessions", "userId"},
    {"local_user_state", "userId"},
    {"local_accounts", "userId"},
    {"account_registry", "userId"},
    {"local_vault", "userId"},
};

// "personal_sync_mode:ID" and "dek_floor:ID:…" belong to the account ID.
constexpr std::string_view purge_metadata =
    "DELETE FROM cache_metadata WHERE instr(key, ':') > 0 AND (substr(key, instr(key, ':') + 1) = ?1 "
    "OR substr(key, instr(key, ':') + 1, length(?1) + 1) = ?1 || ':')";

Result<void, CacheError> purge(Database& database, std::string_view statement, const std::string& user_id) {
    TRY(explain("Purge failed ({}): {}", database.execute(statement, user_id), statement));
    return {};
}

} // namespace

Result<void, CacheError> purge_account_in_conn(Database& database, const std::string& user_id) {
    auto transaction = TRY(Transaction::begin(database, "purge"));
    // Table and column names can't be bound as parameters, so they are put into the text from the
    // constants above; the user ID is bound.
    for (const auto& [table, owner] : owned_tables)
        TRY(purge(database, fmt::format("DELETE FROM {} WHERE {} = ?1", table, owner), user_id));
    // For the ID "u1" this removes "personal_sync_mode:u1" and "dek_floor:u1:7", but not
    // "dek_floor:u10:7", because a colon or the end has to follow the ID.
    TRY(purge(database, purge_metadata, user_id));
    TRY(transaction.commit());
    checkpoint(database);
    return {};
}

void forget_in_files_set_aside(const std::filesystem::path& file, const std::string& user_id) {
    if (auto noted = note_removed_account(file, user_id); !noted)
        log::error("[AccountRegistry] Could not record the removal of {} for the rows set aside: {}", user_id,
                   noted.error().display());
}

Result<WipeScope, CacheError> wipe_scope(Database& database, const std::optional<std::string>& user_id,
                                         bool rows_set_aside) {
    std::vector<std::string> owners;
    for (const auto& [table, owner] : owned_tables)
        owners.push_back(fmt::format("SELECT {} AS account FROM {}", owner, table));
    const auto accounts = TRY(explain(
        "Failed to list accounts with rows: {}",
        database.rows<std::string>(fmt::format(
            "SELECT DISTINCT account FROM ({}) WHERE account IS NOT NULL AND account <> '' ORDER BY account",
            fmt::join(owners, " UNION ALL ")))));
    // Without a named account, every account found counts as another one. If A and B have rows,
    // wiping A gives "account", and naming nobody gives "nothing"; if only A has rows and none
    // were set aside, wiping A gives "everything".
    const bool others_have_rows =
        std::ranges::any_of(accounts, [&](const std::string& account) { return account != user_id; });
    if (!rows_set_aside && !others_have_rows)
        return WipeScope::everything;
    return user_id ? WipeScope::account : WipeScope::nothing;
}

} // namespace velith::cache
