/*
 * Runs SQL of the page with JSON values as parameters and gives the rows back as finished JSON
 * text. After validate_sql, run_checked adds the join check and the authorizer, compiles the
 * statement and branches on the method: run goes to change, which counts changed rows, while all
 * and get go to query, which writes rows through a RowWriter. The pieces of a result form one JSON
 * array when joined in order. A batch checks all its texts first and then runs in one transaction.
 */
#include "cache/gate/webview_sql.h"

#include "cache/connection/transaction.h"
#include "cache/gate/sql_gate.h"
#include "utils/base64.h"
#include "utils/json_plain.h"
#include "utils/log.h"
#include "utils/text.h"

#include <map>

namespace velith::cache {

namespace {

constexpr std::size_t piece_room = 2 * 1024 * 1024 - 1;
// A piece takes another row until it is larger than this. The 65,536 bytes between the two limits
// let a row of nearly 64 KiB fit into the reserved room; a larger one makes the string grow.
constexpr std::size_t full_piece = piece_room - 64 * 1024;

template <class T>
Result<T, CacheError> expect(Result<T, SqlError> result, std::string_view log_text, std::string_view text) {
    if (result)
        return T(std::move(*result));
    log::error("[CacheCommands] {}: {}", log_text, result.error().text);
    return Fail(result.error().described_as(fmt::format("{}: {}", text, result.error().text)));
}

Result<void, SqlError> bind(Statement& statement, const std::vector<JsonParam>& params) {
    std::vector<Parameter> parameters;
    parameters.reserve(params.size());
    for (const JsonParam& param : params)
        parameters.emplace_back(param.value);
    return statement.bind(parameters);
}

// Writes rows straight from the statement, since a tree of values would take several times as long.
class RowWriter {
  public:
    // Prepares the text before each value once, so that write adds just values. The columns id,
    // name, id give an opening brace with "id": for column 2, then a comma with "name": for column
    // 1; column 0 is dropped.
    explicit RowWriter(const Statement& statement) : statement_(statement) {
        // Sorted by name. Of two columns with the same name the later one counts.
        std::map<std::string_view, int> places;
        for (int column = 0; column < statement.column_count(); ++column)
            places.insert_or_assign(statement.column_name(column), column);
        for (const auto& [name, column] : places)
            members_.emplace_back((members_.empty() ? "{" : ",") + json::to_text(name) + ":", column);
    }

    // Without columns this would write a lone closing brace, but such a statement gives no rows,
    // so it isn't called then.
    void write(WipedString& out) const {
        for (const auto& [opening, column] : members_) {
            out.append(opening.data(), opening.size());
            std::visit([&](auto value) { write_value(out, value); }, statement_.view(column));
        }
        out += '}';
    }

  private:
    static void write_value(WipedString& out, std::monostate) { out += "null"; }

    static void write_value(WipedString& out, std::int64_t number) { json::write_value(out, number); }

    static void write_value(WipedString& out, double number) { json::write_value(out, number); }

    // Bytes reach the page as a JSON string, in which nothing tells them from a text column.
    static void write_value(WipedString& out, ByteView bytes) {
        json::write_text(out, base64::encode(bytes));
    }

    static void write_value(WipedString& out, std::string_view text) {
        // Nearly all texts here are Base64, which needs no escapes and can be copied as it is.
        if (json::plain_length(text) == text.size())
            out.append(1, '"').append(text).append(1, '"');
        else if (text::is_utf8(text))
            json::write_text(out, text);
        else
            out += "null";
    }

    const Statement& statement_;
    std::vector<std::pair<std::string, int>> members_;
};

// Takes the statement by value, so that it is destroyed while the caller's authorizer still lives.
Result<SqlResult, CacheError> query(Statement statement, const std::vector<JsonParam>& params,
                                    std::size_t most_rows) {
    SqlResult result;
    // Keeps every column in the order of the statement, also those of the same name that the row
    // objects merge.
    for (int column = 0; column < statement.column_count(); ++column)
        result.columns.emplace_back(statement.column_name(column));
    if (auto bound = bind(statement, params); !bound) {
        log::error("[CacheCommands] Failed to execute query: {}", bound.error().text);
        return Fail(CacheError::Database("Failed to query: " + bound.error().text));
    }
    const RowWriter writer(statement);
    auto& pieces = result.rows.pieces;
    std::size_t count = 0;
    pieces.emplace_back("[");
    const auto step = [&] { return expect(statement.step(), "Failed to fetch row", "Failed to fetch row"); };
    // What a statement writes is stored only with its last step, and only that step shows whether it failed.
    const bool must_end = !statement.is_read_only();
    // The count is tested before the step, so get on a SELECT steps once. With INSERT … RETURNING,
    // get keeps the first row and steps on to the end without writing the others.
    while ((count < most_rows || must_end) && TRY(step())) {
        if (count == most_rows)
            continue;
        // Pieces are split between rows, never within one. The comma comes after this check, so a
        // later piece begins with it.
        if (pieces.back().size() > full_piece)
            pieces.emplace_back().reserve(piece_room);
        if (count++)
            pieces.back() += ',';
        writer.write(pieces.back());
    }
    pieces.back() += ']';
    log::debug("[CacheCommands] Query completed: {} rows returned", count);
    return result;
}

Result<std::int64_t, SqlError> change(Statement& statement, const std::vector<JsonParam>& params) {
    TRY(bind(statement, params));
    // A statement that writes and gives rows is refused before it runs, as it writes before its first row.
    if (!statement.is_read_only() && statement.column_count())
        return Fail(SqlError{0, "the statement writes and gives rows"});
    return statement.finish();
}

// The order matters: the join check reads schema tables that the authorizer denies, and the
// authorizer must be in place before prepare, since SQLite asks it during compilation. The
// statement is declared after the authorizer and therefore destroyed before it.
Result<SqlResult, CacheError> run_checked(Database& database, std::string_view sql,
                                          const std::vector<JsonParam>& params, std::string_view method) {
    TRY(validate_joins(database, sql));
    const auto authorizer = TRY(WebviewSqlAuthorizer::install(database));
    if (method != "run" && method != "all" && method != "get") {
        log::error("[CacheCommands] Unknown method: {}", method);
        return Fail(CacheError::InvalidState(fmt::format("Unknown method: {}", method)));
    }
    auto statement = TRY(expect(database.prepare(sql), "Failed to prepare statement", "Failed to prepare"));
    // The largest size_t stands for no limit on the rows.
    if (method != "run")
        return query(std::move(statement), params, method == "get" ? 1 : std::string::npos);
    const auto changed =
        TRY(expect(change(statement, params), "Failed to execute mutation", "Failed to execute"));
    // SQLite keeps this value for the connection, not the statement: after an UPDATE it is still
    // the rowid of an earlier insert.
    const auto last_rowid = database.last_insert_rowid();
    log::debug("[CacheCommands] Mutation completed: {} rows affected, last_rowid={}", changed, last_rowid);
    return SqlResult{
        .rows = {{"[]"}}, .rowsAffected = static_cast<std::uint64_t>(changed), .lastInsertRowid = last_rowid};
}

} // namespace

Result<SqlResult, CacheError> run_webview_sql(Database& database, std::string_view sql,
                                              const std::vector<JsonParam>& params, std::string_view method) {
    TRY(validate_sql(sql));
    return run_checked(database, sql, params, method);
}

Result<std::vector<SqlResult>, CacheError>
run_webview_sql_batch(Database& database, const std::vector<SqlBatchStatement>& statements) {
    std::vector<SqlResult> results;
    if (statements.empty())
        return results;
    // All texts are checked before the transaction begins, so a refused third statement costs no
    // writes of the first two. The join check comes later, within run_checked.
    for (const SqlBatchStatement& statement : statements)
        TRY(validate_sql(statement.sql));
    // SQLite can't begin a transaction within another one.
    if (database.in_transaction())
        return Fail(CacheError::InvalidState("A transaction is already open on the cache connection"));
    auto transaction = TRY(Transaction::begin(database, "the batch"));
    // Each run_checked installs the authorizer and removes it again, so begin and commit run
    // without it. A statement that fails returns from here before the commit.
    for (const SqlBatchStatement& statement : statements)
        results.push_back(
            TRY(run_checked(database, statement.sql, statement.params.value, statement.method)));
    TRY(transaction.commit());
    return results;
}

} // namespace velith::cache

// Maps JSON to what SQLite can store: true becomes 1 and false 0, and arrays and objects become
// text.
bool velith::json::ReadAs<velith::cache::JsonParam>::read(Reader& reader, cache::JsonParam& param) {
    switch (reader.next()) {
    case Reader::Kind::null: param.value = std::monostate(); return reader.read_null();
    case Reader::Kind::boolean: {
        bool value = false;
        const bool done = reader.read_boolean(value);
        param.value = std::int64_t{value};
        return done;
    }
    case Reader::Kind::number: {
        Reader::Number number;
        if (!reader.read_number(number))
            return false;
        // 9223372036854775807 is the last whole number that stays exact; one more is bound as a
        // real number.
        if (const auto* whole = std::get_if<std::int64_t>(&number))
            param.value = *whole;
        else // what no signed integer holds becomes the nearest real number
            param.value = std::visit([](auto value) { return static_cast<double>(value); }, number);
        return true;
    }
    case Reader::Kind::text: return reader.read_text(param.value.emplace<std::string>());
    default: {
        Value value;
        if (!read_value(reader, value))
            return false;
        // Sorted first, so that the stored text doesn't depend on the order in which the page
        // named the members.
        value.sort();
        param.value = json::write(value);
        return true;
    }
    }
}
