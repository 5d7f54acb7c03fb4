/*
 * Wraps SQLite's C interface in owning types whose calls give a Result. A Database opens the file,
 * takes the key and compiles text into a Statement, which is then bound, stepped, and read row by
 * row or ended with finish. Failures become SqlError, and those that point to an unreadable file
 * also set a damage flag that the database shares with its statements. That flag stays set, so
 * with_connection can notice damage even when the work has swallowed the error. Only one thread at
 * a time may use a database and its statements.
 */
#include "cache/connection/database.h"

#include "utils/secret.h"

#include <cstring>
#include <limits>
#include <new>
#include <sqlite3.h>

namespace velith::cache {

namespace {

// SQLite remembers only the latest error of a connection, so call this straight after the failing
// call. The text is copied, since the next call may overwrite it.
SqlError error_of(sqlite3* database) {
    return {sqlite3_extended_errcode(database), sqlite3_errmsg(database)};
}

// Whether a part of the file can't be read: its content was changed, or the drive fails there. SQLCipher
// notices each changed page. Where SQLite itself finds no fault in it, the error has no text of its own.
bool tells_of_damage(const SqlError& error) {
    return error.is_unreadable() || error.code == SQLITE_IOERR_READ ||
           error.code == SQLITE_IOERR_SHORT_READ || error.code == SQLITE_IOERR_CORRUPTFS ||
           (error.code == SQLITE_ERROR && error.text == sqlite3_errstr(SQLITE_ERROR));
}

// For faults in how this interface is used. Code 0 is no SQLite error, so described_as turns these
// into plain database errors and never into damage or a full disk.
SqlError misuse(std::string text) {
    return {0, std::move(text)};
}

SqlAccess::Action action_of(int code) {
    switch (code) {
    case SQLITE_SELECT: return SqlAccess::Action::select;
    case SQLITE_FUNCTION: return SqlAccess::Action::call_function;
    case SQLITE_RECURSIVE: return SqlAccess::Action::recurse;
    case SQLITE_READ: return SqlAccess::Action::read;
    case SQLITE_INSERT: return SqlAccess::Action::insert;
    case SQLITE_UPDATE: return SqlAccess::Action::update;
    case SQLITE_DELETE: return SqlAccess::Action::erase;
    // Everything else falls together here. An authorizer that must tell these apart finds SQLite's
    // own code in the access.
    default: return SqlAccess::Action::other;
    }
}

// The callback that SQLite calls while it compiles a statement. The context pointer is the
// authorizer function itself, put there by set_authorizer. SQLite passes null for details that an
// action doesn't have: they become empty text, but a missing database name stays nothing.
int ask_authorizer(void* authorizer, int code, const char* subject, const char* detail, const char* database,
                   const char*) {
    SqlAccess access{action_of(code), code, subject ? subject : "", detail ? detail : "", std::nullopt};
    if (database)
        access.database = database;
    switch (reinterpret_cast<SqlAuthorizer>(authorizer)(access)) {
    case SqlDecision::allow: return SQLITE_OK;
    case SqlDecision::ignore: return SQLITE_IGNORE;
    case SqlDecision::deny: break;
    }
    // Stands after the switch, so that a decision outside the three known values is denied as
    // well.
    return SQLITE_DENY;
}

} // namespace

bool SqlError::is_unreadable() const {
    // The low byte of an extended code is its primary code. SQLITE_CORRUPT_INDEX is 779, or 3 *
    // 256 + 11, and 779 & 0xff gives 11, which is SQLITE_CORRUPT.
    const int primary = code & 0xff;
    return primary == SQLITE_CORRUPT || primary == SQLITE_NOTADB;
}

CacheError SqlError::described_as(std::string description) const {
    if (tells_of_damage(*this))
        return CacheError::Damaged(std::move(description));
    return (code & 0xff) == SQLITE_FULL ? CacheError::DiskFull(std::move(description))
                                        : CacheError::Database(std::move(description));
}

void Statement::Finalize::operator()(sqlite3_stmt* statement) const {
    sqlite3_finalize(statement);
}

int Statement::parameter_count() const {
    return sqlite3_bind_parameter_count(statement_.get());
}

int Statement::column_count() const {
    return sqlite3_column_count(statement_.get());
}

// The view points into SQLite's memory and must not outlive the statement.
std::string_view Statement::column_name(int column) const {
    return sqlite3_column_name(statement_.get(), column);
}

bool Statement::is_read_only() const {
    return sqlite3_stmt_readonly(statement_.get());
}

Result<void, SqlError> Statement::bind(std::span<const Parameter> parameters) {
    sqlite3_stmt* statement = statement_.get();
    // SQLite refuses to bind while a statement is still running. The result is ignored, since it
    // only repeats the error of the previous run.
    sqlite3_reset(statement);
    // SQLite would take a parameter without a value as NULL and say nothing, so the count has to
    // match exactly.
    if (std::cmp_not_equal(parameters.size(), parameter_count()))
        return Fail(misuse(fmt::format("the statement takes {} parameter(s), {} given", parameter_count(),
                                       parameters.size())));
    int index = 0;
    for (const Parameter& parameter : parameters) {
        // SQLite counts parameters from 1. Text and bytes are bound as SQLITE_STATIC, which means
        // without a copy: the caller's memory must stay unchanged until the statement has been
        // stepped to its end or bound anew. Empty bytes take the zeroblob way, because a null
        // pointer would bind NULL.
        ++index;
        const int code = std::visit(
            [&](const auto& value) {
                using Value = std::remove_cvref_t<decltype(value)>;
                if constexpr (std::is_same_v<Value, std::monostate>)
                    return sqlite3_bind_null(statement, index);
                else if constexpr (std::is_same_v<Value, std::int64_t>)
                    return sqlite3_bind_int64(statement, index, value);
                else if constexpr (std::is_same_v<Value, double>)
                    return sqlite3_bind_double(statement, index, value);
                else if constexpr (std::is_same_v<Value, std::string_view>)
                    // An empty view may point to nothing, which would bind NULL.
                    return sqlite3_bind_text64(statement, index, value.data() ? value.data() : "",
                                               value.size(), SQLITE_STATIC, SQLITE_UTF8);
                else if (value.empty())
                    return sqlite3_bind_zeroblob(statement, index, 0);
                else
                    return sqlite3_bind_blob64(statement, index, value.data(), value.size(), SQLITE_STATIC);
            },
            parameter.value_);
        if (code != SQLITE_OK)
            return Fail(error_of(sqlite3_db_handle(statement)));
    }
    return {};
}

// True when a row is ready to be read, false at the end. Don't step again after false: SQLite
// would start the statement from the beginning.
Result<bool, SqlError> Statement::step() {
    const int code = sqlite3_step(statement_.get());
    if (code == SQLITE_ROW)
        return true;
    if (code == SQLITE_DONE)
        return false;
    SqlError error = error_of(sqlite3_db_handle(statement_.get()));
    *is_damaged_ |= tells_of_damage(error);
    // Resetting a failed statement releases its locks and makes it ready for another run.
    sqlite3_reset(statement_.get());
    return Fail(std::move(error));
}

// Runs a statement that is expected to give no rows, and returns how many rows it changed.
Result<std::int64_t, SqlError> Statement::finish() {
    if (TRY(step())) {
        sqlite3_reset(statement_.get());
        return Fail(misuse("the statement gives rows"));
    }
    // SQLite remembers the changes of the last writing statement: a reading one has none of its own.
    const std::int64_t changed = is_read_only() ? 0 : sqlite3_changes64(sqlite3_db_handle(statement_.get()));
    sqlite3_reset(statement_.get());
    return changed;
}

// Needs a current row, so step must have returned true. Text and bytes point into SQLite's memory
// and are gone after the next step or reset; value makes copies that last.
SqlView Statement::view(int column) const {
    // Calls on the value are quicker than calls on the statement, for each of which SQLite locks the
    // database. That lock isn't needed, since only one thread at a time uses the database.
    sqlite3_value* value = sqlite3_column_value(statement_.get(), column);
    // Call it after reading the content: SQLite may convert the content then, which changes its number of
    // bytes.
    const auto size = [&] { return static_cast<std::size_t>(sqlite3_value_bytes(value)); };
    switch (sqlite3_value_type(value)) {
    case SQLITE_INTEGER: return std::int64_t{sqlite3_value_int64(value)};
    case SQLITE_FLOAT: return sqlite3_value_double(value);
    case SQLITE_TEXT: {
        const auto* text = reinterpret_cast<const char*>(sqlite3_value_text(value));
        // For a value of type text, null means that memory ran out. If the exception leaves the
        // work, with_connection poisons the connection.
        if (!text)
            throw std::bad_alloc();
        return std::string_view(text, size());
    }
    case SQLITE_BLOB: {
        // SQLite gives a null pointer for an empty blob. The size is then 0, so the view is just
        // empty.
        const auto* bytes = static_cast<const std::uint8_t*>(sqlite3_value_blob(value));
        return ByteView(bytes, size());
    }
    default: return std::monostate();
    }
}

SqlValue Statement::value(int column) const {
    return std::visit(
        []<class Held>(const Held& held) -> SqlValue {
            if constexpr (std::is_same_v<Held, std::string_view>)
                return std::string(held);
            else if constexpr (std::is_same_v<Held, ByteView>)
                return Bytes(held.begin(), held.end());
            else
                return held;
        },
        view(column));
}

SqlRow Statement::row() const {
    SqlRow row;
    for (int column = 0; column < column_count(); ++column)
        row.push_back(value(column));
    return row;
}

SqlError Statement::wrong_type(int column) const {
    // Indexed by the alternative that the view holds, so the order must follow that of SqlView.
    constexpr std::string_view names[] = {"null", "an integer", "a real number", "text", "bytes"};
    return misuse(fmt::format("column {} holds {}", column_name(column), names[view(column).index()]));
}

template <class T>
Result<T, SqlError> Statement::read(int column) const {
    // Strings and Bytes have a value_type too, so its presence alone proves nothing. The type must
    // be exactly the optional of its value_type.
    constexpr bool is_optional = requires {
        typename T::value_type;
        requires std::same_as<T, std::optional<typename T::value_type>>;
    };
    if constexpr (is_optional) {
        // NULL is accepted only for an optional. Asked for as a plain type, it ends as a wrong
        // type below.
        if (std::holds_alternative<std::monostate>(view(column)))
            return T();
        return T(TRY(read<typename T::value_type>(column)));
    } else if constexpr (std::is_same_v<T, SqlValue>) {
        return value(column);
    } else {
        SqlValue held = value(column);
        // SQLite has one integer type of 64 bits, so bool and the 32-bit type are fetched as that
        // and narrowed afterwards. Nothing else is converted: a stored integer that is asked for
        // as a double is a wrong type.
        auto* wanted = std::get_if<std::conditional_t<std::is_integral_v<T>, std::int64_t, T>>(&held);
        if (!wanted)
            return Fail(wrong_type(column));
        if constexpr (std::is_same_v<T, std::int32_t>) {
            // A stored 3000000000 is above 2147483647 and gives an error here, where the cast
            // alone would turn it into a negative number.
            if (!std::in_range<T>(*wanted))
                return Fail(misuse(
                    fmt::format("column {} holds {}, too much for 32 bits", column_name(column), *wanted)));
        }
        // As a bool, 0 is false and every other integer is true.
        return static_cast<T>(std::move(*wanted));
    }
}

// The body of read is only visible here, so each type that other code reads must be instantiated
// below, or linking fails. SqlValue has no optional form, since it can hold NULL itself.
#define READABLE(...)                                                                                        \
    template Result<__VA_ARGS__, SqlError> Statement::read(int) const;                                       \
    template Result<std::optional<__VA_ARGS__>, SqlError> Statement::read(int) const;
READABLE(std::int64_t)
READABLE(std::int32_t)
READABLE(bool)
READABLE(double)
READABLE(std::string)
READABLE(Bytes)
template Result<SqlValue, SqlError> Statement::read(int) const;

void Database::Close::operator()(sqlite3* database) const {
    // If statements are still alive, this variant puts off the closing until the last of them is
    // finalized.
    sqlite3_close_v2(database);
}

Result<Database, SqlError> Database::open(const std::filesystem::path& file, Opening opening) {
    sqlite3* handle = nullptr;
    const int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_FULLMUTEX |
                      (opening == Opening::create_if_missing ? SQLITE_OPEN_CREATE : 0);
    const int code = sqlite3_open_v2(file.c_str(), &handle, flags, nullptr);
    if (!handle)
        return Fail(SqlError{code, sqlite3_errstr(code)});
    // SQLite usually hands out a handle even when opening fails, and it holds the error text and
    // must be closed. So the Database takes it over before the code is checked.
    Database database(handle);
    if (code != SQLITE_OK)
        return Fail(error_of(handle));
    sqlite3_extended_result_codes(handle, 1);
    return database;
}

Result<void, SqlError> Database::use_key(ByteView key) {
    // sqlite3_key does what PRAGMA key does, but leaves no copies of a statement with the key in it.
    SecureString literal("x'");
    append_hex(literal, key);
    literal.push_back('\'');
    return check(sqlite3_key(database_.get(), literal.data(), static_cast<int>(literal.size())));
}

Result<void, SqlError> Database::wait_when_busy(int milliseconds) {
    return check(sqlite3_busy_timeout(database_.get(), milliseconds));
}

// Drops any rows. It stops at the first statement that fails, and those before it stay in effect
// unless a transaction is rolled back.
Result<void, SqlError> Database::run_batch(const std::string& statements) {
    return check(sqlite3_exec(database_.get(), statements.c_str(), nullptr, nullptr, nullptr));
}

Result<Statement, SqlError> Database::prepare(std::string_view statement) {
    // SQLite takes the length as an int, and it would stop at a NUL and ignore the text after it.
    if (statement.size() > std::numeric_limits<int>::max() || statement.contains('\0'))
        return Fail(misuse("the statement is too long or has a NUL in it"));
    auto compile = [&](std::string_view text, const char** rest) -> Result<Statement, SqlError> {
        sqlite3_stmt* compiled = nullptr;
        TRY(check(sqlite3_prepare_v2(database_.get(), text.data(), static_cast<int>(text.size()), &compiled,
                                     rest)));
        // The statement keeps a bare pointer to the damage flag, so the Database must live for as
        // long as its statements are stepped.
        return Statement(compiled, is_damaged_.get());
    };
    const char* rest = nullptr;
    Statement first = TRY(compile(statement, &rest));
    // Empty text, or text of only blanks and comments, compiles without an error but gives no
    // statement.
    if (!first.statement_)
        return Fail(misuse("there is no statement"));
    // SQLite compiles the first statement and would drop the others in silence.
    const std::string_view left = statement.substr(static_cast<std::size_t>(rest - statement.data()));
    // Compiles the rest merely to see whether a statement is in it, and runs nothing. "SELECT 1;
    // -- done" passes, while "SELECT 1; SELECT 2" is refused.
    if (!left.empty() && TRY(compile(left, &rest)).statement_)
        return Fail(misuse("there is more than one statement"));
    return first;
}

std::int64_t Database::last_insert_rowid() const {
    return sqlite3_last_insert_rowid(database_.get());
}

bool Database::in_transaction() const {
    // Autocommit is off between BEGIN and the end of the transaction. SQLite may roll back by
    // itself after some errors, such as a full disk, so ask here instead of keeping count.
    return !sqlite3_get_autocommit(database_.get());
}

// Makes a table readable whose entry in the table list is lost, given its first page. In this test
// mode of SQLite a CREATE TABLE writes nothing to the file: it only ties the described columns to
// that page, for this connection.
Result<void, SqlError> Database::know_table(std::int64_t first_page, const std::string& create_statement) {
    const auto redirect = [&](int is_on, int page) {
        sqlite3_test_control(SQLITE_TESTCTRL_IMPOSTER, database_.get(), "main", is_on, page);
    };
    redirect(1, static_cast<int>(first_page));
    const auto known = run_batch(create_statement);
    // Switched off before the result is looked at, or a failure would leave the mode on for later
    // statements. The page must be 0 here, since with another number SQLite would forget the
    // tables it knows.
    redirect(0, 0);
    TRY(known);
    // Until a statement has succeeded, one that fails makes SQLite forget the table again.
    return run_batch("PRAGMA user_version");
}

std::filesystem::path Database::file() const {
    return sqlite3_db_filename(database_.get(), "main");
}

Result<void, SqlError> Database::set_authorizer(SqlAuthorizer authorizer) {
    // SQLite has one context pointer for its callback, and it carries the function itself. A null
    // authorizer removes the callback. Set it before prepare, since statements are judged when
    // they are compiled.
    return check(sqlite3_set_authorizer(database_.get(), authorizer ? ask_authorizer : nullptr,
                                        reinterpret_cast<void*>(authorizer)));
}

// Turns a result code into a Result. The error belongs to the connection's latest call, so nothing
// may come between that call and this one.
Result<void, SqlError> Database::check(int code) const {
    if (code == SQLITE_OK)
        return {};
    auto error = error_of(database_.get());
    *is_damaged_ |= tells_of_damage(error);
    return Fail(std::move(error));
}

} // namespace velith::cache
