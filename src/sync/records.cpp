/*
 * Reads an account's cached rows into tables sorted by id, and compares them with server records
 * or with an earlier reading. The columns are matched to the members of Record by name, and both
 * the reading and the later comparison walk those members in the same order. Changes between two
 * readings are found by looking up each row's id in the other one.
 */
#include "sync/records.h"

#include "utils/json.h"

#include <algorithm>
#include <fmt/format.h>
#include <set>

namespace velith::sync {

namespace {

using Members = json::MembersOf<Record>;

// A value of another type gives an empty text, and likewise 0 or false below, so nothing of an
// earlier value stays in the member.
void take(std::string& member, const cache::SqlView& value) {
    const auto* text = std::get_if<std::string_view>(&value);
    member = text ? *text : "";
}

void take(std::int64_t& member, const cache::SqlView& value) {
    const auto* number = std::get_if<std::int64_t>(&value);
    member = number ? *number : 0;
}

void take(bool& member, const cache::SqlView& value) {
    std::int64_t number = 0;
    take(number, value);
    member = number != 0;
}

// NULL leaves the member without a value, while an empty text gives it an empty string;
// comparisons tell the two apart.
template <class T>
void take(std::optional<T>& member, const cache::SqlView& value) {
    member.reset();
    if (!std::holds_alternative<std::monostate>(value))
        take(member.emplace(), value);
}

Result<Table, CacheError> read_table(cache::Database& database, std::string_view name,
                                     const std::string& owner) {
    // SQL can't bind a table's name as a parameter, so it is put into the text. It comes from the
    // constant list of kinds.
    auto query = TRY(database.prepare(fmt::format("SELECT * FROM {} WHERE cacheOwnerUserId = ?1", name)));
    TRY(query.bind(std::array{cache::Parameter(owner)}));
    const auto place_of = [&](std::string_view column) {
        for (int place = 0; place < query.column_count(); ++place)
            if (query.column_name(place) == column)
                return place;
        return -1;
    };
    Table table;
    std::vector<int> places;
    // Looks up the columns once for all rows. A member without a column gets the place -1 and
    // keeps its default value in each row.
    boost::mp11::mp_for_each<Members>([&](auto member) {
        places.push_back(place_of(member.name));
        table.has_column.push_back(places.back() >= 0);
    });
    const int source_place = place_of("source");
    std::string source;
    while (TRY(query.step())) {
        Row& row = table.rows.emplace_back();
        take(source, query.view(source_place));
        row.is_synced = source == "cloud";
        auto place = places.begin();
        boost::mp11::mp_for_each<Members>([&](auto member) {
            if (*place >= 0)
                take(row.*member.pointer, query.view(*place));
            // Moves on for skipped members too, or the later ones would take their neighbours'
            // columns.
            ++place;
        });
    }
    // Table::find searches by halves and needs this order.
    std::ranges::sort(table.rows, {}, &Row::id);
    return table;
}

} // namespace

const Row* Table::find(std::string_view id) const {
    const auto found = std::ranges::lower_bound(rows, id, {}, &Row::id);
    return found != rows.end() && found->id == id ? &*found : nullptr;
}

bool Table::is_up_to_date(const Row& row, const Record& record) const {
    bool is_same = true;
    auto is_stored = has_column.begin();
    boost::mp11::mp_for_each<Members>([&](auto member) {
        // The iterator has to advance before is_same is tested: the other way round it would stop
        // at the first difference and no longer match the members. Members that the table doesn't
        // store don't count.
        if (*is_stored++ && is_same)
            is_same = row.*member.pointer == record.*member.pointer;
    });
    return is_same;
}

Result<Tables, CacheError> read_tables(cache::Database& database, const std::string& owner) {
    Tables tables;
    for (std::size_t i = 0; i < tables.size(); ++i)
        tables[i] = TRY(read_table(database, kinds[i].table, owner));
    return tables;
}

// Stamps, folders and sort order are left out, so a record that only got a new syncedAt still has
// the same content.
bool has_same_content(const Record& a, const Record& b) {
    return a.encryptedPayload == b.encryptedPayload && a.encryptedCek == b.encryptedCek &&
           a.cekNonce == b.cekNonce && a.payloadNonce == b.payloadNonce && a.payloadAad == b.payloadAad;
}

bool is_in_same_vault(const Record& a, const Record& b) {
    return a.teamId == b.teamId && a.personalWorkspaceId == b.personalWorkspaceId;
}

std::vector<TableChanges> changes_between(const Tables& before, const Tables& after,
                                          const std::vector<std::string>& unreadable) {
    // Holds views into the caller's strings, which outlive this call.
    const std::set<std::string_view> unread(unreadable.begin(), unreadable.end());
    std::vector<TableChanges> all;
    for (std::size_t i = 0; i < after.size(); ++i) {
        TableChanges changes{.table = std::string(kinds[i].table)};
        for (const Row& row : after[i].rows) {
            const Row* was = before[i].find(row.id);
            // The first case wins, so each row is listed once: a row with a new payload and a new
            // folder is resealed, and one whose sortOrder alone went from 1 to 2 is moved. A
            // changed encryptedCek under the same payload counts only for ids in unread.
            if (!was || was->encryptedPayload != row.encryptedPayload || !is_in_same_vault(*was, row) ||
                (unread.contains(row.id) && !has_same_content(*was, row)))
                changes.resealed.push_back(row.id);
            else if (was->folderId != row.folderId || was->parentId != row.parentId ||
                     was->favorite != row.favorite || was->sortOrder != row.sortOrder)
                changes.moved.push_back(row.id);
        }
        for (const Row& row : before[i].rows)
            if (!after[i].find(row.id))
                changes.gone.push_back(row.id);
        if (!changes.resealed.empty() || !changes.moved.empty() || !changes.gone.empty())
            all.push_back(std::move(changes));
    }
    return all;
}

} // namespace velith::sync
