/*
 * Builds the four SQL texts for a kind of row from its table name and column names. Placeholder
 * numbers follow the column order, so one list of bound values, with the key first and the MAC
 * last, fits the three writing statements.
 */
#include "cache/row_mac/authenticated_rows.h"

#include <fmt/ranges.h>

namespace velith::cache {

RowSql::RowSql(std::string_view table, const std::vector<std::string_view>& covered) {
    auto columns = covered;
    // Last, because write_authenticated_row binds the MAC last and authenticated_row_of reads it
    // last.
    columns.push_back("mac");
    std::vector<std::string> places;
    std::vector<std::string> from_new_row;
    std::vector<std::string> from_places;
    for (const std::string_view column : columns) {
        places.push_back(fmt::format("?{}", places.size() + 1));
        if (places.size() == 1)
            continue; // an update never changes the row's key
        from_new_row.push_back(fmt::format("{0} = excluded.{0}", column));
        from_places.push_back(fmt::format("{} = {}", column, places.back()));
    }
    select = fmt::format("SELECT {} FROM {} ", fmt::join(columns, ", "), table);
    insert = fmt::format("INSERT INTO {} ({}) VALUES ({})", table, fmt::join(columns, ", "),
                         fmt::join(places, ", "));
    upsert = fmt::format("{} ON CONFLICT({}) DO UPDATE SET {}", insert, columns.front(),
                         fmt::join(from_new_row, ", "));
    // For the columns userId and status this gives "SET status = ?2, mac = ?3 WHERE userId = ?1".
    update =
        fmt::format("UPDATE {} SET {} WHERE {} = ?1", table, fmt::join(from_places, ", "), columns.front());
}

} // namespace velith::cache
