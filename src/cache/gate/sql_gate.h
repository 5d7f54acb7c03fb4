#pragma once

#include "cache/connection/database.h"

#include <memory>

// The page writes SQL of its own, for the synced tables alone. A check of the text refuses most other
// statements with a reason; SQLite's authorizer refuses the rest while they are compiled.
namespace velith::cache {

Result<void, CacheError> validate_sql(std::string_view statement);

// SQLite doesn't ask the authorizer about the columns that USING and NATURAL match. So a statement with
// either word is refused if the name of a table that pages may not use stands anywhere in it. Call it before
// the authorizer is installed.
Result<void, CacheError> validate_joins(Database& database, std::string_view statement);

// Keeps the gate's authorizer on the connection for as long as this object lives. Statements that are
// compiled in that time must be destroyed before this object.
class WebviewSqlAuthorizer {
  public:
    static Result<WebviewSqlAuthorizer, CacheError> install(Database& database);

  private:
    struct Remove {
        void operator()(Database* database) const;
    };

    explicit WebviewSqlAuthorizer(Database& database) : installed_(&database) {}

    std::unique_ptr<Database, Remove> installed_;
};

} // namespace velith::cache
