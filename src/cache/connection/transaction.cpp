#include "cache/connection/transaction.h"

#include "utils/log.h"

namespace velith::cache {

Result<Transaction, CacheError> Transaction::begin(Database& database, std::string purpose) {
    // IMMEDIATE takes the write lock at once, so that nobody else writes between this transaction's first
    // read and its first write.
    TRY(explain("Failed to begin {}: {}", database.run_batch("BEGIN IMMEDIATE"),
                purpose.empty() ? "transaction" : purpose));
    return Transaction(database, std::move(purpose));
}

Result<void, CacheError> Transaction::commit() {
    TRY(explain("Failed to commit{}: {}", open_->run_batch("COMMIT"),
                purpose_.empty() ? purpose_ : " " + purpose_));
    (void)open_.release();
    return {};
}

static Result<void, SqlError> undo(Database& database) {
    // After some failures SQLite has rolled back by itself.
    return database.in_transaction() ? database.run_batch("ROLLBACK") : Result<void, SqlError>();
}

Result<void, SqlError> Transaction::roll_back() {
    return undo(*open_);
}

void Transaction::RollBack::operator()(Database* database) const {
    if (auto undone = undo(*database); !undone)
        log::error("[Cache] Failed to roll back: {}", undone.error().text);
}

} // namespace velith::cache
