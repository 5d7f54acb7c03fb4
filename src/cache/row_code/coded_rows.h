#pragma once

#include "cache/connection/database.h"
#include "cache/encryption/device_keys.h"
#include "cache/row_code/row_code.h"
#include "utils/json_reader.h"

// Rows with an integrity code, whatever they are about. A kind of them is a described record whose members
// are the columns of its table in their order, the key first, without the code. It names its CodedTable as
// `table`.
namespace velith::cache {

using encryption::CachedDeviceKeys;
using encryption::DeviceRootKeys;

struct CodedTable {
    std::string_view name;
    std::string_view label; // in front of what the codes cover
    crypto::SecureBytes DeviceRootKeys::* mac_key;
};

// A row as it stands in the file: nothing of it counts before it is verified.
template <class Record>
struct CodedRow {
    Record record;
    std::string mac;
};

struct CodedSql {
    CodedSql(std::string_view table, const std::vector<std::string_view>& columns);

    std::string select; // a condition may follow
    std::string insert;
    std::string upsert; // also over the row with the same key
    std::string update; // only over the row with the same key
};

template <class Record>
const CodedSql& coded_sql() {
    static const CodedSql sql(Record::table.name, [] {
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
Result<CodedRow<Record>, SqlError> coded_row_of(const Statement& query) {
    CodedRow<Record> row;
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

// What the code covers: the fields one after the other. Texts tell their length, and what may be absent tells
// whether it is there.
template <class Record>
Bytes mac_input(const Record& record) {
    Bytes input;
    input.reserve(512);
    boost::mp11::mp_for_each<json::MembersOf<Record>>(
        [&](auto member) { detail::append_field(input, record.*member.pointer); });
    return input;
}

template <class Record>
Result<void, CacheError> verify(const CodedRow<Record>& row, const CachedDeviceKeys& keys) {
    return verify_mac((keys.*Record::table.mac_key).as_array(), Record::table.label, mac_input(row.record),
                      row.mac);
}

// All that a query gives which begins with the kind's `select`.
template <class Record>
Result<std::vector<CodedRow<Record>>, SqlError> coded_rows_of(Statement& query) {
    std::vector<CodedRow<Record>> rows;
    while (TRY(query.step()))
        rows.push_back(TRY(detail::coded_row_of<Record>(query)));
    return rows;
}

// The condition is what follows the table's name: "WHERE userId = ?1".
template <class Record, class... Arguments>
Result<std::vector<CodedRow<Record>>, SqlError>
read_coded_rows(Database& database, std::string_view condition, const Arguments&... arguments) {
    Statement query = TRY(database.prepare(coded_sql<Record>().select + std::string(condition)));
    TRY(query.bind(std::array<Parameter, sizeof...(Arguments)>{Parameter(arguments)...}));
    return coded_rows_of<Record>(query);
}

// The first of them.
template <class Record, class... Arguments>
Result<std::optional<CodedRow<Record>>, SqlError>
read_coded_row(Database& database, std::string_view condition, const Arguments&... arguments) {
    auto rows = TRY(read_coded_rows<Record>(database, std::string(condition) + " LIMIT 1", arguments...));
    if (rows.empty())
        return std::nullopt;
    return std::move(rows.front());
}

// Runs the statement with the columns of the record as ?1 and on, and its new code as the last one. Gives the
// number of rows it changed.
template <class Record>
Result<std::int64_t, SqlError> write_coded_row(Database& database, std::string_view statement,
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
