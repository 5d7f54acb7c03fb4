#pragma once

#include "cache/connection/database.h"

#include <memory>
#include <string>

namespace velith::cache {

// What is written while it lives stays once it is committed. Otherwise nothing of it does.
class Transaction {
  public:
    // The purpose completes what a failure says: "Failed to begin purge: …".
    static Result<Transaction, CacheError> begin(Database& database, std::string purpose = {});

    Result<void, CacheError> commit();

  private:
    struct RollBack {
        void operator()(Database* database) const;
    };

    Transaction(Database& database, std::string purpose) : open_(&database), purpose_(std::move(purpose)) {}

    std::unique_ptr<Database, RollBack> open_;
    std::string purpose_;
};

// Takes all the steps or none. In a transaction that is open already, its owner decides that.
template <class Steps>
Result<void, CacheError> take_together(Database& database, Steps&& steps) {
    if (database.in_transaction())
        return std::forward<Steps>(steps)();
    auto transaction = TRY(Transaction::begin(database));
    TRY(std::forward<Steps>(steps)());
    return transaction.commit();
}

} // namespace velith::cache
