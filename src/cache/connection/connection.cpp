/*
 * Opens the encrypted database in fixed steps and deals with what goes wrong in it later. The
 * order is open, key, busy timeout, test read, settings. open_existing_with_key stops before the
 * settings, and open_damaged has a test read that must fail instead. CacheConnection then owns the
 * open database, and its with_connection uses the helpers at the end to refuse work after an
 * exception, to end an open transaction and to mark damage for the next start.
 */
#include "cache/connection/connection.h"

#include "utils/files.h"
#include "utils/log.h"

namespace velith::cache {

namespace {

// How long SQLite keeps trying when another connection holds a lock, here five seconds, before the
// statement fails as busy.
constexpr int busy_milliseconds = 5000;

struct Setting {
    const char* statement;
    std::string_view failure;
};

// Run one by one, so that the error names the setting that failed. secure_delete overwrites
// deleted content with zeros, and synchronous = FULL syncs the write-ahead log at each commit.
// foreign_keys isn't stored in the file and is off by default in SQLite, so every new connection
// needs it.
constexpr Setting settings[] = {
    {"PRAGMA temp_store = MEMORY;", "Failed to set temp_store"},
    {"PRAGMA secure_delete = ON;", "Failed to set secure_delete"},
    {"PRAGMA journal_mode = WAL;", "Failed to set WAL mode"},
    {"PRAGMA synchronous = FULL;", "Failed to set synchronous"},
    {"PRAGMA checkpoint_fullfsync = ON;", "Failed to set checkpoint_fullfsync"},
    {"PRAGMA foreign_keys = ON;", "Failed to enable foreign keys"},
};

Result<void, CacheError> configure_connection(Database& database) {
    log::debug("[CacheConnection] Configuring connection...");
    auto expect = [](std::string_view failure,
                     const Result<void, SqlError>& result) -> Result<void, CacheError> {
        if (result)
            return {};
        const std::string text = fmt::format("{}: {}", failure, result.error().text);
        log::error("[CacheConnection] {}", text);
        return Fail(CacheError::Database(text));
    };
    for (const Setting& setting : settings)
        TRY(expect(setting.failure, database.run_batch(setting.statement)));
    TRY(expect("Failed to set busy timeout", database.wait_when_busy(busy_milliseconds)));
    log::debug("[CacheConnection] Connection configured");
    return {};
}

Result<void, CacheError> apply_sqlcipher_key(Database& database, const CacheKey& key) {
    log::debug("[CacheConnection] Applying SQLCipher key...");
    if (auto applied = database.use_key(key.as_array()); !applied) {
        const std::string text = "Failed to apply SQLCipher key: " + applied.error().text;
        log::error("[CacheConnection] {}", text);
        return Fail(CacheError::Encryption(text));
    }
    log::debug("[CacheConnection] SQLCipher key applied");
    return {};
}

Result<void, CacheError> verify_key(Database& database) {
    log::debug("[CacheConnection] Verifying encryption key...");
    // A wrong key shows at the first read, and no sooner.
    const auto count = database.row<std::int64_t>("SELECT count(*) FROM sqlite_master;");
    // The second test asks whether there is a row, not whether the number is above zero: a new,
    // empty file counts 0 tables and passes.
    if (count && *count) {
        log::debug("[CacheConnection] Encryption key verified");
        return {};
    }
    const SqlError error = count ? SqlError{0, "the query gives no row"} : count.error();
    const bool is_unreadable = error.is_unreadable();
    log::error("[CacheConnection] Key verification failed ({}): {}",
               is_unreadable ? "unreadable with this key" : "not a key problem", error.text);
    // The two kinds must stay apart. Corruption tells the caller that the key doesn't open the
    // file, and a lock or a failing drive must not be mistaken for that.
    if (is_unreadable)
        return Fail(CacheError::Corruption("Unreadable with this key: " + error.text));
    return Fail(CacheError::Connection("Key verification failed: " + error.text));
}

Result<Database, CacheError> open_unchecked(const std::filesystem::path& file, Database::Opening opening,
                                            const CacheKey& key) {
    auto database = Database::open(file, opening);
    if (!database) {
        log::error("[CacheConnection] Failed to open database: {}", database.error().text);
        return Fail(CacheError::Connection(database.error().text));
    }
    // The key has to be set before anything reads the file, since SQLCipher needs it for the first
    // page already.
    TRY(apply_sqlcipher_key(*database, key));
    // Set before the first read, so that the test read in verify_key waits for a lock too.
    if (auto waiting = database->wait_when_busy(busy_milliseconds); !waiting)
        return Fail(CacheError::Connection("Failed to set busy timeout: " + waiting.error().text));
    return std::move(*database);
}

Result<Database, CacheError> open_and_check(const std::filesystem::path& file, Database::Opening opening,
                                            const CacheKey& key) {
    auto database = TRY(open_unchecked(file, opening, key));
    TRY(verify_key(database));
    return database;
}

} // namespace

Result<Database, CacheError> open_with_key(const std::filesystem::path& file, const CacheKey& key) {
    auto database = TRY(open_and_check(file, Database::Opening::create_if_missing, key));
    TRY(configure_connection(database));
    log::info("[CacheConnection] Encrypted database opened successfully");
    return database;
}

Result<Database, CacheError> open_existing_with_key(const std::filesystem::path& file, const CacheKey& key) {
    return open_and_check(file, Database::Opening::existing_only, key);
}

Result<Database, CacheError> open_damaged(const std::filesystem::path& file, const CacheKey& key) {
    // Skips verify_key, which a file with a damaged table list can't pass.
    auto database = TRY(open_unchecked(file, Database::Opening::existing_only, key));
    const auto tables = database.row<std::int64_t>("SELECT count(*) FROM sqlite_master");
    // A count that succeeds means the table list is whole, and an error of another kind, such as a
    // lock, says nothing about damage. A wrong key looks like damage here and is only caught by
    // the read of user_version below.
    if (tables || CacheError(tables.error()).kind() != CacheError::Kind::Damaged)
        return Fail(CacheError::InvalidState("The file is not damaged"));
    // With this setting SQLite works with as much of the file as it can read.
    TRY(database.run_batch("PRAGMA writable_schema = ON"));
    TRY(database.row<std::int64_t>("PRAGMA user_version")); // fails with another file's key
    return database;
}

std::filesystem::path damage_mark(const std::filesystem::path& file) {
    auto mark = file;
    // Appends to the file name without a separator: cache.db becomes cache.db.damaged in the same
    // folder.
    return mark += ".damaged";
}

// The guarded state lives on the heap, so it keeps its address when the CacheConnection is moved
// into an OpenCache.
CacheConnection::CacheConnection(Database database)
    : state_(std::make_unique<Guarded<State>>(Rank::connection, std::move(database))) {}

// with_connection never clears the poisoned flag, so this answer stays until the cache is opened
// anew.
CacheError CacheConnection::refuse_poisoned() {
    log::error("[CacheConnection] Mutex poisoned");
    return CacheError::Connection("Database mutex poisoned");
}

void CacheConnection::note_damage(State& state) {
    // The database's damage flag stays set, so with_connection comes here after every later piece
    // of work. The exchange makes sure that the mark is written and logged once per connection. A
    // failed write isn't tried again.
    if (std::exchange(state.has_noted_damage, true))
        return;
    log::error("[CacheConnection] A part of the cache can't be read; the next start saves the rest");
    // The mark is an empty file: that it exists is the whole message.
    if (const auto noted = replace_file(damage_mark(state.database.file()), ""); !noted)
        log::error("[CacheConnection] The damage was not noted: {}", noted.error().text);
}

// Runs while an exception is on its way out of with_connection, so the results are dropped. The
// authorizer goes first, since SQLite would ask it about the ROLLBACK as well and it might deny
// it.
void CacheConnection::leave_clean(Database& database) {
    (void)database.set_authorizer(nullptr);
    if (database.in_transaction())
        (void)database.run_batch("ROLLBACK");
}

} // namespace velith::cache
