/*
 * Stores what a set-aside copy still owes as JSON in a file with the suffix ".pending". The
 * functions that take the live cache's path list its copies and read their notes anew on each
 * call, so the files are the only state.
 */
#include "cache/files/pending_note.h"

#include "cache/files/set_aside.h"
#include "utils/files.h"

#include <algorithm>

namespace velith::cache {

using std::filesystem::path;

Result<std::optional<PendingNote>, std::string> read_pending_note(const path& copy) {
    const auto text = read_file(with_suffix(copy, ".pending"));
    if (!text && text.error().code == ENOENT)
        return std::nullopt;
    if (!text)
        return Fail(text.error().text);
    return TRY(json::read<PendingNote>(*text));
}

Result<void, CacheError> write_pending_note(const path& copy, const PendingNote& note) {
    const auto written =
        replace_file(with_suffix(copy, ".pending"), json::to_text(note), with_suffix(copy, ".pending.tmp"));
    if (!written)
        return Fail(CacheError::Database("Failed to note which rows the old cache still holds: " +
                                         written.error().text));
    return {};
}

bool holds_rows_to_carry(const path& file) {
    return std::ranges::any_of(set_aside_files(file), [](const path& copy) {
        const auto note = read_pending_note(copy);
        // An unreadable note counts as rows still owed; a missing one, or one whose groups are
        // empty, doesn't.
        return !note || (*note && !(*note)->groups.empty());
    });
}

Result<void, CacheError> note_removed_account(const path& file, const std::string& account) {
    for (const path& copy : set_aside_files(file)) {
        auto note = read_pending_note(copy);
        if (!note || !*note || (*note)->groups.empty())
            continue;
        auto& removed = (*note)->removedAccounts.value;
        if (std::ranges::find(removed, account) != removed.end())
            continue;
        removed.push_back(account);
        // A failed write ends the loop with later copies unmarked. Calling again passes over the
        // notes that already list the account and goes on from there.
        TRY(write_pending_note(copy, **note));
    }
    return {};
}

} // namespace velith::cache
