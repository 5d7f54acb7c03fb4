#pragma once

#include "error/cache_error.h"
#include "utils/json.h"
#include "utils/result.h"

#include <boost/describe/class.hpp>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

// A copy of the cache that was set aside has a note beside it, which lists the rows that still have to be
// carried over into the live cache.
namespace velith::cache {

struct PendingNote {
    std::vector<std::string> groups; // of tables that don't sync; "*" for all of them
    json::Defaulted<std::vector<std::string>> removedAccounts; // whose rows must not come back
};
BOOST_DESCRIBE_STRUCT(PendingNote, (), (groups, removedAccounts))

// Nothing for a copy without a note, from which no rows have to be carried.
Result<std::optional<PendingNote>, std::string> read_pending_note(const std::filesystem::path& copy);
Result<void, CacheError> write_pending_note(const std::filesystem::path& copy, const PendingNote& note);

// True while some copy may have rows that the cache lacks.
bool holds_rows_to_carry(const std::filesystem::path& file);
// Notes that the account was removed, so that its rows aren't carried out of any copy.
Result<void, CacheError> note_removed_account(const std::filesystem::path& file, const std::string& account);

} // namespace velith::cache
