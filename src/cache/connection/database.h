#pragma once

#include "error/cache_error.h"
#include "utils/bytes.h"
#include "utils/result.h"

#include <array>
#include <concepts>
#include <cstdint>
#include <filesystem>
#include <fmt/core.h>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

struct sqlite3;
struct sqlite3_stmt;

// SQL on one database file. No other folder includes SQLite itself.
namespace velith::cache {

// An error with SQLite's own message. It converts to a failed database operation.
struct SqlError {
    int code = 0; // the extended result code, 0 when SQLite wasn't asked
    std::string text;

    // The file is damaged, or isn't a database that this key opens.
    bool is_unreadable() const;

    // Turns this error into one for the cache's callers, with a text that says more than SQLite's.
    CacheError described_as(std::string description) const;

    operator CacheError() const { return described_as(text); }
};

// Turns an SQLite error in the result into a CacheError with this text; the last {} takes SQLite's message.
template <class T, class... Details>
Result<T, CacheError> explain(fmt::format_string<Details..., std::string&> text, Result<T, SqlError> result,
                              Details&&... details) {
    if (!result)
        return Fail(result.error().described_as(
            fmt::format(text, std::forward<Details>(details)..., result.error().text)));
    if constexpr (std::is_void_v<T>)
        return {};
    else
        return std::move(*result);
}

using SqlValue = std::variant<std::monostate, std::int64_t, double, std::string, Bytes>;
using SqlRow = std::vector<SqlValue>; // all columns of a row, whatever they hold
using SqlView = std::variant<std::monostate, std::int64_t, double, std::string_view, ByteView>;

// The value for one parameter ?N. Texts and bytes are borrowed: they must live until the statement has been
// stepped through.
class Parameter {
  public:
    Parameter(std::nullptr_t) {}

    Parameter(std::monostate) {}

    template <std::integral T>
    Parameter(T value) : value_(static_cast<std::int64_t>(value)) {}

    Parameter(double value) : value_(value) {}

    Parameter(const char* text) : value_(std::string_view(text)) {}

    template <class Text>
        requires std::same_as<typename Text::value_type, char>
    Parameter(const Text& text) : value_(std::string_view(text.data(), text.size())) {}

    template <class Buffer>
        requires std::same_as<typename Buffer::value_type, std::uint8_t>
    Parameter(const Buffer& bytes) : value_(ByteView(bytes.data(), bytes.size())) {}

    template <class T>
    Parameter(const std::optional<T>& value) {
        if (value)
            *this = Parameter(*value);
    }

    Parameter(const SqlValue& value) {
        std::visit([this](const auto& held) { *this = Parameter(held); }, value);
    }

  private:
    friend class Statement;
    SqlView value_;
};

class Statement {
  public:
    int parameter_count() const;
    int column_count() const;
    std::string_view column_name(int column) const;
    bool is_read_only() const;

    // Starts anew with these parameters, as many as the statement names.
    Result<void, SqlError> bind(std::span<const Parameter> parameters);
    // True when there is a row, false at the end.
    Result<bool, SqlError> step();
    // Steps to the end of a statement without rows, and gives the number of rows it changed.
    Result<std::int64_t, SqlError> finish();

    template <class... Arguments>
    Result<std::int64_t, SqlError> run(const Arguments&... arguments) {
        TRY(bind(std::array<Parameter, sizeof...(Arguments)>{Parameter(arguments)...}));
        return finish();
    }

    // The row that the last step gave. A view's text or bytes are gone with the next step.
    SqlView view(int column) const;
    SqlValue value(int column) const;
    SqlRow row() const;

    // The column as std::int64_t, std::int32_t, bool, double, std::string, Bytes, SqlValue, or an optional of
    // these. Another kind of value is a failure, and so is a number that doesn't fit.
    template <class T>
    Result<T, SqlError> read(int column) const;

  private:
    friend class Database;

    struct Finalize {
        void operator()(sqlite3_stmt* statement) const;
    };

    Statement(sqlite3_stmt* statement, bool* is_damaged) : statement_(statement), is_damaged_(is_damaged) {}

    SqlError wrong_type(int column) const;

    std::unique_ptr<sqlite3_stmt, Finalize> statement_;
    bool* is_damaged_; // the database's
};

// One column is given as it is, several as a tuple.
template <class... Columns>
struct Row {
    using Type = std::tuple<Columns...>;
};

template <class Column>
struct Row<Column> {
    using Type = Column;
};

// One access of a statement, about which SQLite asks while it compiles the statement.
struct SqlAccess {
    enum class Action : std::uint8_t { select, call_function, recurse, read, insert, update, erase, other };
    Action action;
    int code;                 // SQLite's number of the action
    std::string_view subject; // the table, for reading and writing
    std::string_view detail;
    std::optional<std::string_view> database;
};

enum class SqlDecision : std::uint8_t { allow, ignore, deny }; // an ignored column reads as NULL

using SqlAuthorizer = SqlDecision (*)(const SqlAccess& access);

class Database {
  public:
    enum class Opening : std::uint8_t { create_if_missing, existing_only };
    static Result<Database, SqlError> open(const std::filesystem::path& file, Opening opening);

    // The raw key of the file's encryption, 32 bytes. A wrong one shows at the first read.
    Result<void, SqlError> use_key(ByteView key);
    Result<void, SqlError> wait_when_busy(int milliseconds);

    // Any number of statements without parameters. Rows are passed over.
    Result<void, SqlError> run_batch(const std::string& statements);
    // Compiles one statement, and refuses a text with a second one.
    Result<Statement, SqlError> prepare(std::string_view statement);

    // Runs one statement without rows, and gives the number of rows it changed.
    template <class... Arguments>
    Result<std::int64_t, SqlError> execute(std::string_view statement, const Arguments&... arguments) {
        return TRY(prepare(statement)).run(arguments...);
    }

    // Every row: rows<std::string>(…) as a list of texts, rows<std::string, std::int64_t>(…) as tuples, and
    // rows<SqlRow>(…) with all that the statement gives.
    template <class... Columns, class... Arguments>
    Result<std::vector<typename Row<Columns...>::Type>, SqlError> rows(std::string_view statement,
                                                                       const Arguments&... arguments) {
        Statement query = TRY(prepare(statement));
        TRY(query.bind(std::array<Parameter, sizeof...(Arguments)>{Parameter(arguments)...}));
        std::vector<typename Row<Columns...>::Type> rows;
        while (TRY(query.step()))
            rows.push_back(TRY(read_row<Columns...>(query)));
        return rows;
    }

    // The first row, or nothing.
    template <class... Columns, class... Arguments>
    Result<std::optional<typename Row<Columns...>::Type>, SqlError> row(std::string_view statement,
                                                                        const Arguments&... arguments) {
        Statement query = TRY(prepare(statement));
        TRY(query.bind(std::array<Parameter, sizeof...(Arguments)>{Parameter(arguments)...}));
        if (!TRY(query.step()))
            return std::nullopt;
        return TRY(read_row<Columns...>(query));
    }

    std::int64_t last_insert_rowid() const;
    bool in_transaction() const;

    // Reads the table that begins on this page of the file as the one that the statement would create. Writes
    // nothing.
    Result<void, SqlError> know_table(std::int64_t first_page, const std::string& create_statement);

    // Whether a statement has met a part of the file that can't be read.
    bool is_damaged() const { return *is_damaged_; }

    std::filesystem::path file() const;

    // SQLite asks the authorizer about every access of the statements that it compiles from now on; nullptr
    // removes it.
    Result<void, SqlError> set_authorizer(SqlAuthorizer authorizer);

  private:
    struct Close {
        void operator()(sqlite3* database) const;
    };

    explicit Database(sqlite3* database) : database_(database) {}

    template <class... Columns>
    static Result<typename Row<Columns...>::Type, SqlError> read_row(const Statement& query) {
        if constexpr (std::is_same_v<typename Row<Columns...>::Type, SqlRow>)
            return query.row();
        else
            return read_columns<Columns...>(query);
    }

    template <class... Columns>
    static Result<typename Row<Columns...>::Type, SqlError> read_columns(const Statement& query) {
        int column = 0;
        // In braces the columns are read from left to right, in parentheses they need not be.
        std::tuple<Result<Columns, SqlError>...> cells{query.read<Columns>(column++)...};
        return std::apply(
            [](auto&... cell) -> Result<typename Row<Columns...>::Type, SqlError> {
                const SqlError* error = nullptr;
                ((cell || error ? void() : void(error = &cell.error())), ...);
                if (error)
                    return Fail(*error);
                return typename Row<Columns...>::Type(std::move(*cell)...);
            },
            cells);
    }

    Result<void, SqlError> check(int code) const;

    std::unique_ptr<sqlite3, Close> database_;
    std::unique_ptr<bool> is_damaged_ = std::make_unique<bool>(false); // statements have its address
};

} // namespace velith::cache
