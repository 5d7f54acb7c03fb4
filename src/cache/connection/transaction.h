#pragma once

#include "cache/connection/database.h"

#include <memory>
#include <string>

namespace velith::cache {

// A transaction that is rolled back when it is dropped without a commit.
class Transaction {
  public:
    // The purpose completes what a failure says: "Failed to begin purge: …".
    static Result<Transaction, CacheError> begin(Database& database, std::string purpose = {});

    Result<void, CacheError> commit();
    // Dropping the transaction rolls it back too, but only logs a failure.
    Result<void, SqlError> roll_back();

  private:
    struct RollBack {
        void operator()(Database* database) const;
    };

    Transaction(Database& database, std::string purpose) : open_(&database), purpose_(std::move(purpose)) {}

    std::unique_ptr<Database, RollBack> open_;
    std::string purpose_;
};

// Runs the steps in a transaction, or as a part of the one that is open already.
template <class Steps>
Result<void, CacheError> take_together(Database& database, Steps&& steps) {
    if (database.in_transaction())
        return std::forward<Steps>(steps)();
    auto transaction = TRY(Transaction::begin(database));
    TRY(std::forward<Steps>(steps)());
    return transaction.commit();
}

} // namespace velith::cache
