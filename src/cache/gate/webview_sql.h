#pragma once

#include "cache/connection/database.h"
#include "utils/json.h"
#include "utils/json_type.h"

#include <boost/describe/class.hpp>
#include <string>
#include <vector>

namespace velith::cache {

// Any JSON value as an SQL parameter. Arrays and objects are bound as their JSON text.
struct JsonParam {
    SqlValue value;
};

// A long JSON text in pieces, which spares the copies that one growing string would need.
struct JsonPieces {
    std::vector<WipedString> pieces;
};

struct SqlResult {
    JsonPieces rows; // an object for each row, with its columns by name
    std::vector<std::string> columns;
    std::uint64_t rowsAffected = 0;
    std::optional<std::int64_t> lastInsertRowid;
};
BOOST_DESCRIBE_STRUCT(SqlResult, (), (rows, columns, rowsAffected, lastInsertRowid))

struct SqlBatchStatement {
    std::string sql;
    json::Defaulted<std::vector<JsonParam>> params;
    std::string method;
};
BOOST_DESCRIBE_STRUCT(SqlBatchStatement, (), (sql, params, method))

// Runs one statement of the page: "all" gives its rows, "get" the first one, "run" what it changed.
Result<SqlResult, CacheError> run_webview_sql(Database& database, std::string_view sql,
                                              const std::vector<JsonParam>& params, std::string_view method);
// Runs the statements in one transaction.
Result<std::vector<SqlResult>, CacheError>
run_webview_sql_batch(Database& database, const std::vector<SqlBatchStatement>& statements);

} // namespace velith::cache

template <>
struct velith::json::WriteAs<velith::cache::JsonPieces> {
    template <class Out>
    static void write(Out& out, const cache::JsonPieces& text) {
        std::size_t size = out.size() + 4096; // with room for the rest of the answer
        for (const WipedString& piece : text.pieces)
            size += piece.size();
        out.reserve(size);
        for (const WipedString& piece : text.pieces)
            out.append(piece.data(), piece.size());
    }
};

template <>
inline constexpr velith::json::Type::Kind velith::json::kind_of<velith::cache::JsonPieces> =
    velith::json::Type::Kind::anything;

template <>
struct velith::json::ReadAs<velith::cache::JsonParam> {
    static bool read(Reader& reader, cache::JsonParam& param);
};

template <>
inline constexpr velith::json::Type::Kind velith::json::kind_of<velith::cache::JsonParam> =
    velith::json::Type::Kind::anything;
