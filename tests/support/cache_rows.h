/*
 * Fills tables of the cache database for tests. add_row completes the given columns from the
 * table's own schema and hands the finished INSERT to run, which turns a failed batch into an
 * exception.
 */
#pragma once

#include "cache/connection/database.h"

#include <algorithm>
#include <fmt/format.h>
#include <initializer_list>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

namespace velith::support {

inline void run(cache::Database& database, const std::string& statements) {
    if (auto done = database.run_batch(statements); !done)
        throw std::runtime_error(done.error().text);
}

// Adds a row to any table: the columns that are given, and a number of its own wherever there must be
// something.
inline void add_row(cache::Database& database, const std::string& table,
                    std::initializer_list<std::pair<std::string, std::string>> columns) {
    // Shared by all tables and calls, so filled-in values don't repeat and unique columns don't
    // clash among them.
    static int number = 0;
    std::vector<std::string> names;
    std::vector<std::string> values;
    for (const auto& [name, value] : columns) {
        names.push_back(name);
        values.push_back(fmt::format("'{}'", value));
    }
    // Asks for the columns that may not be null and have no default; without a value for them the
    // INSERT would fail.
    for (const auto& name : database
                                .rows<std::string>("SELECT name FROM pragma_table_info(?1) "
                                                   "WHERE \"notnull\" AND dflt_value IS NULL",
                                                   table)
                                .value())
        if (std::ranges::find(names, name) == names.end()) {
            names.push_back(name);
            values.push_back(std::to_string(++number));
        }
    run(database, fmt::format("INSERT INTO {} ({}) VALUES ({})", table, fmt::join(names, ", "),
                              fmt::join(values, ", ")));
}

} // namespace velith::support
