#pragma once

#include "cache/connection/database.h"

#include <memory>

// The page writes SQL of its own, for the synced tables alone. A look at the text refuses most of what goes
// further, with a reason; SQLite's own questions as it compiles a statement settle the rest.
namespace velith::cache {

Result<void, CacheError> validate_sql(std::string_view statement);

// The answers to these questions, for as long as it lives. Statements must be gone before it is.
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
