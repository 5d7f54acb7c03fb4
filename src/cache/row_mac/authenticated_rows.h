#pragma once

#include "cache/connection/database.h"
#include "cache/encryption/device_keys.h"
#include "cache/row_mac/row_mac.h"
#include "utils/json_reader.h"

// Rows that are authenticated with a MAC. Each kind of row is a described record whose members are the
// columns of its table in their order, the key first, without the MAC. It names its MacTable as `table`.
namespace velith::cache {

using encryption::CachedDeviceKeys;
using encryption::DeviceRootKeys;

struct MacTable {
    std::string_view name;
    std::string_view label; // the prefix of the MAC's input
    crypto::SecureBytes DeviceRootKeys::* mac_key;
};

// A row as it is stored. Nothing in it may be trusted before it is verified.
template <class Record>
struct AuthenticatedRow {
    Record record;
    std::string mac;
};

struct RowSql {
    RowSql(std::string_view table, const std::vector<std::string_view>& columns);

    std::string select; // a condition may follow
    std::string insert;
    std::string upsert; // adds a row, or changes the one with the same key
    std::string update; // only changes the row with the same key
};

template <class Record>
const RowSql& row_sql() {
    static const RowSql sql(Record::table.name, [] {
        std::vector<std::string_view> columns;
        boost::mp11::mp_for_each<json::MembersOf<Record>>(
            [&](auto member) { columns.push_back(member.name); });
        return columns;
    }());
    return sql;
}

namespace detail {

template <class T>
void append_field(Bytes& input, const T& value) {
    if constexpr (std::is_same_v<T, std::string>) {
        append_big_endian(input, static_cast<std::uint32_t>(value.size()));
        input.insert(input.end(), value.begin(), value.end());
    } else if constexpr (std::is_integral_v<T>) {
        append_big_endian(input, value);
    } else {
        input.push_back(value.has_value());
        if (value)
            append_field(input, *value);
    }
}

template <class Record>
Result<AuthenticatedRow<Record>, SqlError> authenticated_row_of(const Statement& query) {
    AuthenticatedRow<Record> row;
    int column = 0;
    auto fill = [&](auto& field) -> Result<void, SqlError> {
        field = TRY(query.read<std::remove_reference_t<decltype(field)>>(column++));
        return {};
    };
    Result<void, SqlError> read;
    boost::mp11::mp_for_each<json::MembersOf<Record>>([&](auto member) {
        if (read)
            read = fill(row.record.*member.pointer);
    });
    TRY(read);
    row.mac = TRY(query.read<std::string>(column));
    return row;
}

} // namespace detail

// The MAC's input: the fields one after the other. A text has its length before it, and an optional field a
// byte that says whether it is present.
template <class Record>
Bytes mac_input(const Record& record) {
    Bytes input;
    input.reserve(512);
    boost::mp11::mp_for_each<json::MembersOf<Record>>(
        [&](auto member) { detail::append_field(input, record.*member.pointer); });
    return input;
}

template <class Record>
Result<void, CacheError> verify(const AuthenticatedRow<Record>& row, const CachedDeviceKeys& keys) {
    return verify_mac((keys.*Record::table.mac_key).as_array(), Record::table.label, mac_input(row.record),
                      row.mac);
}

// Reads all rows of a query that begins with the kind's `select`.
template <class Record>
Result<std::vector<AuthenticatedRow<Record>>, SqlError> authenticated_rows_of(Statement& query) {
    std::vector<AuthenticatedRow<Record>> rows;
    while (TRY(query.step()))
        rows.push_back(TRY(detail::authenticated_row_of<Record>(query)));
    return rows;
}

// The condition is what follows the table's name: "WHERE userId = ?1".
template <class Record, class... Arguments>
Result<std::vector<AuthenticatedRow<Record>>, SqlError>
read_authenticated_rows(Database& database, std::string_view condition, const Arguments&... arguments) {
    Statement query = TRY(database.prepare(row_sql<Record>().select + std::string(condition)));
    TRY(query.bind(std::array<Parameter, sizeof...(Arguments)>{Parameter(arguments)...}));
    return authenticated_rows_of<Record>(query);
}

// The first row that fits the condition, or nothing.
template <class Record, class... Arguments>
Result<std::optional<AuthenticatedRow<Record>>, SqlError>
read_authenticated_row(Database& database, std::string_view condition, const Arguments&... arguments) {
    auto rows =
        TRY(read_authenticated_rows<Record>(database, std::string(condition) + " LIMIT 1", arguments...));
    if (rows.empty())
        return std::nullopt;
    return std::move(rows.front());
}

// Runs the statement with the columns of the record as ?1 and on, and its new MAC as the last one. Gives the
// number of rows it changed.
template <class Record>
Result<std::int64_t, SqlError> write_authenticated_row(Database& database, std::string_view statement,
                                                       const Record& record, const CachedDeviceKeys& keys) {
    const std::string mac =
        compute_mac((keys.*Record::table.mac_key).as_array(), Record::table.label, mac_input(record));
    std::vector<Parameter> columns;
    boost::mp11::mp_for_each<json::MembersOf<Record>>(
        [&](auto member) { columns.emplace_back(record.*member.pointer); });
    columns.emplace_back(mac);
    Statement change = TRY(database.prepare(statement));
    TRY(change.bind(columns));
    return change.finish();
}

} // namespace velith::cache
